/** The styles part, as the grid's styles. */
import { child, type XmlNode } from '../../package/xml'
import type { Style } from '../model'
import type { ColorReader } from './colors'
import { builtInFormat } from './number-formats'
import { isOn, isSet, numberOf } from './values'

/** In these three lists a value's place is its number in the grid. */
export const BORDER_STYLES = [
  'none',
  'thin',
  'hair',
  'dotted',
  'dashed',
  'dashDot',
  'dashDotDot',
  'double',
  'medium',
  'mediumDashed',
  'mediumDashDot',
  'mediumDashDotDot',
  'slantDashDot',
  'thick',
]
export const HORIZONTAL = [null, 'left', 'center', 'right', 'justify', 'justify', 'distributed']
export const VERTICAL = [null, 'top', 'center', 'bottom']

export const SIDES = { l: 'left', r: 'right', t: 'top', b: 'bottom' } as const
export const GRID = { wrap: 3, subscript: 2, superscript: 3, doubleLine: 10 } as const
export const STACKED_TEXT = 255

export type Styles = ReturnType<typeof readStyles>

export function readStyles(root: XmlNode, color: ColorReader) {
  // Some programs wrap an item for an extension of their own. It still has its number.
  const list = (name: string, item: string) =>
    (child(root, name)?.children ?? []).flatMap(one =>
      one.name === item ? one : (child(one, 'mc:Fallback', item) ?? []),
    )
  const lists = {
    fonts: list('fonts', 'font'),
    fills: list('fills', 'fill'),
    borders: list('borders', 'border'),
    cellXfs: list('cellXfs', 'xf'),
  }
  const formats = new Map(
    list('numFmts', 'numFmt').map(({ attributes }) => [
      Number(attributes.numFmtId),
      attributes.formatCode ?? '',
    ]),
  )
  const differences = list('dxfs', 'dxf')
  const { ff = 'Calibri', fs = 11 } = readFont(lists.fonts[idOf(lists.cellXfs[0], 'fontId')])

  return {
    root,
    lists,
    formats,
    color,
    readFont,
    ofCell,

    /** Column widths are counted in digits of the default font. */
    digitWidth: Math.round(Math.max(/[^ -~]|SimSun|DengXian|YaHei/.test(ff!) ? 8 : 7, fs / 1.5)),

    /** What a cell's `s` means; a number that names no style counts as the default. */
    indexOf: (s: string | undefined) => (s && lists.cellXfs[Number(s)] ? Number(s) : 0),

    isUnlocked(xf: XmlNode) {
      const locked = child(xf, 'protection')?.attributes.locked
      return locked !== undefined && !isOn(locked)
    },

    /** What a conditional format lays over a cell. */
    ofDifference(id: string | undefined): Style {
      const dxf = differences[Number(id)]
      const fill = child(dxf, 'fill', 'patternFill')
      // In these styles, unlike a cell's, a solid fill has its colour in the background.
      const rgb = color(child(fill, 'bgColor')) ?? color(child(fill, 'fgColor'))
      const isFilled = rgb && fill?.attributes.patternType !== 'none'
      return { ...readFont(child(dxf, 'font')), ...(isFilled && { bg: { rgb } }) }
    },
  }

  function ofCell(xf: XmlNode | undefined): Style {
    const formatId = idOf(xf, 'numFmtId')
    const pattern = formats.get(formatId) ?? builtInFormat(formatId)
    const rgb = readFill(lists.fills[idOf(xf, 'fillId')])
    const bd = readBorder(lists.borders[idOf(xf, 'borderId')])
    return {
      ff,
      fs,
      ...readFont(lists.fonts[idOf(xf, 'fontId')]),
      ...(rgb && { bg: { rgb } }),
      ...(bd && { bd }),
      ...(pattern && !/^general$/i.test(pattern) && { n: { pattern } }),
      ...readAlignment(child(xf, 'alignment')?.attributes ?? {}),
    }
  }

  function readFont(font: XmlNode | undefined): Style {
    const value = (name: string) => child(font, name)?.attributes.val
    const name = value('name') ?? value('rFont')
    const size = numberOf(value('sz'))
    const rgb = color(child(font, 'color'))
    const underline = child(font, 'u') ? (value('u') ?? 'single') : 'none'
    const offset = value('vertAlign')
    return {
      ...(name && { ff: name }),
      ...(size && { fs: size }),
      ...(isSet(child(font, 'b')) && { bl: 1 }),
      ...(isSet(child(font, 'i')) && { it: 1 }),
      ...(isSet(child(font, 'strike')) && { st: { s: 1 } }),
      ...(underline !== 'none' && {
        ul: underline.startsWith('double') ? { s: 1, t: GRID.doubleLine } : { s: 1 },
      }),
      ...((offset === 'subscript' || offset === 'superscript') && { va: GRID[offset] }),
      ...(rgb && { cl: { rgb } }),
    }
  }

  /** Of a gradient the first colour is shown, of a pattern its background. */
  function readFill(fill: XmlNode | undefined): string | undefined {
    const pattern = child(fill, 'patternFill')
    if (!pattern) return color(child(fill, 'gradientFill', 'stop', 'color'))
    const { patternType = 'none' } = pattern.attributes
    if (patternType === 'none') return undefined
    return color(child(pattern, patternType === 'solid' ? 'fgColor' : 'bgColor'))
  }

  function readBorder(border: XmlNode | undefined): Style['bd'] {
    const sides = {
      l: child(border, 'left') ?? child(border, 'start'),
      r: child(border, 'right') ?? child(border, 'end'),
      t: child(border, 'top'),
      b: child(border, 'bottom'),
      tl_br: isOn(border?.attributes.diagonalDown) ? child(border, 'diagonal') : undefined,
      bl_tr: isOn(border?.attributes.diagonalUp) ? child(border, 'diagonal') : undefined,
    }
    const drawn = Object.entries(sides).flatMap(([key, side]) => {
      const s = BORDER_STYLES.indexOf(side?.attributes.style ?? 'none')
      return s > 0 ? [[key, { s, cl: { rgb: color(child(side, 'color')) ?? '#000000' } }]] : []
    })
    return drawn.length ? Object.fromEntries(drawn) : undefined
  }
}

export const idOf = (xf: XmlNode | undefined, name: string) => numberOf(xf?.attributes[name]) ?? 0

function readAlignment(alignment: XmlNode['attributes']): Style {
  const { horizontal = '', vertical = '', wrapText, shrinkToFit } = alignment
  const ht = HORIZONTAL.indexOf(horizontal === 'centerContinuous' ? 'center' : horizontal)
  const vt = VERTICAL.indexOf(['justify', 'distributed'].includes(vertical) ? 'center' : vertical)
  const rotation = numberOf(alignment.textRotation)
  return {
    ...(ht > 0 && { ht }),
    ...(vt > 0 && { vt }),
    ...(isOn(wrapText) && { tb: GRID.wrap }),
    ...(isOn(shrinkToFit) && { stf: 1 }),
    // The file counts 1 to 90 upwards and 91 to 180 downwards; the grid turns clockwise.
    ...(rotation && {
      tr:
        rotation === STACKED_TEXT
          ? { a: 0, v: 1 }
          : { a: rotation > 90 ? rotation - 90 : -rotation },
    }),
  }
}
