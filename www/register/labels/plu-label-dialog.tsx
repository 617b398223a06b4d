/*
 * Lists articles and variants that have a barcode and prints a label for the one that is tapped or
 * confirmed with Enter. The codes are loaded once, when the dialog opens, and searched here
 * without further calls. Both ways to print go through print, which lets one label through at a
 * time and leaves its outcome in the footer.
 */
import { Printer } from 'lucide-react'
import { useDeferredValue, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { articleName } from '../../format/article-name'
import { api } from '../../shell/api'
import { mergeClassNames } from '../../ui/class-names'
import { Dialog } from '../../ui/dialog'
import { TextField } from '../../ui/field'
import { ListRow } from '../../ui/list-row'
import { Spinner } from '../../ui/spinner'
import type { DialogLife } from '../dialogs/dialogs'
import { buildBarcodeLabel } from './barcode-label'
import { type Labelled, labelCode, searchLabelProducts } from './label-search'

/** Prints an article's barcode on the receipt printer. */
export default function PluLabelDialog({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const [products, setProducts] = useState<Labelled[]>([])
  const [query, setQuery] = useState('')
  // Holds the id rather than a yes or no: all rows are disabled while it is set, but only the one
  // being printed shows the spinner.
  const [printing, setPrinting] = useState<string | null>(null)
  // Takes the place of the footer's count of articles without a code until the next print clears
  // it.
  const [result, setResult] = useState<{ ok: boolean; text: string } | null>(null)
  useEffect(() => {
    // Caught on its own, so articles still show when the variant codes cannot be loaded. If the
    // articles fail, the list stays empty.
    const sizes = api.invoke('db:variants:codes').catch(() => null)
    Promise.all([api.getProducts(), sizes]).then(
      ([articles, codes]) => setProducts([...articles, ...(codes ?? [])]),
      () => {},
    )
  }, [])

  // The list may lag behind fast typing, which keeps the field quick; Enter searches with query
  // itself instead.
  const wanted = useDeferredValue(query)
  const found = useMemo(() => searchLabelProducts(products, wanted), [products, wanted])
  // Counts active articles that the search leaves out for want of a code, whatever is typed.
  const without = useMemo(
    () => products.filter((product) => product.active !== 0 && !labelCode(product)).length,
    [products],
  )

  const print = async (product: Labelled | undefined) => {
    // Enter in the search field is not disabled during a print, so the check has to be here. It
    // also covers a search that found nothing.
    if (!product || printing) return
    setPrinting(product.id)
    setResult(null)
    try {
      const answer = await api.invoke(
        'printer:print-custom',
        buildBarcodeLabel(articleName(product), labelCode(product)),
      )
      if (answer?.ok)
        setResult({ ok: true, text: t('pos.special.print_plu_ok', { name: articleName(product) }) })
      else setResult({ ok: false, text: answer?.reason || t('pos.special.print_fail') })
    } catch (error) {
      // Becomes false for a thrown value that is no Error, and empty for an Error without a
      // message; both fall back to the general text.
      const text = error instanceof Error && error.message
      setResult({ ok: false, text: text || t('pos.special.print_error') })
    } finally {
      // Runs after a failure too; otherwise the rows would stay disabled.
      setPrinting(null)
    }
  }

  return (
    <Dialog
      width="md"
      title={t('pos.special.print_plu_label')}
      onClose={onClose}
      closeLabel={t('common.close')}
      className="h-[85vh]"
      footer={
        result ? (
          <p
            role="status"
            className={mergeClassNames(
              'font-medium',
              result.ok ? 'text-success-ink' : 'text-destructive-ink',
            )}
          >
            {result.text}
          </p>
        ) : (
          without > 0 && (
            <p className="text-sm text-warning-ink">
              {t('pos.special.print_plu_missing', { count: without })}
            </p>
          )
        )
      }
    >
      <p className="mb-3 text-sm text-muted-foreground">{t('pos.special.print_plu_desc')}</p>
      <TextField
        autoFocus
        type="search"
        value={query}
        placeholder={t('pos.special.print_plu_search_ph')}
        aria-label={t('pos.special.print_plu_search_ph')}
        onChange={(event) => setQuery(event.target.value)}
        onKeyDown={(event) => {
          // A reader types the code and ends it at once: the list may not have followed yet.
          if (event.key === 'Enter') void print(searchLabelProducts(products, query, 1)[0])
        }}
      />
      {!found.length && (
        <p className="py-10 text-center text-muted-foreground">
          {t(query ? 'pos.special.print_plu_no_match' : 'pos.special.print_plu_none')}
        </p>
      )}
      <div className="-mx-2 mt-2">
        {found.map((product) => (
          <ListRow
            key={product.id}
            title={articleName(product)}
            detail={<span className="tabular-nums">{labelCode(product)}</span>}
            trailing={
              printing === product.id ? (
                <Spinner className="size-5" />
              ) : (
                <Printer className="size-5 text-muted-foreground" />
              )
            }
            disabled={printing !== null}
            onClick={() => void print(product)}
          />
        ))}
      </div>
    </Dialog>
  )
}
