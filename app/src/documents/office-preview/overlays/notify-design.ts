/** The measures and colours of notification cards, which the workspace page may choose within limits. */
import { fieldsOf, textOf } from '../../../lib/values'

/** Default, least and most. All are pixels, except the font weight. */
const NOTIFY_DESIGN_RANGES = {
  top: [64, 0, 256],
  right: [20, 0, 256],
  width: [436, 240, 800],
  stackGap: [10, 0, 48],
  cardRadius: [20, 0, 64],
  cardPaddingTop: [16, 0, 80],
  cardPaddingRight: [4, 0, 80],
  cardPaddingBottom: [20, 0, 80],
  cardPaddingLeft: [12, 0, 80],
  headerHorizontalPadding: [8, 0, 80],
  headerBottomPadding: [16, 0, 80],
  titleFontSize: [16, 10, 40],
  titleFontWeight: [600, 100, 900],
  subtitleFontSize: [13, 10, 32],
  listGap: [20, 0, 80],
  listVerticalPadding: [20, 0, 80],
  listMaxHeight: [220, 80, 600],
  itemHeight: [50, 24, 120],
  itemHorizontalPadding: [8, 0, 80],
  actionWidth: [88, 40, 240],
  actionHeight: [36, 24, 80],
  actionRadius: [12, 0, 40],
  footerTopPadding: [20, 0, 80],
  laterHeight: [40, 24, 80],
  laterMarginRight: [16, 0, 80],
} as const

/**
 * The eight-digit values carry their opacity in the last two digits: '#0000001a' is black at 26 of
 * 255, about a tenth.
 */
const DEFAULT_COLORS = {
  borderColor: '#0000001a',
  actionBorderColor: '#00000029',
  backgroundColor: '#ffffff',
  textColor: '#222222',
  mutedColor: '#00000080',
  statusColor: '#2ac769',
  primaryBackgroundColor: '#222222',
  primaryTextColor: '#ffffff',
  ghostBackgroundColor: '#0000000f',
  shadowColor: '#00000014',
}
const COLOR = /^#[0-9a-f]{3,8}$/i

export type NotifyDesign = Record<keyof typeof NOTIFY_DESIGN_RANGES, number> & typeof DEFAULT_COLORS

export function sanitizeNotifyDesign(input: unknown): NotifyDesign {
  const asked = fieldsOf(input)
  // The loops run over the known keys, not over the input, so each measure gets a value and
  // unknown keys are dropped.
  const measures = Object.entries(NOTIFY_DESIGN_RANGES).map(([key, [usual, least, most]]) => {
    const number = numberOf(asked[key])
    // A missing, unreadable or infinite number takes the default and is not clamped: top 'high'
    // gives 64. A finite one is clamped: width 5000 gives 800. Null counts as 0, so top becomes 0
    // but width becomes 240.
    return [key, Number.isFinite(number) ? Math.max(least, Math.min(number, most)) : usual]
  })
  const colors = Object.entries(DEFAULT_COLORS).map(([key, usual]) => [
    key,
    COLOR.test(textOf(asked[key])) ? asked[key] : usual,
  ])
  return Object.fromEntries([...measures, ...colors])
}

/** Converting an object that a page has made can throw. */
function numberOf(value: unknown): number {
  return typeof value === 'object' && value !== null ? Number.NaN : Number(value)
}
