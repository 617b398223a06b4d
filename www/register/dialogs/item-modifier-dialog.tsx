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

interface ItemModifierDialogProps extends DialogLife {
  line: CartLine
}

/** Course, kitchen notes, add-ons and discount of one line. */
export default function ItemModifierDialog({ line, onClose }: ItemModifierDialogProps) {
  const { t } = useTranslation()
  const [additionsCatalog] = usePosField('additionsCatalog')
  const [products] = usePosField('products')
  const product = line.product_id ? catalogueIndex(products).byId.get(line.product_id) : undefined
  /** The article's own. */
  const quickChips = parseTagList(product?.quick_notes)
  const [edit] = useState(() => editLine(line))
  const [notes, setNotes] = useState(line.notes ?? '')
  const [course, setCourse] = useState(courseOf(line))
  const [applyTo, setApplyTo] = useState<'one' | 'all'>(hasUnits(line) ? 'one' : 'all')
  const shown = shownDiscount(line)
  const [discountType, setDiscountType] = useState(shown.type)
  const [discount, setDiscount] = useState(shown.value ? String(shown.value) : '')
  const [saving, setSaving] = useState(false)
  /** As many add-ons as dishes that they belong to. */
  const addOns = (to: 'one' | 'all') => (to === 'one' ? 1 : line.qty || 1)
  const [addOnCount, setAddOnCount] = useState(String(addOns(applyTo)))

  const chips = quickChips.length
    ? [...new Set(quickChips)]
    : DIETARY_TAGS.map((tag) => t(`pos.quick_chips.${tag}`))
  const cancel = () => {
    void edit.cancel()
    onClose()
  }
  const save = async () => {
    setSaving(true)
    const saved = await edit.save({ notes, course, discount: discountOf(discountType, discount), applyTo })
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
                setAddOnCount(String(addOns(to)))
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
          qty={addOns(applyTo)}
          count={addOnCount}
          onCount={setAddOnCount}
          onAdd={edit.add}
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

interface AdditionsProps {
  catalogue: Addition[]
  /** Of one that is tapped in the catalogue. */
  qty: number
  /** Of one that is typed. */
  count: string
  onCount: (count: string) => void
  onAdd: (name: string, price: number, qty: number) => void
}

const ADDED_MS = 1800

function Additions({ catalogue, qty, count, onCount, onAdd }: AdditionsProps) {
  const { t } = useTranslation()
  const [name, setName] = useState('')
  const [price, setPrice] = useState('')
  const [added, setAdded] = useState<{ text: string } | null>(null)
  useEffect(() => {
    if (!added) return
    const timer = setTimeout(() => setAdded(null), ADDED_MS)
    return () => clearTimeout(timer)
  }, [added])

  const add = (what: string, unitPrice: number, qty: number) => {
    const name = what.trim()
    if (!name || !(qty > 0)) return
    onAdd(name, Math.max(0, unitPrice), qty)
    setAdded({ text: `+ ${qty}× ${name}` })
  }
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
          <Chip key={addition.id} onClick={() => add(addition.name, addition.price, qty)}>
            + {addition.name}
            {addition.price > 0 && ` · ${formatMoney(addition.price)}`}
          </Chip>
        ))}
      </div>
      <div className="mt-2 flex gap-2">
        <TextField
          aria-label={t('pos.addition_name')}
          placeholder={t('pos.addition_name')}
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
        <TextField
          inputMode="decimal"
          className="w-24"
          aria-label={currencySymbol()}
          placeholder={currencySymbol()}
          value={price}
          onChange={({ target }) => setPrice(target.value)}
        />
        <TextField
          inputMode="numeric"
          className="w-20"
          aria-label="×"
          placeholder="×"
          value={count}
          onChange={({ target }) => onCount(target.value)}
        />
        <Button
          variant="secondary"
          size="icon"
          className="size-touch"
          aria-label={t('common.add')}
          disabled={!name.trim()}
          onClick={() => add(name, typedNumber(price) || 0, typedNumber(count) || 1)}
        >
          <Plus className="size-5" />
        </Button>
      </div>
    </Section>
  )
}
