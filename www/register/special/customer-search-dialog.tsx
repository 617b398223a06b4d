/*
 * Finds a customer by typed text and links the chosen one to the sale. The query lives in the
 * field's state, a submit sends its trimmed form to the database, and the answer fills the list
 * below the form. Choosing a row starts the linking and closes both this dialog and the list of
 * functions under it.
 */
import { Search } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '../../shell/api'
import { Button } from '../../ui/button'
import { Dialog } from '../../ui/dialog'
import { TextField } from '../../ui/field'
import { ListRow } from '../../ui/list-row'
import { Spinner } from '../../ui/spinner'
import { linkCustomer } from '../codes/codes'
import type { DialogLife } from '../dialogs/dialogs'
import { closeDialog } from '../dialogs/open'
import { report } from '../message'
import type { Customer } from '../screen'

const MOST = 25

/** For a loyalty customer without the card. */
export default function CustomerSearchDialog({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  // Null until a first search has answered; an empty list means that nobody was found. Only the
  // empty list shows the "none" text, so a fresh dialog doesn't claim a failed search.
  const [found, setFound] = useState<Customer[] | null>(null)
  const [searching, setSearching] = useState(false)
  const wanted = query.trim()

  async function search() {
    // Counts the trimmed text, so " a " is one character and isn't searched. A submit during a
    // running search is dropped, so two answers can't overtake each other.
    if (wanted.length < 2 || searching) return
    setSearching(true)
    try {
      setFound(await api.invoke('db:customers:list', { search: wanted, limit: MOST }))
    } catch (error) {
      // After a failure the previous result stays on screen, since found is set only by an answer.
      console.error('[pos]', error)
    } finally {
      setSearching(false)
    }
  }

  return (
    <Dialog
      width="md"
      title={t('pos.special.forgot_card_label')}
      closeLabel={t('common.close')}
      onClose={onClose}
    >
      <p className="text-sm text-muted-foreground">{t('pos.special.forgot_card_hint')}</p>
      <form
        className="mt-3 flex gap-2"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault()
          void search()
        }}
      >
        <TextField
          autoFocus
          className="h-12"
          aria-label={t('pos.special.forgot_card_ph')}
          placeholder={t('pos.special.forgot_card_ph')}
          value={query}
          onChange={({ target }) => setQuery(target.value)}
        />
        <Button
          type="submit"
          size="lg"
          disabled={wanted.length < 2 || searching}
          aria-label={t('common.search')}
        >
          {searching ? <Spinner className="size-5" /> : <Search className="size-5" />}
        </Button>
      </form>
      {found?.length === 0 && (
        <p className="py-8 text-center text-muted-foreground">{t('pos.special.forgot_card_none')}</p>
      )}
      <ul className="mt-3 divide-y divide-border">
        {found?.map((customer) => (
          <li key={customer.id}>
            <ListRow
              title={customer.name}
              detail={[customer.loyalty_card || t('pos.special.forgot_card_no_card'), customer.phone]
                .filter(Boolean)
                .join(' · ')}
              trailing={
                <span className="text-sm font-medium tabular-nums">
                  {t('pos.loyalty_points_count', { count: customer.loyalty_points ?? 0 })}
                </span>
              }
              onClick={() => {
                // Not awaited: the dialogs close at once, and report is given the promise to
                // follow how the linking ends.
                void report(linkCustomer(customer))
                onClose()
                closeDialog('special')
              }}
            />
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
