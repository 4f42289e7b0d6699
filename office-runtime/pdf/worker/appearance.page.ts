/** Gives an annotation a picture of its text, which every reader shows whatever fonts it has. The text itself stays too. */
import { type Changes, Dict, Name, Stream, StringStream, type Xref } from 'pdf:worker-internals'
import { FONTS, LINE_HEIGHT } from '../lettering.page'

/** 576 dpi. */
const PIXELS_PER_POINT = 8
/**
 * Limits the canvas, which needs four bytes a pixel: 32 MB at most, but for the rounding up of its
 * sides.
 */
const MAX_PIXELS = 8_000_000
const ALIGNMENTS = ['left', 'center', 'right'] as const
/**
 * The first four numbers of a PDF matrix that turns counterclockwise. No shift is needed, as
 * readers move the turned box into the annotation's rectangle.
 */
const TURNS: Record<number, number[]> = {
  90: [0, 1, -1, 0],
  180: [-1, 0, 0, -1],
  270: [0, -1, 1, 0],
}

interface Look {
  /**
   * In points, of the box as the text runs: for a quarter turn the callers have swapped the sides.
   */
  width: number
  height: number
  rotation: number
  lines: string[]
  size: number
  /**
   * Red, green and blue from 0 to 255.
   */
  color: number[]
  /** The margin at both sides, and the one above. */
  x: number
  y: number
  /** 0, 1 and 2 for left, centre and right. */
  alignment: number
  /** Drawing operators. */
  background?: string
}

/**
 * Changes `annotation` in place and adds the two streams to `changes`. That the annotation itself
 * gets saved is up to the caller.
 */
export function setAppearance(annotation: Dict, look: Look, xref: Xref, changes: Changes) {
  const { width, height, rotation, color, background = '' } = look
  if (!(width > 0 && height > 0)) return // a hidden field
  const { bits, ...size } = drawStencil(look)
  const type = (subtype: string) => ({ Type: Name.get('XObject'), Subtype: Name.get(subtype) })
  // A mask has no colours: its clear bits are painted in the current one, which `rg` sets.
  const stencil = dictOf({ ...type('Image'), ...size, ImageMask: true, BitsPerComponent: 1 })
  const form = dictOf({
    ...type('Form'),
    BBox: [0, 0, width, height],
    Matrix: [...(TURNS[rotation] ?? [1, 0, 0, 1]), 0, 0],
    Resources: dictOf({ XObject: dictOf({ Text: append(new Stream(bits, 0, 0, stencil)) }) }),
  })
  // PDF knows no exponents, so 1e-7 must not be written that way.
  const numbers = (values: number[]) => values.map(value => value.toFixed(3)).join(' ')
  const ink = numbers(color.map(channel => channel / 255))
  // An image fills a square of 1 by 1, which `cm` stretches to the box.
  const text = `q ${ink} rg ${numbers([width, 0, 0, height, 0, 0])} cm /Text Do Q`
  const content = `q ${background}Q /Tx BMC ${text} EMC`
  annotation.set('AP', dictOf({ N: append(new StringStream(content, form)) }))

  function dictOf(entries: object): Dict {
    const dict = new Dict(xref)
    for (const [key, value] of Object.entries(entries)) dict.set(key, value)
    return dict
  }

  function append(data: object) {
    const ref = xref.getNewTemporaryRef()
    changes.put(ref, { data })
    return ref
  }
}

/** One bit a pixel, clear where there is ink. */
function drawStencil({ width, height, lines, size, x, y, alignment }: Look) {
  // A field of 200 × 50 points gets the full 8 pixels a point, a box of 595 × 842 only about 4.
  const scale = Math.min(PIXELS_PER_POINT, Math.sqrt(MAX_PIXELS / (width * height)))
  // Each row of the image must begin with a new byte, so the width is a multiple of 8.
  const Width = Math.max(Math.ceil((width * scale) / 8), 1) * 8
  const Height = Math.max(Math.ceil(height * scale), 1)
  const context = new OffscreenCanvas(Width, Height).getContext('2d', { willReadFrequently: true })!
  context.scale(Width / width, Height / height)
  context.font = `${size}px ${FONTS}`
  context.textAlign = ALIGNMENTS[alignment] ?? 'left'
  const anchor = [x, width / 2, width - x][alignment] ?? x
  for (const [index, line] of lines.entries()) {
    // `y` is the top, but text is placed by its baseline, one `size` lower. A line that is too
    // long is squeezed.
    context.fillText(line, anchor, y + size * (1 + index * LINE_HEIGHT), Math.max(width - 2 * x, 1))
  }

  const { data } = context.getImageData(0, 0, Width, Height)
  const bits = new Uint8Array((Width * Height) / 8).fill(0xff)
  for (let pixel = 0; pixel < Width * Height; pixel++) {
    // The bits start set, so the XOR clears. Pixel 10 is 0x20 in byte 1.
    if (data[pixel * 4 + 3]! > 127) bits[pixel >> 3]! ^= 0x80 >> (pixel & 7)
  }
  return { bits, Width, Height }
}
