/*
 * Edits an article at the till: name, category, barcode, VAT rate, price and whether it is active.
 * State starts from the known article or from defaults, and price and rate are worked out at
 * render from what was entered, with a fallback. save checks name and barcode before it calls the
 * API, then closes the dialog and reloads the catalogue. PricePad and CategoryChoice report back
 * through callbacks; CategoryChoice can also create a category, through the same form action as
 * the save.
 */
import { grossPriceFor } from '@zoltpos/pos-core/catalog'
import { type CentsEntry, numpadAppend, numpadBackspace, numpadValue } from '@zoltpos/pos-core/numpad'
import { reservedCodeKind } from '@zoltpos/pos-core/reserved-codes'
import { Delete, Info, Plus } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatMoney } from '../../format/money'
import { CategoryIcon } from '../../icons/category-icon'
import { api } from '../../shell/api'
import { saveChanges } from '../../state/form-changes'
import { Button } from '../../ui/button'
import { Field, TextField } from '../../ui/field'
import { NumpadKey } from '../../ui/numpad'
import { Switch } from '../../ui/switch'
import { TouchSelect } from '../../ui/touch-select'
import { catalogueIndex, UNCATEGORIZED } from '../catalogue/catalogue'
import { reloadCatalog } from '../catalogue/catalogue-loading'
import type { DialogLife } from '../dialogs/dialogs'
import { VatChoice } from '../dialogs/vat-choice'
import { useVatRates } from '../dialogs/vat-rates'
import { report } from '../message'
import { type Category, type Product, usePosField, usePosScreenStore } from '../screen'
import { DEFAULT_CATEGORY_COLOR } from './category-editor'
import { FormDialog, useFormAction } from './form-dialog'

interface ProductEditorProps extends DialogLife {
  product: Product | 'new'
}

/** What a shop changes at the till; the rest of an article is the back office's. */
export default function ProductEditor({ product, onClose }: ProductEditorProps) {
  const { t } = useTranslation()
  const [categories] = usePosField('categories')
  const [activeCategory] = usePosField('activeCategory')
  const known = product === 'new' ? null : product
  const form = useFormAction()
  // Runs after a save and after a deletion. The id goes along for a known article and is undefined
  // for a new one.
  const onSaved = () => {
    onClose()
    void report(reloadCatalog({ corrected: known?.id }))
  }
  const [name, setName] = useState(known?.name ?? '')
  // Computed at the first render, so a later change of the active category doesn't move the
  // choice. A new article takes the active category; if that is UNCATEGORIZED or empty it takes
  // the first of the list, and with no categories at all the choice is the empty string, which
  // save turns into null.
  const [categoryId, setCategoryId] = useState(() => {
    if (known) return known.category_id ?? ''
    // A new article has a place of its own, or nobody finds it.
    return (activeCategory === UNCATEGORIZED ? '' : activeCategory) || (categories[0]?.id ?? '')
  })
  const [barcode, setBarcode] = useState(known?.barcode ?? '')
  // What is typed replaces the old price.
  const [typedPrice, setTypedPrice] = useState<CentsEntry>(null)
  // Because of ??, a typed zero counts as a price: over an old price of 450, an entry worth 0
  // gives 0, while no entry gives 450. A new article without an entry has 0.
  const price = numpadValue(typedPrice) ?? known?.price ?? 0
  const vat = useVatRates()
  const [chosenRate, setChosenRate] = useState(known?.vat_rate ?? null)
  // The usual rate is not copied into state: it applies from the render in which the rates are
  // there, until somebody chooses. A rate of 0 is kept, since ?? passes over null and undefined
  // alone.
  const vatRate = chosenRate ?? vat?.usual
  const rates = vat?.rates ?? []
  // Only a stored 0 switches it off; a new article, where known is null, starts active.
  const [active, setActive] = useState(known?.active !== 0)

  const save = () => {
    if (!name.trim()) return form.refuse('pos.catalog_edit.err_name_required')
    if (reservedCodeKind(barcode)) return form.refuse('pos.catalog_edit.err_barcode_reserved')
    const other = holderOf(barcode.trim())
    // A barcode that wasn't changed passes, even if another article holds it too, so the rest of
    // such an article can still be edited. Say A and B both carry 123 and the index gives B:
    // saving A with 123 goes through, while a new article with 123 is refused with B's name.
    if (other && other.id !== known?.id && barcode.trim() !== known?.barcode?.trim())
      return form.refuse('pos.catalog_edit.err_barcode_taken', { name: other.name })
    // The empty strings of the fields become null here: no category, no barcode.
    const data = {
      name: name.trim(),
      category_id: categoryId || null,
      price,
      vat_rate: vatRate,
      barcode: barcode.trim() || null,
    }
    return form.run(async () => {
      if (known) {
        // Inside this block the name form means the record and not the form action. active goes
        // from boolean to 1 or 0, the numbers the article itself uses.
        const form = { ...data, active: Number(active) }
        await saveChanges(form, known, (changes) => api.updateProduct(known.id, changes))
      } else {
        const { id } = await api.createProduct(data)
        // A new article is made active, whatever it was created with.
        if (!active) await api.updateProduct(id, { active: 0 })
      }
      onSaved()
    }, 'err_save_failed')
  }

  return (
    <FormDialog
      title={
        known ? t('pos.catalog_edit.edit_product', { name: known.name }) : t('pos.catalog_edit.new_product')
      }
      form={form}
      onClose={onClose}
      onSave={() => void save()}
      deletion={
        known && {
          question: t('pos.catalog_edit.delete_product_confirm'),
          remove: () => api.deleteProduct(known.id).then(onSaved),
        }
      }
    >
      <div className="grid gap-x-6 gap-y-4 sm:grid-cols-[1fr_14rem]">
        <div className="flex flex-col gap-4">
          <Field label={t('pos.catalog_edit.label_name')}>
            {(control) => (
              <TextField
                {...control}
                autoFocus
                value={name}
                onChange={(event) => setName(event.target.value)}
              />
            )}
          </Field>
          <CategoryChoice categories={categories} chosen={categoryId} onChoose={setCategoryId} form={form} />
          <Field label={t('pos.catalog_edit.label_barcode')}>
            {(control) => (
              <TextField
                {...control}
                inputMode="numeric"
                value={barcode}
                placeholder={t('pos.catalog_edit.barcode_ph')}
                onChange={(event) => setBarcode(event.target.value)}
              />
            )}
          </Field>
          <div className="flex flex-col gap-1.5">
            <span className="text-sm font-medium">{t('pos.catalog_edit.label_vat')}</span>
            <VatChoice
              // A rate that the country doesn't have is seen, and changed.
              rates={known && !rates.includes(known.vat_rate) ? [known.vat_rate, ...rates] : rates}
              chosen={vatRate ?? null}
              onChoose={setChosenRate}
            />
          </div>
        </div>
        <PricePad
          price={price}
          withVat={
            known?.price_includes_vat === 0
              ? grossPriceFor({ price, price_includes_vat: 0, vat_rate: vatRate }, 1)
              : null
          }
          typed={typedPrice}
          onType={setTypedPrice}
        />
      </div>
      <Switch on={active} onChange={setActive} label={t('pos.catalog_edit.label_active')} />
      <p className="flex gap-2 text-sm text-muted-foreground">
        <Info className="mt-0.5 size-4 shrink-0" />
        {t('pos.catalog_edit.info_full_edit')}
      </p>
    </FormDialog>
  )
}

/**
 * Looks in the store at the moment of the call, so save checks against the products loaded by
 * then. An empty barcode gives undefined without a lookup, so articles without one don't clash.
 */
const holderOf = (barcode: string) =>
  barcode ? catalogueIndex(usePosScreenStore.getState().products).byBarcode.get(barcode) : undefined

interface PricePadProps {
  price: number
  /** Of an article that is kept without VAT: what it sells for. */
  withVat: number | null
  /**
   * Kept apart from price because the keys build on this entry: it is null until the first key, so
   * digits are not appended to the old price on display.
   */
  typed: CentsEntry
  onType: (typed: CentsEntry) => void
}

/**
 * withVat decides what the pad says: null labels the price as including VAT, a number labels it as
 * net and adds the gross line below. The comparison is with null, so an amount of 0 still gets its
 * line.
 */
function PricePad({ price, withVat, typed, onType }: PricePadProps) {
  const { t } = useTranslation()
  const key = (digits: string) => (
    <NumpadKey
      key={digits}
      label={digits}
      className="h-12 text-lg short:h-11"
      onClick={() => onType(numpadAppend(typed, digits))}
    />
  )
  return (
    <div className="flex flex-col gap-1.5">
      <span className="text-sm font-medium">
        {t(withVat === null ? 'pos.catalog_edit.label_price_ttc' : 'pos.catalog_edit.label_price_net')}
      </span>
      <output className="flex h-12 items-center justify-end rounded-lg border border-input bg-muted px-3 text-2xl font-semibold tabular-nums">
        {formatMoney(price)}
      </output>
      {withVat !== null && (
        <p className="text-right text-sm text-muted-foreground tabular-nums">
          {t('pos.catalog_edit.label_price_ttc')} {formatMoney(withVat)}
        </p>
      )}
      <div className="grid grid-cols-3 gap-1.5">
        {['7', '8', '9', '4', '5', '6', '1', '2', '3', '0', '00'].map(key)}
        <NumpadKey
          label={<Delete className="size-5" />}
          name={t('pos.catalog_edit.price_backspace')}
          className="h-12 text-muted-foreground short:h-11"
          onClick={() => onType(numpadBackspace(typed))}
        />
      </div>
    </div>
  )
}

interface CategoryChoiceProps {
  categories: readonly Category[]
  chosen: string
  onChoose: (id: string) => void
  /**
   * The editor's own action: while a category is being created the Save button is locked too, and
   * a failure shows in the dialog's error line.
   */
  form: ReturnType<typeof useFormAction>
}

/** The category, or a new one made on the way. */
function CategoryChoice({ categories, chosen, onChoose, form }: CategoryChoiceProps) {
  const { t } = useTranslation()
  // add doesn't reload the catalogue, so the new category need not be in categories yet; without
  // this list the select would have no option for the chosen id.
  const [added, setAdded] = useState<Pick<Category, 'id' | 'name' | 'icon'>[]>([])
  // null hides the name field; an empty string shows it with nothing typed.
  const [naming, setNaming] = useState<string | null>(null)
  const add = () =>
    form.run(async () => {
      // naming can't be null here: add is called from the field and the button that appear when it
      // is set, and both want a name that isn't blank.
      const name = naming!.trim()
      const { id } = await api.createCategory({
        name,
        color: DEFAULT_CATEGORY_COLOR,
        icon: null,
        printer_target: 'kitchen',
      })
      setAdded((before) => [...before, { id, name, icon: null }])
      onChoose(id)
      // Last, so a failed creation leaves the name in its field.
      setNaming(null)
    }, 'err_save_failed')

  return (
    <Field label={t('pos.catalog_edit.label_category')}>
      {(control) => (
        <>
          <div className="flex gap-2">
            <TouchSelect {...control} value={chosen} onChange={(event) => onChoose(event.target.value)}>
              <option value="">{t('pos.catalog_edit.label_no_category')}</option>
              {[...categories, ...added].map(({ id, name, icon }) => (
                <option key={id} value={id}>
                  <span className="flex items-center gap-2">
                    <CategoryIcon icon={icon} />
                    {name}
                  </span>
                </option>
              ))}
            </TouchSelect>
            <Button
              variant="outline"
              size="icon"
              className="size-11"
              aria-expanded={naming !== null}
              title={t('pos.catalog_edit.tile_new_category_title')}
              aria-label={t('pos.catalog_edit.tile_new_category_title')}
              onClick={() => setNaming(naming === null ? '' : null)}
            >
              <Plus className="size-5" />
            </Button>
          </div>
          {naming !== null && (
            <div className="flex gap-2">
              <TextField
                autoFocus
                value={naming}
                placeholder={t('pos.catalog_edit.new_category')}
                aria-label={t('pos.catalog_edit.new_category')}
                onChange={(event) => setNaming(event.target.value)}
                onKeyDown={(event) => event.key === 'Enter' && naming.trim() && void add()}
              />
              <Button className="h-11" disabled={!naming.trim() || form.busy} onClick={() => void add()}>
                {t('common.add')}
              </Button>
            </div>
          )}
        </>
      )}
    </Field>
  )
}
