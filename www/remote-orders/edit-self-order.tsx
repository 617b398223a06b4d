/*
 * Lets staff change the lines and the note of a guest's order and accept it in that form. The
 * dialog edits its own copy, and nothing leaves it until `validateSelfOrder` gets the changed
 * lines. The product search loads its list once, filters it while the user types and passes a pick
 * to the dialog, which raises a line or appends one. As long as the board is busy with an order,
 * the dialog can neither be closed nor accepted again.
 */
import type { SelfOrder, WebLine } from '@zoltpos/cloud-sync/orders/incoming'
import { grossPriceFor, matchesSearch } from '@zoltpos/pos-core/catalog'
import type { ListedProduct } from '@zoltpos/pos-services/catalogue/products'
import { Minus, Plus, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { articleName } from '../format/article-name'
import { formatMoney } from '../format/money'
import { api } from '../shell/api'
import { Button } from '../ui/button'
import { Dialog } from '../ui/dialog'
import { Field, TextArea, TextField } from '../ui/field'
import { ListRow } from '../ui/list-row'
import { OrderTotal } from './board-frame'
import { selfBoard, validateSelfOrder } from './self-orders'

/**
 * Applied after filtering, so it cuts the hits and not the products searched. A hit beyond the
 * eighth is reached by typing more.
 */
const MOST_FOUND = 8

/** Changes a guest's order before it is accepted. */
export function EditSelfOrderDialog({ order, onClose }: { order: SelfOrder; onClose: () => void }) {
  const { t } = useTranslation()
  const busy = useStore(selfBoard.store, (board) => board.busyId !== null)
  // The lines are copied, so changing a quantity leaves the board's order untouched. The
  // initialiser runs on the first render only: a newer `order` prop doesn't replace edits already
  // made.
  const [lines, setLines] = useState<WebLine[]>(() => order.items.map((line) => ({ ...line })))
  const [note, setNote] = useState(order.note ?? '')
  // Busy with any order counts, not just with this one. The close label goes away together with
  // the handler.
  const close = busy ? undefined : onClose
  // Lines are addressed by position, as two of them may hold the same product. What falls to zero
  // or below is dropped: a line of 3 stepped by -3 is gone, which is how the delete button works.
  // Building on `before` lets quick clicks add up instead of overwriting each other.
  const step = (at: number, by: number) =>
    setLines((before) =>
      before
        .map((line, index) => (index === at ? { ...line, qty: line.qty + by } : line))
        .filter(({ qty }) => qty > 0),
    )
  const add = (product: ListedProduct) => {
    const { id, name } = product
    // The first line with this product takes the extra piece and keeps the price it already has.
    // Only a product that isn't in the order yet gets a new line with a price from the catalogue.
    const at = lines.findIndex(({ product_id }) => product_id === id)
    if (at >= 0) step(at, 1)
    else setLines([...lines, { product_id: id, name, qty: 1, unit_price: grossPriceFor(product, 1) }])
  }
  const accept = async () => {
    // A result that isn't truthy leaves the dialog open with all edits in place, so that accepting
    // can be tried again.
    if (await validateSelfOrder(order, { items: lines, note })) onClose()
  }
  return (
    <Dialog
      width="md"
      title={t('selforder.edit_title')}
      onClose={close}
      closeLabel={close && t('common.close')}
      footer={
        <>
          <Button variant="secondary" size="lg" disabled={busy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button size="lg" disabled={busy || lines.length === 0} onClick={() => void accept()}>
            {t('selforder.accept_modified')}
          </Button>
        </>
      }
    >
      {lines.length === 0 && <p className="py-4 text-muted-foreground">{t('selforder.empty_after_edit')}</p>}
      <ul>
        {lines.map(({ name, qty, unit_price }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a guest may order an article twice.
          <li key={at} className="flex items-center gap-1 border-b py-1.5">
            <span className="min-w-0 flex-1">
              <span className="block truncate font-medium">{name}</span>
              <span className="text-sm text-muted-foreground tabular-nums">{formatMoney(unit_price)}</span>
            </span>
            <Step label={`− ${name}`} icon={Minus} onClick={() => step(at, -1)} />
            <b className="w-8 text-center font-semibold tabular-nums">{qty}</b>
            <Step label={`+ ${name}`} icon={Plus} onClick={() => step(at, 1)} />
            <Step label={`${t('common.delete')}: ${name}`} icon={X} onClick={() => step(at, -qty)} />
          </li>
        ))}
      </ul>
      <ProductSearch onPick={add} />
      <Field label={t('selforder.note_label')} className="my-4">
        {(control) => (
          <TextArea {...control} rows={2} value={note} onChange={({ target }) => setNote(target.value)} />
        )}
      </Field>
      <OrderTotal
        label={t('common.total')}
        total={lines.reduce((sum, { qty, unit_price }) => sum + qty * unit_price, 0)}
      />
    </Dialog>
  )
}

/**
 * The button shows nothing but an icon, so the label has to serve as tooltip and as accessible
 * name. Callers put the article's name into it, which tells the buttons of different lines apart.
 */
const Step = ({ label, icon: Icon, onClick }: { label: string; icon: typeof Plus; onClick: () => void }) => (
  <Button
    variant="ghost"
    size="icon"
    className="size-touch"
    aria-label={label}
    title={label}
    onClick={onClick}
  >
    <Icon className="size-4" />
  </Button>
)

function ProductSearch({ onPick }: { onPick: (product: ListedProduct) => void }) {
  const { t } = useTranslation()
  const [products, setProducts] = useState<ListedProduct[]>([])
  const [search, setSearch] = useState('')
  useEffect(() => {
    // A failed read is swallowed and leaves the list empty: every search then ends in the "no
    // results" text until the dialog is opened anew.
    api.getProducts().then(setProducts, () => {})
  }, [])
  // Blanks alone count as no search. Without this check an empty field could list the first eight
  // products instead of nothing.
  const wanted = search.trim()
  const found = wanted
    ? products.filter((product) => matchesSearch(product, wanted)).slice(0, MOST_FOUND)
    : []
  return (
    <Field label={t('selforder.add_product')} className="mt-4">
      {(control) => (
        <>
          <TextField
            {...control}
            placeholder={t('selforder.search_product')}
            value={search}
            onChange={({ target }) => setSearch(target.value)}
          />
          {wanted && found.length === 0 && (
            <p className="px-3 py-2 text-muted-foreground">{t('selforder.no_results')}</p>
          )}
          {found.map((product) => (
            <ListRow
              key={product.id}
              title={articleName(product)}
              trailing={<span className="tabular-nums">{formatMoney(grossPriceFor(product, 1))}</span>}
              onClick={() => {
                // Clearing the search also empties the hits, so the field is ready for the next
                // article.
                onPick(product)
                setSearch('')
              }}
            />
          ))}
        </>
      )}
    </Field>
  )
}
