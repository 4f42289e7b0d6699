/**
 * Every command that may change a workbook; the guard refuses all others. Those with a description are also what the
 * toolbar and agents can run. They act on the selection.
 */
import { Direction, numfmt } from '@univerjs/core'
import type { Fields } from '../../../app/src/lib/values'
import { isSheetName } from '../rules'
import { type Grid, placesIn } from './grid.page'
import { UNIT_ID } from './univer.page'

interface Command {
  /** Set for a command that only workbooks or only csv files have. */
  only?: 'xlsx' | 'csv'
  /** The command changes nothing but the content of cells, which a protected sheet may allow. */
  setsValues?: true
  description?: string
  arguments?: Record<string, Argument>
  /** Univer's parameters, where they aren't the arguments themselves. */
  params?(args: Fields, grid: Grid): object
}

export interface Argument {
  description: string
  accepts(value: unknown, args: Fields, grid: Grid): boolean
}

const oneOf = (description: string, ...values: unknown[]): Argument => ({
  description,
  accepts: value => values.includes(value),
})
const between = (min: number, max: number, unit: string): Argument => ({
  description: `${min} to ${max} ${unit}`,
  accepts: value => typeof value === 'number' && value >= min && value <= max,
})
const matching = (description: string, pattern: RegExp): Argument => ({
  description,
  accepts: value => typeof value === 'string' && pattern.test(value),
})
const optional = ({ description, accepts }: Argument): Argument => ({
  description: `${description}; optional`,
  accepts: (value, ...rest) => value === undefined || value === null || accepts(value, ...rest),
})

const FLAG = oneOf('true or false', true, false)
const COLOR = optional(matching('"#RRGGBB"', /^#[\dA-F]{6}$/i))
const toLine = (value: unknown) => ({ s: Number(value) })
/** Univer drops a null, and the cell would keep the colour of its column. */
const toColor = (value: unknown) => ({ rgb: value ?? '' })
const indexIn = (...names: string[]) => ({
  ...oneOf(names.map(name => `"${name}"`).join(', '), ...names),
  convert: (value: unknown) => names.indexOf(value as string) + 1,
})

/** `key` is Univer's name for it. */
const STYLES: Record<string, Argument & { key: string; convert?(value: unknown): unknown }> = {
  fontFamily: { key: 'ff', ...matching('the name of a font', /^[^\p{Cc}]{1,31}$/u) },
  fontSize: { key: 'fs', ...between(1, 409, 'points') },
  bold: { key: 'bl', ...FLAG, convert: Number },
  italic: { key: 'it', ...FLAG, convert: Number },
  underline: { key: 'ul', ...FLAG, convert: toLine },
  strike: { key: 'st', ...FLAG, convert: toLine },
  color: { key: 'cl', ...COLOR, convert: toColor },
  fill: { key: 'bg', ...COLOR, convert: toColor },
  horizontal: { key: 'ht', ...indexIn('left', 'center', 'right') },
  vertical: { key: 'vt', ...indexIn('top', 'middle', 'bottom') },
  wrap: { key: 'tb', ...FLAG, convert: value => (value ? 3 : 1) },
}
const BORDERS = ['all', 'outside', 'inside', 'top', 'bottom', 'left', 'right', 'none']
const THIN_LINE = 1

const FORMATS: Command = { only: 'xlsx' }
const VALUES: Command = { setsValues: true }

export const COMMANDS: Record<string, Command> = {
  'univer.command.undo': { ...VALUES, description: 'Undoes the last step.' },
  'univer.command.redo': { ...VALUES, description: 'Repeats the step that was undone.' },
  'sheet.command.clear-selection-content': {
    ...VALUES,
    description: 'Clears values and formulas.',
  },
  'sheet.command.set-style': {
    ...FORMATS,
    description: 'Sets one property of the cell format.',
    arguments: {
      property: oneOf(`one of: ${Object.keys(STYLES).join(', ')}`, ...Object.keys(STYLES)),
      value: {
        description: Object.entries(STYLES)
          .map(([name, style]) => `${name}: ${style.description}`)
          .join('. '),
        accepts: (value, args, grid) => STYLES[args.property as string]!.accepts(value, args, grid),
      },
    },
    params({ property, value }) {
      const { key, convert } = STYLES[property as string]!
      return { style: { type: key, value: convert ? convert(value) : value } }
    },
  },
  'sheet.command.numfmt.set.numfmt': {
    ...FORMATS,
    description: 'Sets the number format.',
    arguments: {
      pattern: {
        description:
          'a format code of Excel, such as "#,##0.00", "0%", "yyyy-mm-dd", "@" or "General"',
        accepts: value =>
          typeof value === 'string' && /^.{1,255}$/.test(value) && numfmt.isValidFormat(value),
      },
    },
    params: ({ pattern }, grid) => ({
      values: [...placesIn(grid.selectedRanges())].map(([row, col]) => ({ row, col, pattern })),
    }),
  },
  'sheet.command.set-border-basic': {
    ...FORMATS,
    description: 'Draws thin borders, or removes all.',
    arguments: { type: oneOf(`one of: ${BORDERS.join(', ')}`, ...BORDERS), color: COLOR },
    params: ({ type, color }) => ({ value: { type, color: color ?? '#000000', style: THIN_LINE } }),
  },
  'sheet.command.add-worksheet-merge': {
    ...FORMATS,
    description: 'Merges the cells. Only the first value is kept.',
    params: (_, grid) => ({ selections: grid.selectedRanges(), defaultMerge: true }),
  },
  'sheet.command.remove-worksheet-merge': { ...FORMATS, description: 'Splits merged cells.' },
  'sheet.command.set-worksheet-col-width': {
    description: 'Sets the width of the columns. A csv file does not keep it.',
    arguments: { value: between(1, 1790, 'pixels') },
  },
  'sheet.command.set-row-height': {
    description: 'Sets the height of the rows. A csv file does not keep it.',
    arguments: { value: between(1, 545, 'pixels') },
  },
  'sheet.command.insert-sheet': {
    ...FORMATS,
    description:
      'Adds an empty sheet after the last one, whose sheetId the context then lists. It cannot be renamed afterwards.',
    arguments: {
      name: optional({
        description: 'at most 31 characters, none of \\ / ? * [ ] :',
        accepts: (name, _, { workbook }) =>
          typeof name === 'string' &&
          isSheetName(
            name,
            workbook.getSheets().map(sheet => sheet.getName()),
          ),
      }),
    },
    params: ({ name }) => ({ sheet: { name: name ?? undefined } }),
  },
  'sheet.command.insert-row-by-range': {
    only: 'csv',
    description: 'Inserts as many rows as the range has, above it.',
    params: (_, grid) => ({ range: wholeRows(grid), direction: Direction.UP }),
  },
  'sheet.command.remove-row-by-range': {
    only: 'csv',
    description: 'Deletes the rows.',
    params: (_, grid) => ({ range: wholeRows(grid) }),
  },
  'sheet.command.insert-col-by-range': {
    only: 'csv',
    description: 'Inserts as many columns as the range has, to its left.',
    params: (_, grid) => ({ range: wholeColumns(grid), direction: Direction.LEFT }),
  },
  'sheet.command.remove-col-by-range': {
    only: 'csv',
    description: 'Deletes the columns.',
    params: (_, grid) => ({ range: wholeColumns(grid) }),
  },

  // What Univer runs for keys and gestures, and on the way to the commands above.
  'univer.command.paste': VALUES,
  'univer.command.cut': { only: 'csv' },
  ...family(
    VALUES,
    'set-range-values paste-by-short-key paste-value auto-fill auto-clear-content refill copy-down copy-right',
  ),
  ...family(
    {},
    'delta-column-width delta-row-height set-col-auto-width set-col-is-auto-width set-row-is-auto-height',
  ),
  ...family(
    FORMATS,
    `set-range-bold set-range-italic set-range-underline set-range-stroke set-range-font-increase
    set-range-font-decrease set-range-fontsize set-bold set-italic set-underline set-stroke set-font-size set-border
    add-worksheet-merge-all numfmt.add.decimal.command numfmt.subtract.decimal.command`,
  ),
}

export function commandOf({ file }: Grid, id: string): Command | undefined {
  const command = Object.hasOwn(COMMANDS, id) ? COMMANDS[id] : undefined
  return (command?.only ?? file.format) === file.format ? command : undefined
}

export function runCommand(grid: Grid, id: string, args: Fields = {}): Promise<boolean> {
  const target = { unitId: UNIT_ID, subUnitId: grid.workbook.getActiveSheet().getSheetId() }
  return grid.commands.executeCommand(id, {
    ...(COMMANDS[id]?.params?.(args, grid) ?? args),
    ...target,
  })
}

function family(command: Command, names: string): Record<string, Command> {
  return Object.fromEntries(names.split(/\s+/).map(name => [`sheet.command.${name}`, command]))
}

/** The sheet grows first, so that something is left when all of it is deleted. */
function wholeRows(grid: Grid) {
  const sheet = grid.workbook.getActiveSheet()
  const range = grid.selectedRanges().at(-1)!
  grid.grow(sheet, range.endRow, 0)
  return { ...range, startColumn: 0, endColumn: sheet.getColumnCount() - 1 }
}

function wholeColumns(grid: Grid) {
  const sheet = grid.workbook.getActiveSheet()
  const range = grid.selectedRanges().at(-1)!
  grid.grow(sheet, 0, range.endColumn)
  return { ...range, startRow: 0, endRow: sheet.getRowCount() - 1 }
}
