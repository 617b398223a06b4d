/*
 * Describes the register's special functions as data: what an entry is called, when it is there,
 * when it can be pressed and what it does. Texts and conditions that depend on the situation are
 * functions of a RegisterNow, which they only read. The work is in run, which takes no arguments
 * and goes through an imported function, a dialog or a store. Results of the device and closure
 * functions come back as an Outcome, for which their entries keep the list open.
 */
import type { ShopRight } from '@zoltpos/pos-core/rights'
import {
  Armchair,
  BadgePercent,
  Barcode,
  CalendarSearch,
  ChartColumn,
  CirclePause,
  CirclePlay,
  CloudDownload,
  Coins,
  FileClock,
  Gift,
  HandCoins,
  IdCard,
  Images,
  Inbox,
  Keyboard,
  Languages,
  LockKeyhole,
  LogOut,
  type LucideIcon,
  NotebookPen,
  Pencil,
  Power,
  Printer,
  ReceiptText,
  Recycle,
  Search,
  Settings,
  ShieldCheck,
  Smartphone,
  Star,
  TicketPercent,
  Trash2,
  Undo2,
} from 'lucide-react'
import type { TextKey } from '../../shell/i18n/keys'
import { useAuthStore } from '../../state/auth'
import type { Outcome } from '../../ui/notice'
import { syncCloudMaster } from '../catalogue/catalogue-loading'
import { openDialog } from '../dialogs/open'
import { usePosScreenStore } from '../screen'
import { toggleNumpad } from '../screen-shape'
import { toggleCatIcons } from '../settings'
import { cancelCurrentTicket, quitApp } from './cancel'
import { closeDay } from './closures'
import { openDrawer, reprintLast, resetPrinter } from './devices'
import { holdTicket } from './holds'
import type { RegisterNow } from './now'
import { toggleRefund, toggleVidange } from './returns'

/**
 * The type of an entry's group is taken from this list, so a misspelt group doesn't compile, and a
 * new group has to be added here first.
 */
export const GROUPS = ['cart', 'customer', 'returns', 'tickets', 'cash', 'hardware', 'settings'] as const

/**
 * Either a fixed key or one picked from the present state, for entries that switch something on
 * and off. Both give a key and not a finished text, so the translation is left to whoever shows
 * it.
 */
type Text = TextKey | ((now: RegisterNow) => TextKey)

/** Something that the till does now and then. */
export interface SpecialFunction {
  /**
   * The list is declared "as const", so each id keeps its literal type and doesn't widen to
   * string.
   */
  id: string
  group: (typeof GROUPS)[number]
  icon: LucideIcon
  label: Text
  desc: Text
  danger?: boolean
  /** Without it everywhere. */
  shown?: (now: RegisterNow) => boolean
  /**
   * A disabled entry is still listed, unlike one whose shown says no. That leaves room for its
   * description to say why it can't be used.
   */
  disabled?: (now: RegisterNow) => boolean
  /** What a shop can protect with a supervisor's PIN. */
  right?: ShopRight
  /** The list of functions stays open: below a dialog of its own, or to show how it went. */
  stays?: boolean
  /**
   * For the compiler this union is simply unknown, so it doesn't check what an entry returns. The
   * Promise part tells the reader what a function may report: an Outcome, or null when the user
   * called it off.
   */
  run: () => unknown | Promise<Outcome | null | undefined>
}

/** Where the cart has no room for its buttons, they are here. */
const folded = ({ compact, flags }: RegisterNow) => compact || flags.retailOn
const onTerminal = ({ isFdmTerminal }: RegisterNow) => isFdmTerminal
/**
 * Called once with the usual text when the list is built; the function it returns then picks by
 * state. On a terminal the description changes together with the disabling of both closures.
 */
const closureText = (usual: TextKey) => (now: RegisterNow) =>
  onTerminal(now) ? 'pos.special.closure_terminal_desc' : usual

/** The functions of the register, in the order of their lists. A new one is an entry here. */
export const FUNCTIONS = [
  {
    id: 'hold-ticket',
    group: 'cart',
    icon: CirclePause,
    label: 'hold.title',
    desc: 'hold.action_desc',
    // The holding flag is set while holdTicket is at work, so the same sale can't be parked twice.
    // There is no right here because holdTicket asks for the supervisor itself.
    disabled: (now) => now.isEmpty || now.holding,
    run: holdTicket,
  },
  {
    id: 'resume-hold',
    group: 'cart',
    icon: CirclePlay,
    label: 'hold.resume_label',
    desc: 'hold.resume_desc',
    right: 'hold_resume',
    run: () => openDialog('holds'),
  },
  {
    id: 'quick-amount',
    group: 'cart',
    icon: Coins,
    label: 'pos.quick_amount_btn',
    desc: 'pos.quick_amount_title',
    run: () => openDialog('freeAmount'),
  },
  {
    id: 'coupon',
    group: 'cart',
    icon: TicketPercent,
    label: 'pos.coupon_btn',
    desc: 'pos.coupon_desc',
    run: () => openDialog('coupon'),
  },
  {
    id: 'sf-discount',
    group: 'cart',
    icon: BadgePercent,
    label: 'pos.discount_btn',
    desc: 'pos.special.sf_discount_desc',
    shown: folded,
    run: () => openDialog('discount'),
  },
  {
    id: 'sf-note',
    group: 'cart',
    icon: NotebookPen,
    label: 'pos.note_btn',
    desc: 'pos.special.sf_note_desc',
    shown: folded,
    run: () => openDialog('notes'),
  },
  {
    id: 'cancel-current',
    group: 'cart',
    icon: Trash2,
    label: 'pos.special.cancel_current_label',
    desc: 'pos.special.cancel_current_desc',
    danger: true,
    // Nothing to cancel in an empty cart, and no second cancelling while the first one runs.
    disabled: (now) => now.isEmpty || now.cancelling,
    right: 'ticket_cancel',
    run: cancelCurrentTicket,
  },
  {
    id: 'sf-loyalty',
    group: 'customer',
    icon: Star,
    label: 'pos.loyalty_points_label',
    // Goes with disabled below: without a customer the entry is greyed out, and its description
    // says that this is the reason.
    desc: ({ hasCustomer }) => (hasCustomer ? 'pos.special.sf_loyalty_desc' : 'pos.loyalty_no_customer'),
    // Both must hold. With compact false, retailOn true and loyaltyOn true it is listed; with
    // compact and retailOn both false it isn't, whatever loyaltyOn says.
    shown: (now) => folded(now) && now.flags.loyaltyOn,
    disabled: ({ hasCustomer }) => !hasCustomer,
    run: () => openDialog('points'),
  },
  {
    id: 'sf-giftcard',
    group: 'customer',
    icon: Gift,
    label: 'pos.special.sf_gift_label',
    desc: 'pos.special.sf_gift_desc',
    shown: (now) => folded(now) && now.flags.giftCardsOn,
    run: () => openDialog('giftCardPayment'),
  },
  {
    id: 'sf-giftcard-create',
    group: 'customer',
    icon: Gift,
    label: 'pos.special.sf_gift_create_label',
    desc: 'pos.special.sf_gift_create_desc',
    // The cart has no button for it, folded or not.
    shown: ({ flags }) => flags.giftCardsOn,
    run: () => openDialog('giftCardSale'),
  },
  {
    id: 'forgot-card',
    group: 'customer',
    icon: IdCard,
    label: 'pos.special.forgot_card_label',
    desc: 'pos.special.forgot_card_desc',
    shown: ({ flags }) => flags.loyaltyOn,
    stays: true,
    // The list stays open below the search, which closes it itself once a customer is chosen.
    // Closing the search without a choice leads back to the list.
    run: () => openDialog('customerSearch'),
  },
  {
    id: 'avoir',
    group: 'returns',
    icon: Undo2,
    // One entry starts and stops the mode, so its label names what the next press will do.
    label: ({ refundMode }) => (refundMode ? 'pos.special.refund_stop' : 'pos.special.refund_label'),
    desc: 'pos.special.refund_desc',
    run: toggleRefund,
  },
  {
    id: 'vidange',
    group: 'returns',
    icon: Recycle,
    label: ({ vidangeMode }) => (vidangeMode ? 'pos.special.vidange_stop' : 'pos.special.vidange_label'),
    desc: 'pos.special.vidange_desc',
    run: toggleVidange,
  },
  {
    id: 'refund',
    group: 'returns',
    icon: HandCoins,
    label: 'pos.refund.label',
    desc: 'pos.refund.desc',
    danger: true,
    // Hidden and not just disabled for those who may not refund.
    shown: ({ refundAllowed }) => refundAllowed,
    stays: true,
    run: () => openDialog('refund'),
  },
  {
    id: 'reprint',
    group: 'tickets',
    icon: ReceiptText,
    label: 'pos.special.reprint_last_label',
    desc: 'pos.special.reprint_last_desc',
    right: 'reprint',
    stays: true,
    run: reprintLast,
  },
  {
    id: 'reprint-by-num',
    group: 'tickets',
    icon: Search,
    label: 'pos.special.reprint_num_label',
    desc: 'pos.special.reprint_num_desc',
    right: 'reprint',
    stays: true,
    // Searching by number and by date share one dialog; withDate is all that tells them apart.
    run: () => openDialog('reprint', { withDate: false }),
  },
  {
    id: 'reprint-by-date',
    group: 'tickets',
    icon: CalendarSearch,
    label: 'pos.special.reprint_date_label',
    desc: 'pos.special.reprint_date_desc',
    right: 'reprint',
    stays: true,
    run: () => openDialog('reprint', { withDate: true }),
  },
  {
    id: 'old-ticket',
    group: 'tickets',
    icon: FileClock,
    label: 'pos.special.old_ticket_label',
    desc: 'pos.special.old_ticket_desc',
    run: () => openDialog('pastTickets'),
  },
  {
    id: 'print-plu',
    group: 'tickets',
    icon: Barcode,
    label: 'pos.special.print_plu_label',
    desc: 'pos.special.print_plu_desc',
    run: () => openDialog('labels'),
  },
  {
    id: 'closure-x',
    group: 'cash',
    icon: ChartColumn,
    label: 'pos.special.closure_x_label',
    desc: closureText('pos.special.closure_x_desc'),
    disabled: onTerminal,
    stays: true,
    // No right is given because closeDay asks for the supervisor itself, under "close_x" or
    // "close_z". The list stays so that the Outcome can be shown.
    run: () => closeDay('x'),
  },
  {
    id: 'closure-z',
    group: 'cash',
    icon: LockKeyhole,
    label: 'pos.special.closure_z_label',
    desc: closureText('pos.special.closure_z_desc'),
    disabled: onTerminal,
    stays: true,
    run: () => closeDay('z'),
  },
  {
    id: 'establishment-report',
    group: 'cash',
    icon: Armchair,
    label: 'pos.special.establishment_label',
    desc: 'pos.special.establishment_desc',
    shown: ({ fdmOn }) => fdmOn,
    stays: true,
    // Opened without a date, whereas the offer after an end of day passes the booking date of that
    // closure.
    run: () => openDialog('establishmentReport'),
  },
  {
    id: 'drawer',
    group: 'cash',
    icon: Inbox,
    label: 'pos.special.drawer_label',
    desc: 'pos.special.drawer_desc',
    right: 'drawer_open',
    stays: true,
    run: openDrawer,
  },
  {
    id: 'cash-mgmt',
    group: 'cash',
    icon: HandCoins,
    label: 'pos.special.cash_label',
    desc: 'pos.special.cash_desc',
    stays: true,
    run: () => openDialog('cash'),
  },
  {
    id: 'sync-cloud',
    group: 'hardware',
    icon: CloudDownload,
    label: 'pos.cloud_btn',
    desc: 'pos.sync_cloud_title',
    stays: true,
    // The void drops the promise, so run returns at once with undefined, and no Outcome of the
    // sync reaches the caller.
    run: () => void syncCloudMaster(),
  },
  {
    id: 'phone-pair',
    group: 'hardware',
    icon: Smartphone,
    label: 'pos.special.phone_pair_label',
    desc: 'pos.special.phone_pair_desc',
    // The outer flags has ready-made switches such as retailOn; the inner one is asked by name for
    // a module that has none here.
    shown: ({ flags }) => flags.flags.has('module.phone_order'),
    stays: true,
    run: () => openDialog('phonePairing'),
  },
  {
    id: 'reset',
    group: 'hardware',
    icon: Printer,
    label: 'pos.special.reset_printer_label',
    desc: 'pos.special.reset_printer_desc',
    danger: true,
    stays: true,
    run: resetPrinter,
  },
  {
    id: 'edit-mode',
    group: 'settings',
    icon: Pencil,
    label: ({ editMode }) => (editMode ? 'pos.special.edit_mode_off' : 'pos.special.edit_mode_on'),
    desc: 'pos.special.edit_mode_desc',
    shown: (now) => now.canManageCatalogue && !now.flags.retailOn,
    // The updater form flips the value that the store has at the press, not one read when the
    // entry was made.
    run: () => usePosScreenStore.setState(({ editMode }) => ({ editMode: !editMode })),
  },
  {
    id: 'cat-icons',
    group: 'settings',
    icon: Images,
    label: ({ catIcons }) => (catIcons ? 'pos.cat_bar.show_names' : 'pos.cat_bar.show_icons'),
    desc: 'pos.special.cat_icons_desc',
    shown: ({ flags }) => !flags.retailOn,
    run: toggleCatIcons,
  },
  {
    id: 'toggle-numpad',
    group: 'settings',
    icon: Keyboard,
    // Left out in the retail layout, and also where the numpad is a popup.
    shown: ({ flags, numpadPopup }) => !flags.retailOn && !numpadPopup,
    label: 'pos.special.numpad_toggle_label',
    desc: ({ showNumpad }) =>
      showNumpad ? 'pos.special.numpad_toggle_hide' : 'pos.special.numpad_toggle_show',
    run: toggleNumpad,
  },
  {
    id: 'change-lang',
    group: 'settings',
    icon: Languages,
    label: 'pos.special.change_lang_label',
    desc: 'pos.special.change_lang_desc',
    right: 'change_lang',
    run: () => openDialog('language'),
  },
  {
    id: 'retail-settings',
    group: 'settings',
    icon: Settings,
    label: 'retail.settings.user',
    desc: 'retail.settings.user_desc',
    shown: ({ flags }) => flags.retailOn,
    // The same settings dialog serves this entry and the supervisor's one below; they differ only
    // in the tab that it opens on.
    run: () => openDialog('settings', { initialTab: 'appearance' }),
  },
  {
    id: 'retail-supervisor',
    group: 'settings',
    icon: ShieldCheck,
    label: 'retail.settings.supervisor',
    desc: 'retail.settings.supervisor_desc',
    shown: ({ flags }) => flags.retailOn,
    run: () => openDialog('settings', { initialTab: 'printer' }),
  },
  {
    id: 'retail-logout',
    group: 'settings',
    icon: LogOut,
    label: 'retail.logout',
    desc: 'retail.logout_desc',
    shown: ({ flags }) => flags.retailOn,
    // Read with getState because this runs outside a React component, where the hook can't be
    // called.
    run: () => useAuthStore.getState().logout(),
  },
  {
    id: 'quit-app',
    group: 'settings',
    icon: Power,
    label: 'pos.special.quit_label',
    desc: 'pos.special.quit_desc',
    danger: true,
    run: quitApp,
  },
] as const satisfies readonly SpecialFunction[]
