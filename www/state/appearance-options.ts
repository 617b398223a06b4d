/**
 * Holds the choices for the look of the till, the type built from them, and the functions that
 * check values from outside. Most members of `Appearance` take their allowed names from the tables
 * and lists here, so a new entry widens the type, and for the members the back office may set,
 * also what `parseCloudAppearance` lets through. Values that come from storage or from the cloud
 * are plain text at run time, which is why they are compared with these lists or given a fallback
 * where they are used.
 */
export const FONT_FAMILIES = {
  system: "-apple-system, BlinkMacSystemFont, 'Segoe UI', Roboto, sans-serif",
  inter: 'Inter, -apple-system, sans-serif',
  roboto: 'Roboto, -apple-system, sans-serif',
  atkinson: "'Atkinson Hyperlegible', -apple-system, sans-serif",
}

/** Root font size in pixels. */
export const FONT_SCALES = { compact: 14, normal: 16, large: 18, xlarge: 20 }

/** Corner radius in rem. */
export const RADIUS_OPTIONS = { sharp: 0, small: 0.375, medium: 0.625, large: 1 }

/** Height of the picture on a product tile, in pixels. */
export const PRODUCT_IMAGE_SIZES = { small: 64, medium: 96, large: 128, xlarge: 168 }

/**
 * `as const` keeps the exact words, from which the types below are derived; without it each would
 * be just `string`.
 */
export const RETAIL_THEMES = ['zoltpos-original', 'windows-classic'] as const
export const STATUS_BAR_PLACEMENTS = ['everywhere', 'pos'] as const
export const ILLUSTRATION_MODES = ['animated', 'static', 'off'] as const
const SURFACES = ['solid', 'glass'] as const
const MODES = ['light', 'dark'] as const

/**
 * A complete look, with `accentTextColor` as the one member that may be absent. Stored settings,
 * cashiers' wishes and presets are partial and are laid over a complete one.
 */
export interface Appearance {
  primaryColor: string
  /** The text on the accent colour; absent or "auto": whatever can be read on it. */
  accentTextColor?: string
  fontFamily: keyof typeof FONT_FAMILIES
  fontScale: keyof typeof FONT_SCALES
  radius: keyof typeof RADIUS_OPTIONS
  surface: (typeof SURFACES)[number]
  mode: (typeof MODES)[number]
  productImageSize: keyof typeof PRODUCT_IMAGE_SIZES
  retailTheme: (typeof RETAIL_THEMES)[number]
  statusBar: (typeof STATUS_BAR_PLACEMENTS)[number]
  illustrations: (typeof ILLUSTRATION_MODES)[number]
}

/**
 * The bottom layer of every look: settings of the till and the shop are spread over it, so what
 * they leave out comes from here. It names no `accentTextColor`, and so the text colour is worked
 * out from the accent.
 */
export const DEFAULT_APPEARANCE: Appearance = {
  primaryColor: '#2563EB',
  fontFamily: 'inter',
  fontScale: 'normal',
  radius: 'medium',
  surface: 'solid',
  mode: 'light',
  productImageSize: 'small',
  retailTheme: 'zoltpos-original',
  statusBar: 'everywhere',
  illustrations: 'animated',
}

/**
 * Each name is read from the setting "appearance." plus the name, such as "appearance.radius".
 * `satisfies` rejects a name that isn't in `Appearance` but doesn't notice one that is missing: a
 * new member has to be added here too, or its setting is never read.
 */
export const APPEARANCE_MEMBERS = [
  'primaryColor',
  'accentTextColor',
  'fontFamily',
  'fontScale',
  'radius',
  'surface',
  'mode',
  'productImageSize',
  'retailTheme',
  'statusBar',
  'illustrations',
] as const satisfies (keyof Appearance)[]

export const ACCENT_PALETTE = [
  { name: 'Arancione', color: '#F97316' },
  { name: 'Rosso', color: '#EF4444' },
  { name: 'Rosa', color: '#EC4899' },
  { name: 'Viola', color: '#A855F7' },
  { name: 'Blu', color: '#3B82F6' },
  { name: 'Ciano', color: '#06B6D4' },
  { name: 'Verde', color: '#22C55E' },
  { name: 'Lime', color: '#84CC16' },
  { name: 'Giallo', color: '#EAB308' },
  { name: 'Ardesia', color: '#64748B' },
]

/**
 * Presets set the colour, mode, surface, radius and font, and nothing else. Laid over a look, they
 * leave its font size, picture size and the rest as they were.
 */
export const APPEARANCE_PRESETS: {
  key: string
  label: string
  swatch: [string, string]
  values: Partial<Appearance>
}[] = [
  {
    key: 'zoltpos-clair-obscure',
    label: 'ZoltPOS Clair Obscure',
    swatch: ['#2563EB', '#F8FAFC'],
    values: {
      primaryColor: '#2563EB',
      mode: 'light',
      surface: 'solid',
      radius: 'medium',
      fontFamily: 'inter',
    },
  },
  {
    key: 'zoltpos-orange',
    label: 'ZoltPos',
    swatch: ['#F97316', '#FFFFFF'],
    values: {
      primaryColor: '#F97316',
      mode: 'light',
      surface: 'solid',
      radius: 'medium',
      fontFamily: 'system',
    },
  },
  {
    key: 'paper',
    label: 'Paper',
    swatch: ['#1F2937', '#FFFFFF'],
    values: {
      primaryColor: '#1F2937',
      mode: 'light',
      surface: 'solid',
      radius: 'small',
      fontFamily: 'atkinson',
    },
  },
]

/** What the back office may decide for the shop; anything else it sends is left out. */
const FROM_BACK_OFFICE: { [member in keyof Appearance]?: readonly string[] } = {
  mode: MODES,
  fontFamily: Object.keys(FONT_FAMILIES),
  fontScale: Object.keys(FONT_SCALES),
  radius: Object.keys(RADIUS_OPTIONS),
  productImageSize: Object.keys(PRODUCT_IMAGE_SIZES),
  statusBar: STATUS_BAR_PLACEMENTS,
  illustrations: ILLUSTRATION_MODES,
}

/**
 * Takes over member by member, so one bad value doesn't cost the others:
 * {"surface":"glass","mode":"dark"} gives { mode: 'dark' }, because `surface` isn't in the table
 * above. Null means there was no readable object, {} that nothing in it could be used; both leave
 * the till's own look when spread over it.
 */
export function parseCloudAppearance(text: string | null | undefined): Partial<Appearance> | null {
  let sent: unknown
  try {
    // Absent text becomes the empty string, which isn't valid JSON, so it takes the same way out
    // as broken text.
    sent = JSON.parse(text ?? '')
  } catch {
    return null
  }
  // `typeof null` is "object" too, hence the second test. An array passes and ends as {}, as it
  // has none of the members.
  if (typeof sent !== 'object' || sent === null) return null
  const record = sent as Record<string, unknown>
  // The comparison is exact: "DARK" is left out. A missing member is undefined, which no list
  // contains.
  const known = Object.entries(FROM_BACK_OFFICE).filter(([member, values]) =>
    values.includes(record[member] as string),
  )
  const appearance = Object.fromEntries(known.map(([member]) => [member, record[member]]))
  const { primaryColor } = record
  // Six digits are required, so "#abc" and "#12345" are left out. Without a colour from here, the
  // till looks at its logo and then at its own setting.
  if (typeof primaryColor === 'string' && /^#[\da-f]{6}$/i.test(primaryColor))
    appearance.primaryColor = primaryColor
  return appearance
}

/** A colour typed by hand: whether the field takes the text, and the colour once it is complete. */
export function parseHexColorInput(text: string): { show: boolean; commit: string | null } {
  const typed = text.trim()
  // Unfinished text must pass, or nobody could type a colour digit by digit: "#256" is shown
  // without a commit, "#25g" is refused. Empty text is shown as well, so the field can be cleared.
  if (!/^#?[\da-f]{0,6}$/i.test(typed)) return { show: false, commit: null }
  const digits = typed.replace('#', '').toLowerCase()
  // The "#" is optional while typing and always present in the result: "2563EB" gives "#2563eb".
  return { show: true, commit: digits.length === 6 ? `#${digits}` : null }
}

/**
 * Anything but "pos", an unset or unknown value included, counts as "everywhere".
 */
export const normalizeStatusBarPlacement = (value: unknown): Appearance['statusBar'] =>
  value === 'pos' ? 'pos' : 'everywhere'

/** The frame shows its own bar where no page has brought one. */
export const showGlobalStatusBar = (placement: unknown, pageBars: number) =>
  normalizeStatusBarPlacement(placement) === 'everywhere' && pageBars === 0
