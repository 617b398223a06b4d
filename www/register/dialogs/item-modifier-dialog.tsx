/*
 * Edits one cart line in a dialog and hands the result over in a single save. Notes, course,
 * discount and the one-or-all choice live in component state until then, while add-ons go into the
 * edit object as soon as they are tapped or added. Save first takes in an add-on that is still
 * only typed, then passes everything else to edit.save. Cancelling has to go through edit.cancel,
 * because the edit may already hold add-ons.
 */
import { isWeighed } from '@zoltpos/pos-core/weight'
import { Check, Plus } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { currencySymbol, formatMoney } from '../../format/money'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Dialog } from '../../ui/dialog'
import { TextArea, TextField } from '../../ui/field'
import { Segmented } from '../../ui/segmented'
import type { CartLine } from '../cart/cart'
import { lineName } from '../cart/line-name'
import { DIETARY_TAGS, parseTagList } from '../cart/line-rules'
import { catalogueIndex } from '../catalogue/catalogue'
import { courseLabel, courseOf, coursesToChoose } from '../courses'
import { type Addition, usePosField } from '../screen'
import { DialogTitle } from './dialog-title'
import type { DialogLife } from './dialogs'
import { editLine, hasUnits, shownDiscount } from './edit-line'
import { discountOf, hasNote, toggleNote, typedNumber } from './line-notes'

/**
 * How long the confirmation of an added add-on stays visible, in milliseconds.
 */
const ADDED_MS = 1800

interface ItemModifierDialogProps extends DialogLife {
  line: CartLine
}

/** Course, kitchen notes, add-ons and discount of one line. */
export default function ItemModifierDialog({ line, onClose }: ItemModifierDialogProps) {
  const { t } = useTranslation()
  const [additionsCatalog] = usePosField('additionsCatalog')
  const [products] = usePosField('products')
  // A line without a product id finds no article here, and so brings no quick notes of its own.
  const product = line.product_id ? catalogueIndex(products).byId.get(line.product_id) : undefined
  /** The article's own. */
  const quickChips = parseTagList(product?.quick_notes)
  // The initializer form keeps one edit object for the life of the dialog. Calling editLine on
  // each render would give a new object and lose the add-ons collected in the old one.
  const [edit] = useState(() => editLine(line))
  const [notes, setNotes] = useState(line.notes ?? '')
  const [course, setCourse] = useState(courseOf(line))
  // Without units the choice is not drawn, so the value stays "all" until the dialog closes.
  const [applyTo, setApplyTo] = useState<'one' | 'all'>(hasUnits(line) ? 'one' : 'all')
  // Only the first render's values count, as they seed the two discount states below; later
  // changes to the line don't overwrite what is being typed. A missing or zero value starts as an
  // empty field.
  const shown = shownDiscount(line)
  const [discountType, setDiscountType] = useState(shown.type)
  const [discount, setDiscount] = useState(shown.value ? String(shown.value) : '')
  const [saving, setSaving] = useState(false)
  /** As many add-ons as dishes that they belong to; 350 g of ice cream take one portion of cream. */
  const addOns = (to: 'one' | 'all') => (to === 'one' || isWeighed(line) ? 1 : line.qty || 1)
  // Kept here and not in Additions, because save must be able to add what was typed. The count
  // starts at the number of dishes concerned: "3" for a line of three set to "all", "1" for a
  // single dish or a weighed line.
  const [addOn, setAddOn] = useState<TypedAddOn>({ name: '', price: '', count: String(addOns(applyTo)) })
  // An object rather than a bare string, so that adding the same thing twice gives a new
  // reference. The effect below then runs again and the message gets its full time anew.
  const [added, setAdded] = useState<{ text: string } | null>(null)
  const add = (what: string, price: number, qty: number) => {
    const name = what.trim()
    // Written as a negation so that a count that is not a number is refused too; a plain "qty <=
    // 0" would let it through.
    if (!name || !(qty > 0)) return
    // A negative price is raised to zero, so an add-on can't work as a hidden discount.
    edit.add(name, Math.max(0, price), qty)
    setAdded({ text: `+ ${qty}× ${name}` })
  }
  // The cleanup stops the earlier timer when another add-on follows or the dialog goes away, so an
  // old timer can't wipe a newer message.
  useEffect(() => {
    if (!added) return
    const timer = setTimeout(() => setAdded(null), ADDED_MS)
    return () => clearTimeout(timer)
  }, [added])
  const addTyped = () => {
    // A price of "1,50" becomes 1.5, and a blank or unreadable one becomes 0, which makes the
    // add-on free. A blank, unreadable or zero count becomes 1.
    add(addOn.name, typedNumber(addOn.price) || 0, typedNumber(addOn.count) || 1)
    // Name and price are emptied while the count stays for the next add-on. The empty name also
    // matters to save: a second attempt after a failed one does not add the same thing again.
    setAddOn({ ...addOn, name: '', price: '' })
  }

  // The article's quick notes replace the general dietary tags and are not mixed with them.
  // Duplicates are dropped because the text of a chip is also its React key.
  const chips = quickChips.length
    ? [...new Set(quickChips)]
    : DIETARY_TAGS.map((tag) => t(`pos.quick_chips.${tag}`))
  // The dialog closes at once and does not wait for the edit to finish cancelling.
  const cancel = () => {
    void edit.cancel()
    onClose()
  }
  const save = async () => {
    setSaving(true)
    // Has to come before edit.save, so that an add-on typed without pressing the plus button is
    // part of what gets saved. With an empty name, add returns early and nothing changes.
    addTyped()
    const saved = await edit.save({ notes, course, discount: discountOf(discountType, discount), applyTo })
    // After a success the buttons stay disabled, since the dialog is closing. Otherwise it stays
    // open with the input kept, and saving can be tried again.
    if (saved) onClose()
    else setSaving(false)
  }

  return (
    <Dialog
      width="lg"
      title={<DialogTitle kicker={t('pos.item_modifier_title')} title={lineName(line)} />}
      closeLabel={t('common.close')}
      onClose={cancel}
      footer={
        <>
          <Button size="lg" variant="secondary" className="h-14 text-base" disabled={saving} onClick={cancel}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" className="h-14 text-base" disabled={saving} onClick={() => void save()}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-5">
        {hasUnits(line) && (
          <Section label={t('pos.apply_to_label')}>
            <Segmented
              label={t('pos.apply_to_label')}
              value={applyTo}
              onChange={(to) => {
                setApplyTo(to)
                // Takes the new choice as an argument because applyTo still has its old value in
                // this render. On a line of three, switching to "all" sets the count to "3" and
                // replaces a count typed before.
                setAddOn({ ...addOn, count: String(addOns(to)) })
              }}
              options={[
                { value: 'one', label: t('pos.apply_to_one') },
                { value: 'all', label: t('pos.apply_to_all', { count: line.qty }) },
              ]}
            />
          </Section>
        )}
        <Section label={t('pos.course_suite_label')}>
          <div className="flex flex-wrap gap-2">
            {coursesToChoose().map((one) => (
              <Chip key={one} chosen={one === course} onClick={() => setCourse(one)}>
                {courseLabel(one)}
              </Chip>
            ))}
          </div>
        </Section>
        <Section label={t('pos.quick_notes')}>
          <div className="flex flex-wrap gap-2">
            {chips.map((chip) => (
              <Chip
                key={chip}
                chosen={hasNote(notes, chip)}
                onClick={() => setNotes((now) => toggleNote(now, chip))}
              >
                {chip}
              </Chip>
            ))}
          </div>
        </Section>
        <Additions
          catalogue={additionsCatalog}
          typed={addOn}
          onType={(typed) => setAddOn({ ...addOn, ...typed })}
          added={added}
          onAdd={({ name, price }) => add(name, price, addOns(applyTo))}
          onAddTyped={addTyped}
        />
        <Section label={t('pos.free_notes')}>
          <TextArea
            aria-label={t('pos.free_notes')}
            placeholder={t('pos.free_notes_placeholder')}
            value={notes}
            onChange={({ target }) => setNotes(target.value)}
          />
        </Section>
        <Section label={t('pos.line_discount')}>
          <div className="flex flex-wrap gap-3">
            <Segmented
              label={t('pos.line_discount')}
              className="flex-1"
              value={discountType ?? 'none'}
              onChange={(type) => {
                // The control needs a value for "no discount", while the state and discountOf use
                // null for it. The text is emptied as well, so an old number does not come back
                // when a type is chosen again.
                setDiscountType(type === 'none' ? null : type)
                if (type === 'none') setDiscount('')
              }}
              options={[
                { value: 'none', label: t('pos.line_discount_none') },
                { value: 'percent', label: '− %' },
                { value: 'amount', label: `− ${currencySymbol()}` },
              ]}
            />
            <TextField
              inputMode="decimal"
              className="w-32"
              aria-label={t('pos.line_discount')}
              placeholder={discountType === 'amount' ? currencySymbol() : '%'}
              disabled={!discountType}
              value={discount}
              onChange={({ target }) => setDiscount(target.value)}
            />
          </div>
        </Section>
      </div>
    </Dialog>
  )
}

const Section = ({ label, children }: { label: ReactNode; children: ReactNode }) => (
  <section>
    <h3 className="mb-2 text-sm font-medium text-muted-foreground">{label}</h3>
    {children}
  </section>
)

/**
 * Serves as a toggle and as a plain button. Add-on chips leave chosen out, so aria-pressed is not
 * set and screen readers don't announce them as switched on or off.
 */
const Chip = (props: { chosen?: boolean; onClick: () => void; children: ReactNode }) => (
  <button
    type="button"
    aria-pressed={props.chosen}
    onClick={props.onClick}
    className={mergeClassNames(
      'min-h-touch rounded-lg border px-3.5 text-sm font-medium transition-colors',
      props.chosen ? 'border-primary bg-primary-soft text-primary-ink' : 'border-input hover:bg-accent',
    )}
  >
    {props.children}
  </button>
)

/** An add-on that is in no catalogue. Saving the dish adds it too. */
interface TypedAddOn {
  name: string
  /**
   * Price and count stay text while typing, so that an unfinished entry such as "1," is not
   * changed under the cashier's fingers. They become numbers only in addTyped.
   */
  price: string
  count: string
}

interface AdditionsProps {
  catalogue: Addition[]
  typed: TypedAddOn
  /**
   * Receives just the field that changed; the dialog merges it into the rest.
   */
  onType: (typed: Partial<TypedAddOn>) => void
  added: { text: string } | null
  /**
   * Called for a catalogue chip. The dialog works out the quantity from the one-or-all choice, so
   * the typed count does not apply here.
   */
  onAdd: (addition: Addition) => void
  onAddTyped: () => void
}

/**
 * Holds no add-on state of its own: typed text and confirmation come from the dialog, and each
 * change goes back through the callbacks. The confirmation has the status role, so screen readers
 * announce it without moving the focus.
 */
function Additions({ catalogue, typed, onType, added, onAdd, onAddTyped }: AdditionsProps) {
  const { t } = useTranslation()
  return (
    <Section
      label={
        <span className="flex justify-between gap-3">
          {t('pos.additions_label')}
          {added && (
            <span role="status" className="flex items-center gap-1 text-success-ink">
              {added.text} <Check className="size-4" />
            </span>
          )}
        </span>
      }
    >
      <div className="flex flex-wrap gap-2">
        {catalogue.map((addition) => (
          <Chip key={addition.id} onClick={() => onAdd(addition)}>
            + {addition.name}
            {addition.price > 0 && ` · ${formatMoney(addition.price)}`}
          </Chip>
        ))}
      </div>
      <div className="mt-2 flex gap-2">
        <TextField
          aria-label={t('pos.addition_name')}
          placeholder={t('pos.addition_name')}
          value={typed.name}
          onChange={({ target }) => onType({ name: target.value })}
        />
        <TextField
          inputMode="decimal"
          className="w-24"
          aria-label={currencySymbol()}
          placeholder={currencySymbol()}
          value={typed.price}
          onChange={({ target }) => onType({ price: target.value })}
        />
        <TextField
          inputMode="numeric"
          className="w-20"
          aria-label={t('retail.qty.title')}
          placeholder="×"
          value={typed.count}
          onChange={({ target }) => onType({ count: target.value })}
        />
        <Button
          variant="secondary"
          size="icon"
          className="size-touch"
          aria-label={t('common.add')}
          disabled={!typed.name.trim()}
          onClick={onAddTyped}
        >
          <Plus className="size-5" />
        </Button>
      </div>
    </Section>
  )
}
