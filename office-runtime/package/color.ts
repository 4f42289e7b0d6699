/** The arithmetic of DrawingML colours. Channels, hue, saturation and luminance all run from 0 to 1. */
import type { XmlNode } from './xml'

const FULL_CIRCLE = 360 * 60_000
const MAX_NUMBER_LENGTH = 40
/** The preset colours that documents really use. */
const PRESETS = new Map(
  `black:000000 white:FFFFFF gray:808080 grey:808080 dkGray:A9A9A9 ltGray:D3D3D3 silver:C0C0C0
  red:FF0000 dkRed:8B0000 green:008000 dkGreen:006400 lime:00FF00 blue:0000FF dkBlue:00008B
  ltBlue:ADD8E6 navy:000080 yellow:FFFF00 gold:FFD700 orange:FFA500 purple:800080 magenta:FF00FF
  cyan:00FFFF teal:008080 pink:FFC0CB brown:A52A2A maroon:800000 olive:808000`
    .split(/\s+/)
    .map(pair => pair.split(':') as [string, string]),
)

type Triple = [number, number, number]
type Attributes = XmlNode['attributes']

const READERS: Record<string, (attributes: Attributes) => string | undefined> = {
  'a:srgbClr': ({ val }) => val,
  'a:sysClr': ({ val, lastClr }) => lastClr ?? (val === 'window' ? 'FFFFFF' : '000000'),
  'a:prstClr': ({ val = '' }) => PRESETS.get(val),
  'a:scrgbClr': ({ r, g, b }) => toHex([r, g, b].map(share).map(fromLinear)),
  'a:hslClr': ({ hue, sat, lum }) => toHex(fromHsl([angle(hue), share(sat), share(lum)])),
}

const CHANGES: Record<string, (rgb: Triple, value: string | undefined) => Triple> = {
  lumMod: (rgb, value) => inHsl(rgb, 2, old => old * share(value)),
  lumOff: (rgb, value) => inHsl(rgb, 2, old => old + share(value)),
  lum: (rgb, value) => inHsl(rgb, 2, () => share(value)),
  satMod: (rgb, value) => inHsl(rgb, 1, old => old * share(value)),
  satOff: (rgb, value) => inHsl(rgb, 1, old => old + share(value)),
  sat: (rgb, value) => inHsl(rgb, 1, () => share(value)),
  hueMod: (rgb, value) => inHsl(rgb, 0, old => old * share(value)),
  hueOff: (rgb, value) => inHsl(rgb, 0, old => old + angle(value)),
  hue: (rgb, value) => inHsl(rgb, 0, () => angle(value)),
  comp: rgb => inHsl(rgb, 0, old => old + 0.5),
  gray: rgb => inHsl(rgb, 1, () => 0),
  inv: rgb => rgb.map(old => 1 - old) as Triple,
  shade: (rgb, value) => inLinearLight(rgb, old => old * share(value)),
  tint: (rgb, value) => inLinearLight(rgb, old => 1 - (1 - old) * share(value)),
}

/** The colour of an element without the changes that its children describe. */
export function toColor({ name, attributes }: XmlNode): string | undefined {
  const hex = Object.hasOwn(READERS, name) ? READERS[name]!(attributes) : undefined
  return hex && /^[\da-f]{6}$/i.test(hex) ? `#${hex.toUpperCase()}` : undefined
}

/** A change is the name of an element such as `lumMod` and its value. Unknown ones are skipped. */
export function changeColor(color: string, changes: (readonly [string, string | undefined])[]) {
  const channels = color.match(/\w\w/g) ?? []
  let [red = 0, green = 0, blue = 0, alpha = 1] = channels.map(hex => parseInt(hex, 16) / 255)
  for (const [name, value] of changes) {
    if (name === 'alpha') alpha = share(value)
    else if (name === 'alphaMod') alpha *= share(value)
    else if (name === 'alphaOff') alpha += share(value)
    else if (Object.hasOwn(CHANGES, name)) {
      ;[red, green, blue] = CHANGES[name]!([red, green, blue], value)
    }
  }
  return `#${toHex(alpha < 1 ? [red, green, blue, alpha] : [red, green, blue])}`
}

/** Reads a percentage. Strict files write "60%", others write 60000. */
const share = (value = '') => numberIn(value) / (value.endsWith('%') ? 100 : 100_000)
const angle = (value = '') => numberIn(value) / FULL_CIRCLE
const numberIn = (value: string) => parseFloat(value.slice(0, MAX_NUMBER_LENGTH)) || 0
const clamp = (value: number) => Math.min(Math.max(value, 0), 1)

function toHex(channels: number[]): string {
  const bytes = channels.map(value => Math.round(clamp(value) * 255))
  return bytes.map(byte => byte.toString(16).padStart(2, '0').toUpperCase()).join('')
}

function inLinearLight(rgb: Triple, change: (old: number) => number): Triple {
  return rgb.map(value => fromLinear(clamp(change(toLinear(value))))) as Triple
}

const toLinear = (value: number) =>
  value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
const fromLinear = (value: number) =>
  value <= 0.0031308 ? value * 12.92 : 1.055 * value ** (1 / 2.4) - 0.055

function inHsl(rgb: Triple, index: 0 | 1 | 2, change: (old: number) => number): Triple {
  const hsl = toHsl(rgb)
  hsl[index] = change(hsl[index])
  return fromHsl(hsl)
}

function toHsl(rgb: Triple): Triple {
  const [high, low] = [Math.max(...rgb), Math.min(...rgb)]
  const luminance = (high + low) / 2
  const range = high - low
  if (range < 1e-9) return [0, 0, luminance]
  const top = rgb.indexOf(high)
  const sixths = top * 2 + (rgb[(top + 1) % 3]! - rgb[(top + 2) % 3]!) / range
  return [sixths / 6, range / (1 - Math.abs(2 * luminance - 1)), luminance]
}

function fromHsl([hue, saturation, lightness]: Triple): Triple {
  const luminance = clamp(lightness)
  const reach = clamp(saturation) * Math.min(luminance, 1 - luminance)
  return [0, 8, 4].map(offset => {
    const twelfths = (offset + (hue - Math.floor(hue)) * 12) % 12
    return luminance - reach * Math.max(-1, Math.min(twelfths - 3, 9 - twelfths, 1))
  }) as Triple
}
