/**
 * The colours of HDR footage, as many telephones make it, on an ordinary screen: a table for ffmpeg's filter `lut3d`, whose
 * results are those of Chromium on a graphics processor. All light is counted in parts of the white of a page.
 */
type Colour = [red: number, green: number, blue: number]

const WHITE_NITS = 203
/** Chromium's assumption for footage that doesn't tell its own. */
const BRIGHTEST = 1000 / WHITE_NITS
/** Up to a page's white, footage is shown half as bright; the light above it gets the other half. */
const DIMMED = 0.5
/** How far the curve above white goes on in its first direction. */
const STEADINESS = 0.65
/** Steps of each colour in the table; what lies between is interpolated. */
const STEPS = 33

const LIGHT: Record<string, (signal: Colour) => Colour> = {
  'arib-std-b67'(signal) {
    const scene = signal.map(part =>
      part <= 0.5 ? part ** 2 / 3 : (Math.exp((part - 0.55991073) / 0.17883277) + 0.28466892) / 12,
    ) as Colour
    const [red, green, blue] = scene
    const luminance = 0.2627 * red + 0.678 * green + 0.0593 * blue
    return scene.map(part => part * luminance ** 0.2 * BRIGHTEST) as Colour
  },
  smpte2084: signal =>
    signal.map(part => {
      const power = part ** (1 / 78.84375)
      const share = Math.max(0, power - 0.8359375) / (18.8515625 - 18.6875 * power)
      return (share ** (1 / 0.1593017578125) * 10_000) / WHITE_NITS
    }) as Colour,
}

export const isHdr = (transfer = ''): boolean => Object.hasOwn(LIGHT, transfer)

/** The content of a `.cube` file, for colours that are stored with this transfer function. */
export function hdrTable(transfer: string): string {
  const rows = [`LUT_3D_SIZE ${STEPS}`]
  const steps = Array.from({ length: STEPS }, (_, step) => step / (STEPS - 1))
  for (const blue of steps)
    for (const green of steps)
      for (const red of steps) {
        const shown = toScreen(LIGHT[transfer]!([red, green, blue]))
        rows.push(shown.map(part => part.toFixed(5)).join(' '))
      }
  return rows.join('\n')
}

function toScreen(light: Colour): number[] {
  const most = Math.max(...light)
  const scale = most && dim(most) / most
  const [red, green, blue] = light.map(part => part * scale) as Colour
  // From the primary colours of BT.2020 to those of BT.709.
  return [
    1.660491 * red - 0.587641 * green - 0.07285 * blue,
    -0.12455 * red + 1.1329 * green - 0.008349 * blue,
    -0.018151 * red - 0.100579 * green + 1.11873 * blue,
  ].map(part => {
    const light = Math.min(1, Math.max(0, part))
    return light <= 0.0031308 ? 12.92 * light : 1.055 * light ** (1 / 2.4) - 0.055
  })
}

/** A line up to white, then a curve that leads from its direction to the brightest light. */
function dim(light: number): number {
  if (light <= 1) return light * DIMMED
  if (light >= BRIGHTEST) return 1
  const middle = [1 + STEADINESS * (1 / DIMMED - 1), DIMMED + STEADINESS * (1 - DIMMED)] as const
  const [a, b] = [1 - 2 * middle[0] + BRIGHTEST, 2 * (middle[0] - 1)]
  const t = (Math.sqrt(b * b + 4 * a * (light - 1)) - b) / (2 * a)
  return DIMMED * (1 - t) ** 2 + 2 * middle[1] * t * (1 - t) + t * t
}
