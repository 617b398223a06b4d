/*
 * Draws the key panel beside the till roll, showing one of four views that RetailTiles keeps in
 * its state: the menu, the articles of one department, the departments for a typed amount, or the
 * special functions. Menu and Special each build a list of Tile objects and give it to TileGrid,
 * which shows it page by page; the other two views scroll instead. Views change only through the
 * callbacks onOpen and onBack. What a key does to the sale happens elsewhere, in tapProduct,
 * askDepartmentPrice, runFunction and the dialogs.
 */
import {
  ArrowLeft,
  ChevronLeft,
  ChevronRight,
  CreditCard,
  FileText,
  ImageIcon,
  Keyboard,
  Sparkles,
  Timer,
} from 'lucide-react'
import { type ReactNode, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useNavigate } from 'react-router'
import { articleName } from '../../format/article-name'
import { formatMoney } from '../../format/money'
import { ORDER_BOARDS } from '../../frame/nav-items'
import { usePendingOrders } from '../../frame/pending-orders'
import { CategoryIcon } from '../../icons/category-icon'
import { resolveCategoryIcon } from '../../icons/resolve-icon'
import { imageSource } from '../../state/appearance'
import { isOpen, useConfigStore } from '../../state/config'
import { uiError } from '../../state/dialogs'
import { Badge } from '../../ui/badge'
import { mergeClassNames } from '../../ui/class-names'
import { tapProduct } from '../cart/adding'
import { useCartStore } from '../cart/cart'
import { listedPrice } from '../catalogue/catalogue'
import { useGridWindow } from '../catalogue-panel/grid-window'
import { openDialog } from '../dialogs/open'
import { report, tell } from '../message'
import { type Category, type Product, usePosField } from '../screen'
import { type RegisterNow, useRegisterNow } from '../special/now'
import { retailTiles, runFunction, tilesOf } from '../special/run'
import { articlesOf, askDepartmentPrice, topCategories } from './departments'
import { tilePage } from './tile-pages'

/**
 * Only the category view carries an id, so no other view can hold on to a department that was
 * left.
 */
type View = { type: 'menu' } | { type: 'category'; catId: string } | { type: 'rayon' } | { type: 'special' }

/**
 * The key identifies the tile for React and has to be unique in its list, where fixed words, board
 * paths and category ids come together.
 */
interface Tile {
  key: string
  /**
   * Becomes the end of a class name, as in retail-tile--muted, so a new look also needs its style.
   */
  look?: 'accent' | 'muted' | 'danger'
  disabled?: boolean
  onClick: () => void
  content: ReactNode
}

/**
 * Shared by the tile for a forgotten card and the one for an invoice; both only need a customer to
 * be chosen.
 */
const pickCustomer = () => openDialog('customer')

/** Departments and functions, as keys of a shop's till. */
export function RetailTiles() {
  const [view, setView] = useState<View>({ type: 'menu' })
  // The page numbers are kept here because Menu and Special are unmounted as soon as another view
  // shows. Back from a department, the menu is thus on the page where that department was tapped.
  const [menuPage, setMenuPage] = useState(0)
  const [specialPage, setSpecialPage] = useState(0)
  const toMenu = () => setView({ type: 'menu' })
  return (
    <section className="flex w-[42%] min-w-[360px] max-w-[560px] shrink-0 flex-col gap-2 p-3">
      {view.type === 'menu' && (
        <Menu
          page={menuPage}
          onPage={setMenuPage}
          onOpen={(next) => {
            // The special functions open on their first page each time, whatever page they were
            // left on.
            if (next.type === 'special') setSpecialPage(0)
            // Unlike a department, this view sends the menu back to its first page for the return.
            if (next.type === 'rayon') setMenuPage(0)
            setView(next)
          }}
        />
      )}
      {view.type === 'special' && <Special page={specialPage} onPage={setSpecialPage} onBack={toMenu} />}
      {view.type === 'category' && <Department catId={view.catId} onBack={toMenu} />}
      {view.type === 'rayon' && <OpenDepartments onBack={toMenu} />}
    </section>
  )
}

const Labelled = ({ icon, children }: { icon: ReactNode; children: ReactNode }) => (
  <span className="flex min-w-0 items-center gap-2.5 upright:flex-col upright:gap-1.5">
    <span className="shrink-0 [&_svg]:size-6">{icon}</span>
    <span className="line-clamp-3 min-w-0 wrap-break-word text-[0.9375rem] leading-tight">{children}</span>
  </span>
)

/**
 * The number is the department's place in topCategories plus one. Menu and OpenDepartments both
 * count that way, so a department has the same number in both; a change in one has to be made in
 * the other.
 */
const Plu = ({ number, name }: { number: number; name: string }) => (
  <span className="min-w-0">
    <span className="block text-xs font-medium opacity-65">PLU {number}</span>
    <span className="line-clamp-2 uppercase">{name}</span>
  </span>
)

interface MenuProps {
  page: number
  onPage: (page: number) => void
  onOpen: (view: View) => void
}

function Menu({ page, onPage, onOpen }: MenuProps) {
  const { t } = useTranslation()
  const navigate = useNavigate()
  const flags = useConfigStore((config) => config.flags)
  const waiting = usePendingOrders()
  const [categories] = usePosField('categories')
  // The cart is read at the moment of the tap. A subscription would redraw the whole menu with
  // each change of the cart for a value that only this key needs.
  const invoice = () =>
    useCartStore.getState().items.length ? pickCustomer() : void uiError(t('retail.need_items'))
  // For tiles with just an icon and a label. Boards with a badge and departments with a number are
  // written out below.
  const tile = (key: string, icon: ReactNode, label: string, onClick: () => void): Tile => ({
    key,
    onClick,
    content: <Labelled icon={icon}>{label}</Labelled>,
  })
  // Functions come first, then the boards that the settings open, then the departments. A
  // department's number counts from the start of the departments, so a clock or board tile that
  // appears moves the keys along but leaves the first department at 1.
  const tiles: Tile[] = [
    tile('forgot-card', <CreditCard />, t('retail.btn.forgot_card'), pickCustomer),
    tile('special', <Sparkles />, t('retail.btn.special'), () => onOpen({ type: 'special' })),
    tile('rayon', <Keyboard />, t('retail.btn.rayon'), () => onOpen({ type: 'rayon' })),
    tile('invoice', <FileText />, t('retail.btn.invoice'), invoice),
    ...(flags.has('module.staff_shifts')
      ? [tile('clock', <Timer />, t('nav.pointeuse'), () => void navigate('/pointeuse'))]
      : []),
    ...ORDER_BOARDS.filter((board) => isOpen(board, flags)).map(
      ({ path, icon: Icon, label }): Tile => ({
        key: path,
        onClick: () => void navigate(path),
        content: (
          <>
            <Labelled icon={<Icon />}>{t(label)}</Labelled>
            {(waiting[path] ?? 0) > 0 && (
              <Badge variant="destructive" className="shrink-0">
                {waiting[path]}
              </Badge>
            )}
          </>
        ),
      }),
    ),
    ...topCategories(categories).map(
      ({ id, name }, at): Tile => ({
        key: id,
        look: 'muted',
        onClick: () => onOpen({ type: 'category', catId: id }),
        content: <Plu number={at + 1} name={name} />,
      }),
    ),
  ]
  return <TileGrid tiles={tiles} page={page} onPage={onPage} />
}

interface SpecialProps {
  page: number
  onPage: (page: number) => void
  onBack: () => void
}

/**
 * Only these two functions have a mode that stays on; while it does, their tile takes the danger
 * look. Any other id gives false.
 */
const isModeOn = (id: string, { refundMode, vidangeMode }: RegisterNow) =>
  (id === 'avoir' && refundMode) || (id === 'vidange' && vidangeMode)

function Special({ page, onPage, onBack }: SpecialProps) {
  const { t } = useTranslation()
  // One state serves both the list of tiles and their look, so the two can't disagree about a
  // mode.
  const now = useRegisterNow()
  // Back is a tile of the grid here, where the two scrolling views have a Header for it.
  const tiles: Tile[] = [
    {
      key: 'back',
      look: 'accent',
      onClick: onBack,
      content: <Labelled icon={<ArrowLeft />}>{t('retail.back')}</Labelled>,
    },
    ...retailTiles(tilesOf(now, t)).map(
      ({ id, label, icon: Icon, danger, disabled, of }): Tile => ({
        key: id,
        look: danger || isModeOn(id, now) ? 'danger' : undefined,
        disabled,
        // The menu returns first, without waiting for the function to end. That unmounts this view
        // while the function still runs, which does no harm because the answer goes to tell and
        // not into state of this component. A function that answers nothing gives no message.
        onClick: () => {
          onBack()
          void runFunction(of).then((told) => told && tell(told.ok ? 'ok' : 'err', told.text, 4000))
        },
        content: <Labelled icon={<Icon />}>{label}</Labelled>,
      }),
    ),
    {
      key: 'all',
      // Opens over this view and doesn't go back to the menu, so the tiles are still there when
      // the dialog closes.
      onClick: () => openDialog('special'),
      content: <Labelled icon={<Sparkles />}>{t('pos.special_functions')}</Labelled>,
    },
  ]
  return <TileGrid tiles={tiles} page={page} onPage={onPage} />
}

interface TileGridProps {
  tiles: Tile[]
  page: number
  onPage: (page: number) => void
}

/**
 * The parent stores the page that was asked for, but the arrows go by the page that tilePage
 * answers with. Pages count from 0, so the last one is pages - 1.
 */
function TileGrid({ tiles, page: wanted, onPage }: TileGridProps) {
  const { t } = useTranslation()
  const { turns, page, pages, tiles: shown, empty } = tilePage(tiles, wanted)
  // The grid has 2 columns of 8 rows, 16 cells. The arrows come last and take two of them, so they
  // land in the bottom row only if tiles and empty cells together make 14; without arrows these
  // have to make 16.
  return (
    <div className="grid min-h-0 flex-1 grid-cols-2 grid-rows-8 gap-2">
      {shown.map(({ key, ...tile }) => (
        <TileButton key={key} {...tile} />
      ))}
      {Array.from({ length: empty }, (_, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: empty cells are their places.
        <span key={at} aria-hidden className="retail-tile retail-tile--empty" />
      ))}
      {turns && (
        <>
          <TileButton
            disabled={page === 0}
            onClick={() => onPage(page - 1)}
            content={<Labelled icon={<ChevronLeft />}>{t('retail.prev')}</Labelled>}
          />
          <TileButton
            disabled={page === pages - 1}
            onClick={() => onPage(page + 1)}
            content={<Labelled icon={<ChevronRight />}>{t('retail.next')}</Labelled>}
          />
        </>
      )}
    </div>
  )
}

/**
 * The key is left out of the props because React keeps it for itself and doesn't pass it on.
 */
const TileButton = ({ look, disabled, onClick, content }: Omit<Tile, 'key'>) => (
  <button
    type="button"
    disabled={disabled}
    onClick={onClick}
    className={mergeClassNames('retail-tile', look && `retail-tile--${look}`)}
  >
    {content}
  </button>
)

/**
 * The whole bar is the back button, not only its arrow, which makes it easy to hit on a touch
 * screen.
 */
const Header = ({ onBack, children }: { onBack: () => void; children: ReactNode }) => (
  <button
    type="button"
    onClick={onBack}
    className="retail-tile retail-tile--accent min-h-14 shrink-0 uppercase"
  >
    <ArrowLeft className="size-6 shrink-0" />
    <span className="line-clamp-2 min-w-0 flex-1 pr-9 leading-tight">{children}</span>
  </button>
)

function Department({ catId, onBack }: { catId: string; onBack: () => void }) {
  const { t } = useTranslation()
  const [categories] = usePosField('categories')
  const [products] = usePosField('products')
  // Undefined if a reload of the catalogue removes the department while it is open. The header
  // then has no name, but it still leads back.
  const category = categories.find(({ id }) => id === catId)
  // Remembered so that filtering and sorting the products isn't repeated when only the visible
  // part of the grid changes.
  const articles = useMemo(() => articlesOf(catId, categories, products), [catId, categories, products])
  const grid = useRef<HTMLDivElement>(null)
  // Only the articles from `from` up to `until` are drawn; the paddings above and below stand in
  // for the others, so the scrolling height stays right. The 2 has to match the grid-cols-2 of the
  // grid, and the cards have a fixed height so that all rows are equally high.
  const { from, until, above, below } = useGridWindow(grid, articles.length, 2)
  return (
    <>
      <Header onBack={onBack}>{category?.name ?? ''}</Header>
      {!articles.length && (
        <p className="py-12 text-center text-muted-foreground">{t('retail.empty_category')}</p>
      )}
      <div data-scroller className="min-h-0 flex-1 overflow-y-auto overscroll-contain">
        <div
          ref={grid}
          className="grid grid-cols-2 gap-2"
          style={{ paddingTop: above, paddingBottom: below }}
        >
          {articles.slice(from, until).map((product) => (
            <ArticleCard key={product.id} product={product} icon={category?.icon} />
          ))}
        </div>
      </div>
    </>
  )
}

function ArticleCard({ product, icon }: { product: Product; icon: string | null | undefined }) {
  // Called for its effect alone: it redraws the card when the language changes, since articleName
  // and formatMoney are not handed a language here.
  useTranslation()
  // Subscribed, so that a switch of price list shows on the cards at once.
  const priceList = useCartStore((cart) => cart.priceList)
  // Without a picture the card shows the department's icon, and if that can't be resolved either,
  // a neutral image sign.
  const picture = imageSource(product.image_url)
  return (
    <button
      type="button"
      data-tile
      onClick={() => void report(tapProduct(product))}
      className="retail-card flex h-36 flex-col"
    >
      <span className="flex h-16 w-full items-center justify-center overflow-hidden bg-muted text-muted-foreground">
        {picture ? (
          <img src={picture} alt="" loading="lazy" draggable={false} className="size-full object-cover" />
        ) : resolveCategoryIcon(icon) ? (
          <CategoryIcon icon={icon} className="size-8 text-3xl" />
        ) : (
          <ImageIcon className="size-7 opacity-50" />
        )}
      </span>
      <span className="flex w-full flex-1 flex-col justify-between gap-1 px-3 py-2">
        <span className="line-clamp-2 break-words text-sm font-semibold uppercase leading-tight">
          {articleName(product)}
        </span>
        <span className="font-bold tabular-nums" style={{ color: 'var(--rt-accent-ink)' }}>
          {formatMoney(listedPrice(product, priceList))}
        </span>
      </span>
    </button>
  )
}

/**
 * Stays open after an amount is added, because only the header calls onBack; several amounts can
 * be typed one after another. Subcategories are not offered, as topCategories leaves them out.
 */
function OpenDepartments({ onBack }: { onBack: () => void }) {
  const { t } = useTranslation()
  const [categories] = usePosField('categories')
  return (
    <>
      <Header onBack={onBack}>{t('retail.rayon.title')}</Header>
      <div className="grid min-h-0 flex-1 auto-rows-min grid-cols-2 gap-2 overflow-y-auto overscroll-contain">
        {topCategories(categories).map((category: Category, at) => (
          <button
            key={category.id}
            type="button"
            className="retail-tile retail-tile--muted min-h-18"
            onClick={() => void askDepartmentPrice(category)}
          >
            <Plu number={at + 1} name={category.name} />
          </button>
        ))}
      </div>
    </>
  )
}
