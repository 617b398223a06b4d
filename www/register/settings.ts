/*
 * Loads the register's stored settings into the screen store, and writes back the one that is
 * switched here. Raw texts are read together, turned into typed values with a fallback for absent
 * or odd ones, and set in a single update. Whether the till is Italian is read from the config
 * store at the moment of asking.
 */
import { settingOn } from '@zoltpos/pos-core/setting-switch'
import { api } from '../shell/api'
import { useConfigStore } from '../state/config'
import { COURTESY_RECEIPT_KEY, courtesyReceiptEnabled, isRtActive } from '../state/receipt-delivery'
import { parseCourseDefs, SUITE_COURSES_KEY, setCourseDefs } from './courses'
import { type PosScreenState, usePosScreenStore } from './screen'

const CATEGORY_DISPLAY_KEY = 'pos.category_display'

/**
 * Turns a failed read into null, so that one bad key doesn't reject the `Promise.all` over all of
 * them.
 */
const setting = (key: string): Promise<string | null> => api.getSetting(key).catch(() => null)

/** Once for each visit; a setting that can't be read counts as absent. */
export async function readRegisterSettings(): Promise<void> {
  // Names and keys are matched by position alone: a key added or moved below needs the same change
  // here.
  const [names, rounding, scale, courtesy, askCard, rtEnabled, rtProtocol, courses, display] =
    await Promise.all(
      [
        'price_list_names',
        'cash_rounding',
        'scale_barcode_mode',
        COURTESY_RECEIPT_KEY,
        'report.ask_card_type',
        'rt.enabled',
        'rt.protocol',
        SUITE_COURSES_KEY,
        CATEGORY_DISPLAY_KEY,
      ].map(setting),
    )
  const courseDefs = parseCourseDefs(courses)
  // The second argument tells whether any text was stored, which the parsed courses alone don't
  // show.
  setCourseDefs(courseDefs, Boolean(courses))
  usePosScreenStore.setState({
    plNames: nameList(names),
    cashRounding: Number.parseFloat(rounding ?? '') || 0,
    scaleMode: scale === 'price' || scale === 'weight' ? scale : 'off',
    courtesyOn: courtesyReceiptEnabled(courtesy, fiscalItaly()),
    askCardType: settingOn(askCard),
    rtOn: isRtActive(rtEnabled === '1', rtProtocol),
    courseDefs,
    catIcons: display === 'icons',
  })
}

const fiscalItaly = () => useConfigStore.getState().flags.has('module.fiscal_it')

/** Italy's receipts don't tell debit from credit. */
export const asksCardType = ({ askCardType }: Pick<PosScreenState, 'askCardType'>) =>
  askCardType && !fiscalItaly()

/**
 * Anything but a JSON array gives an empty list. Gaps stay as empty names, so that later ones keep
 * their position: ["A", null, 3] becomes "A", "" and "3".
 */
function nameList(text: string | null | undefined): string[] {
  try {
    const names: unknown = JSON.parse(text ?? '')
    return Array.isArray(names) ? names.map((name) => String(name ?? '')) : []
  } catch {
    return []
  }
}

/** Categories as icons or as text. */
export function toggleCatIcons() {
  const catIcons = !usePosScreenStore.getState().catIcons
  usePosScreenStore.setState({ catIcons })
  // Not awaited: the screen has changed already, and if writing fails it keeps the new look until
  // the settings are next read.
  void api.setSetting(CATEGORY_DISPLAY_KEY, catIcons ? 'icons' : 'text').catch(() => {})
}
