/*
 * Builds the cart column of the register: a head with the item count, a scrolling list of lines,
 * and a foot with order actions, totals, sale buttons and sometimes the keypad. The screen shape
 * is read once at the top and handed down as props, so the parts below agree on one layout. Lines
 * and counts come from the cart store, while modes, removed lines and the default course are
 * fields of the screen. In suite mode the list is split by course; otherwise one group without a
 * heading holds all of it.
 */
import { ShoppingBasket } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Places } from '../../ui/places'
import { useRested } from '../../ui/resting-hand'
import { useCartStore } from '../cart/cart'
import { courseLabel, coursesInCart } from '../courses'
import { openDialog } from '../dialogs/open'
import { useRegisterFlags } from '../flags'
import { usePosField } from '../screen'
import { useScreenShape } from '../screen-shape'
import { CourseGroup } from './course-group'
import { Keypad } from './keypad'
import { useNewestInView } from './newest-in-view'
import { OrderActions } from './order-actions'
import { RemovedLinesPanel } from './removed-lines'
import { SaleButtons } from './sale-buttons'
import { useShownSale } from './shown-sale'
import { Totals } from './totals'
import { TypedKeys } from './typed-keys'

/** The open order: its lines, what they come to, and where it goes from here. */
export function CartPanel() {
  // Two flags decide where typed digits are seen. With showNumpad true and numpadPopup false, the
  // keypad stands in the foot and shows them itself; in the three other combinations TypedKeys
  // floats over the list. The two conditions are exact opposites and have to change together, or
  // digits would show twice or nowhere.
  const { compact, actionsMenu, numpadPopup, showNumpad } = useScreenShape()
  return (
    <aside
      className={mergeClassNames(
        'pos-cart panel flex h-full w-72 max-w-[40vw] shrink-0 flex-col border-y-0 border-r-0 lg:w-80 xl:w-96',
        compact && 'pos-cart--short',
      )}
    >
      <Head />
      <div className="relative flex min-h-0 flex-1 flex-col">
        <Lines />
        {(!showNumpad || numpadPopup) && <TypedKeys />}
      </div>
      <footer className="pos-cart__foot @container flex shrink-0 flex-col gap-1.5 border-t bg-card px-3 pt-2 pb-3">
        <OrderActions folded={actionsMenu} />
        <Totals compact={compact} />
        <SaleButtons compact={compact} keypadButton={numpadPopup} />
        {showNumpad && !numpadPopup && <Keypad />}
      </footer>
    </aside>
  )
}

function Head() {
  const { t } = useTranslation()
  const { suiteUiOn } = useRegisterFlags()
  const [suiteMode] = usePosField('suiteMode')
  const [course] = usePosField('defaultCourse')
  // Counted inside the selector, so the head renders again when the number differs, not for each
  // edit of a line.
  const count = useCartStore((cart) => cart.itemCount())
  return (
    <header className="pos-cart__head flex min-h-14 shrink-0 items-center gap-2 border-b px-4">
      <div className="flex min-w-0 flex-1 flex-wrap items-baseline gap-x-2">
        <h2 className="text-base font-semibold">{t('pos.title')}</h2>
        <span className="whitespace-nowrap text-sm tabular-nums text-muted-foreground">
          {t('pos.items_count', { count })}
        </span>
      </div>
      {suiteUiOn && suiteMode && (
        <Button
          variant="secondary"
          size="sm"
          aria-label={t('pos.kitchen_send.entry_chip', { course: courseLabel(course) })}
          onClick={() => openDialog('kitchen')}
        >
          {courseLabel(course)}
        </Button>
      )}
    </header>
  )
}

function Lines() {
  const { t } = useTranslation()
  const items = useCartStore((cart) => cart.items)
  const [suiteMode] = usePosField('suiteMode')
  const [removed] = usePosField('removedLines')
  const list = useNewestInView()
  // Used as a key below: when it goes up, React drops the mounted list and builds a new one. Going
  // from order 12 to 13 raises it by one, but a cart without an id that becomes order 12 keeps its
  // number, and so its list.
  const sale = useShownSale()
  // The last line that is taken off keeps its place like any other.
  const empty = useRested(!items.length, (shown, now) => shown && now)

  return (
    <div
      ref={list}
      className="pos-cart__items flex min-h-0 flex-1 flex-col gap-1.5 overflow-y-auto overscroll-contain bg-background/60 p-2"
    >
      {empty && (
        <div className="flex flex-1 flex-col items-center justify-center gap-3 px-6 text-center text-sm text-muted-foreground">
          <ShoppingBasket className="size-10 opacity-50" />
          {t('pos.empty_cart')}
        </div>
      )}
      {suiteMode ? (
        <Places key={sale} className="flex flex-col gap-1.5">
          {coursesInCart(items).map((course) => (
            <CourseGroup key={course} lines={items} course={course} />
          ))}
        </Places>
      ) : (
        <CourseGroup key={sale} lines={items} />
      )}
      <RemovedLinesPanel lines={removed} />
    </div>
  )
}
