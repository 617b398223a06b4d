/*
 * Shows the functions of the register as searchable, grouped tiles and reports how a pressed one
 * went. The tiles are worked out anew on each render from `useRegisterNow`, then filtered by the
 * typed text. A function that leaves the dialog reports through `tell`; one that stays reports
 * through `useSpecialStore`, whose outcome appears in the footer. That store outlives the dialog,
 * so it is emptied on unmount.
 */
import { Search, Sparkles, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Dialog } from '../../ui/dialog'
import { TextField } from '../../ui/field'
import { OutcomeLine } from '../../ui/notice'
import { Spinner } from '../../ui/spinner'
import type { DialogLife } from '../dialogs/dialogs'
import { tell } from '../message'
import { GROUPS } from './functions'
import { useRegisterNow } from './now'
import { useSpecialStore } from './outcome'
import { runFunction, search, type Tile, tilesOf } from './run'

/** Everything that the till does now and then. */
export default function SpecialFunctions({ onClose }: DialogLife) {
  const { t } = useTranslation()
  const now = useRegisterNow()
  const { outcome, busy } = useSpecialStore()
  const [typed, setTyped] = useState('')
  // Only a cleanup: without it the next opening would start with the outcome of the last one.
  useEffect(() => () => useSpecialStore.setState({ outcome: null, busy: null }), [])
  // The title counts these, so its number stays the same while somebody types; only `found`
  // shrinks.
  const tiles = tilesOf(now, t)
  const found = search(tiles, typed)

  async function press({ id, of }: Tile) {
    // The dialog is closed before the function starts. Its footer is gone by the time there is an
    // answer, hence the message through `tell`.
    if (!of.stays) {
      onClose()
      const told = await runFunction(of)
      if (told) tell(told.ok ? 'ok' : 'err', told.text, 4000)
      return
    }
    // The old outcome is left in place and only dimmed, so the footer keeps its height while the
    // function works.
    useSpecialStore.setState({ busy: id })
    const told = await runFunction(of)
    // Here `now` is the store's state at the end of the run, while `outcome` is the one on screen
    // when the tile was pressed. Without an answer, an unchanged outcome is stale and goes, but
    // one that the function set itself with `tellOutcome` stays. `busy` is cleared only by its
    // owner: if A is pressed and then B, the end of A leaves B's spinner turning.
    useSpecialStore.setState((now) => ({
      outcome: told ?? (now.outcome === outcome ? null : now.outcome),
      busy: now.busy === id ? null : now.busy,
    }))
  }

  return (
    <Dialog
      width="xl"
      icon={<Sparkles className="size-6 text-primary-ink" aria-hidden />}
      title={
        <>
          {t('pos.special_functions')}
          <span className="block text-sm font-normal text-muted-foreground">
            {t('pos.special.count_hint', { n: tiles.length })}
          </span>
        </>
      }
      closeLabel={t('common.close')}
      onClose={onClose}
      className="h-full max-h-[52rem]"
      // Above the functions, or gone until the next one has ended, it would move them under a finger that taps twice.
      footer={
        outcome && (
          <div className={busy ? 'opacity-40' : ''}>
            <OutcomeLine outcome={outcome} />
          </div>
        )
      }
    >
      <div className="dialog-top pb-3">
        <div className="relative">
          <Search
            className="absolute top-1/2 left-3 size-5 -translate-y-1/2 text-muted-foreground"
            aria-hidden
          />
          <TextField
            className="h-12 px-11"
            aria-label={t('pos.special.search_ph')}
            placeholder={t('pos.special.search_ph')}
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
          />
          {typed && (
            <Button
              variant="ghost"
              size="icon"
              className="absolute top-0.5 right-0.5"
              aria-label={t('ui.clear')}
              onClick={() => setTyped('')}
            >
              <X className="size-5" />
            </Button>
          )}
        </div>
      </div>
      {found.length === 0 && (
        <p className="py-10 text-center text-muted-foreground">
          {t('pos.special.search_none', { q: typed.trim() })}
        </p>
      )}
      {GROUPS.map((group) => {
        // A group in which the search finds nothing loses its heading too.
        const own = found.filter((tile) => tile.group === group)
        if (own.length === 0) return null
        return (
          <section key={group} className="pb-5">
            <h3 className="mb-2 text-xs font-semibold tracking-wider text-muted-foreground uppercase">
              {t(`pos.special.group_${group}`)}
            </h3>
            <div className="grid gap-2 sm:grid-cols-2">
              {own.map((tile) => (
                <SfTile
                  key={tile.id}
                  tile={tile}
                  busy={busy === tile.id || (tile.id === 'sync-cloud' && now.syncing)}
                  onClick={() => void press(tile)}
                />
              ))}
            </div>
          </section>
        )
      })}
    </Dialog>
  )
}

interface SfTileProps {
  tile: Tile
  /**
   * Also true for 'sync-cloud' while the screen store says `syncing`, whether or not that tile was
   * pressed here.
   */
  busy: boolean
  onClick: () => void
}

function SfTile({ tile, busy, onClick }: SfTileProps) {
  // The icon gets a capital because JSX takes a lower-case name for an HTML element.
  const { icon: Icon, label, desc, danger, disabled } = tile
  return (
    <button
      type="button"
      disabled={disabled || busy}
      onClick={onClick}
      className={mergeClassNames(
        'flex min-h-16 items-center gap-3.5 rounded-xl border bg-card px-4 py-3 text-left transition-colors',
        'hover:bg-accent active:scale-[.99] disabled:pointer-events-none disabled:opacity-45',
        danger && 'border-destructive/40',
      )}
    >
      <span
        className={mergeClassNames(
          'flex size-10 shrink-0 items-center justify-center rounded-lg bg-primary-soft text-primary-ink',
          danger && 'bg-destructive-soft text-destructive-ink',
        )}
      >
        {busy ? <Spinner className="size-5" /> : <Icon className="size-5" aria-hidden />}
      </span>
      <span className="min-w-0 flex-1">
        <span className="block font-medium leading-snug">{label}</span>
        <span className="block text-pretty text-sm leading-snug text-muted-foreground">{desc}</span>
      </span>
    </button>
  )
}
