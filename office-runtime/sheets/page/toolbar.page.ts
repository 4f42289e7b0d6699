/** The toolbar and the menu of the right mouse button: formats for a workbook, rows and columns for a csv file. */
import { IContextMenuService } from '@univerjs/preset-sheets-core'
import type { Fields } from '../../../app/src/lib/values'
import { html } from '../../page/dom.page'
import { ICONS } from '../../page/icons.page'
import { editable, translate } from '../../page/setting.page'
import { button, type Control, colorPicker, select, separator } from '../../page/toolbar.page'
import { overlap } from '../rules'
import { runCommand } from './commands.page'
import type { Grid } from './grid.page'
import { LABELS } from './labels.page'
import { pauseTyping } from './typing.page'

const OWN_ICONS = {
  alignMiddle: 'M2.5 8h11M8 1.5v4M6.3 4L8 5.7 9.7 4M8 14.5v-4M6.3 12L8 10.3 9.7 12',
  wrap: 'M2.5 3.5h11M2.5 7.5h8.8a2.2 2.2 0 0 1 0 4.5H8M9.5 10.5L8 12l1.5 1.5M2.5 12h3',
  merge:
    'M6.5 5V2.5h-4v11h4V11M9.5 5V2.5h4v11h-4V11M2.5 8h4M5.3 6.8L6.5 8 5.3 9.2M13.5 8h-4M10.7 6.8L9.5 8l1.2 1.2',
  borders: 'M2.5 2.5h11v11h-11zM8 2.5v11M2.5 8h11',
}
const FONTS = [
  'Arial',
  'Calibri',
  'Times New Roman',
  'Courier New',
  '宋体',
  '黑体',
  '等线',
  '微软雅黑',
]
const FONT_SIZES = [8, 9, 10, 11, 12, 14, 16, 18, 20, 24, 28, 36, 48]
const NUMBER_FORMATS = {
  General: LABELS.general,
  '#,##0.00': LABELS.number,
  [translate({ en: '"$"#,##0.00', zh: '"¥"#,##0.00' })]: LABELS.currency,
  '0.00%': LABELS.percent,
  'yyyy-mm-dd': LABELS.date,
  'hh:mm:ss': LABELS.time,
  '@': LABELS.text,
}
const LINE_COMMANDS = {
  addRow: 'sheet.command.insert-row-by-range',
  deleteRow: 'sheet.command.remove-row-by-range',
  addColumn: 'sheet.command.insert-col-by-range',
  deleteColumn: 'sheet.command.remove-col-by-range',
}
const CENTERED = 2
const WRAPPED = 3

type Label = keyof typeof LABELS
type MenuEntry = [Label, () => unknown]

export function editControls(grid: Grid): Control[] {
  if (!grid.isCsv) return formatControls(grid)
  return (Object.keys(LINE_COMMANDS) as (keyof typeof LINE_COMMANDS)[]).map(name =>
    button({ label: LABELS[name], icon: ICONS[name], run: () => run(grid, LINE_COMMANDS[name]) }),
  )
}

/** Replaces Univer's own menu, which offers much that the file can't hold. */
export function offerContextMenu(grid: Grid) {
  const edits = {
    paste: 'univer.command.paste',
    pasteValues: 'sheet.command.paste-value',
    clear: 'sheet.command.clear-selection-content',
    ...(grid.isCsv ? LINE_COMMANDS : {}),
  }
  const cut: MenuEntry[] = editable && grid.isCsv ? [['cut', () => raise(grid, 'cut')]] : []
  const commands = Object.entries(editable ? edits : {})
  const menu = createMenu([
    ['copy', () => raise(grid, 'copy')],
    ...cut,
    ...commands.map(([name, id]): MenuEntry => [name as Label, () => run(grid, id)]),
  ])
  document.body.append(menu)
  grid.injector.get(IContextMenuService).triggerContextMenu = ({ clientX, clientY }) => {
    if (grid.isEditing()) return // the click has chosen a formula's reference
    menu.showPopover()
    const left = Math.min(clientX, innerWidth - menu.offsetWidth)
    const top = Math.min(clientY, innerHeight - menu.offsetHeight)
    menu.style.inset = `${top}px auto auto ${left}px`
  }
  // The button that has opened an automatic popover would close it with its release.
  menu.popover = 'manual'
  for (const type of ['pointerdown', 'keydown', 'wheel', 'blur'])
    addEventListener(
      type,
      event => event.composedPath().includes(menu) || menu.hidePopover(),
      type !== 'blur',
    )
}

function formatControls(grid: Grid): Control[] {
  const style = () => {
    const { sheet, row, column } = grid.activeCell()
    return grid.styleAt(sheet, row, column)
  }
  const isEnabled = () => !grid.openedSheet(grid.workbook.getActiveSheet().getSheetId())?.protection
  const setStyle = (property: string, value: unknown) =>
    run(grid, 'sheet.command.set-style', { property, value })
  const tool = (name: Label, act: () => unknown, isActive?: () => boolean) => {
    const icon = ({ ...ICONS, ...OWN_ICONS } as Record<string, string>)[name]
    return button({ label: LABELS[name], icon, isEnabled, isActive, run: act })
  }
  // These also format the selected part of a text that is being typed.
  const fontTool = (name: Label, command: string, isActive: () => unknown) =>
    tool(
      name,
      () => runCommand(grid, `sheet.command.set-range-${command}`),
      () => !!isActive(),
    )
  const alignTool = (name: Label, value: string, index: number) =>
    tool(
      name,
      () => setStyle('horizontal', value),
      () => style().ht === index,
    )
  const colorTool = (name: 'textColor' | 'fill', property: string, key: 'cl' | 'bg') =>
    colorPicker({
      label: LABELS[name],
      icon: ICONS[name],
      isEnabled,
      value: () => style()[key]?.rgb || null,
      run: color => setStyle(property, color),
    })
  const list = (
    name: Label,
    choices: [string, string][],
    value: () => string,
    act: (value: string) => unknown,
  ) => select({ label: LABELS[name], choices, isEnabled, value, run: act })
  const decimalTool = (name: Label, verb: string, text: string) => {
    const control = tool(name, () => run(grid, `sheet.command.numfmt.${verb}.decimal.command`))
    control.element.textContent = text
    return control
  }
  const isMerged = () => {
    const merges = grid.workbook.getActiveSheet().getMergeData()
    return grid.selectedRanges().some(range => merges.some(merge => overlap(merge, range)))
  }
  const toggleMerge = () =>
    run(grid, `sheet.command.${isMerged() ? 'remove-worksheet-merge' : 'add-worksheet-merge-all'}`)
  const isMiddle = () => style().vt === CENTERED
  const isWrapped = () => style().tb === WRAPPED
  const numberFormat = () => {
    const pattern = style().n?.pattern || 'General'
    return Object.hasOwn(NUMBER_FORMATS, pattern) ? pattern : LABELS.custom
  }

  return [
    list(
      'font',
      FONTS.map(font => [font, font]),
      () => style().ff ?? '',
      font => setStyle('fontFamily', font),
    ),
    list(
      'fontSize',
      FONT_SIZES.map(size => [`${size}`, `${size}`]),
      () => `${style().fs ?? ''}`,
      size => setStyle('fontSize', Number(size)),
    ),
    fontTool('bold', 'bold', () => style().bl),
    fontTool('italic', 'italic', () => style().it),
    fontTool('underline', 'underline', () => style().ul?.s),
    fontTool('strike', 'stroke', () => style().st?.s),
    colorTool('textColor', 'color', 'cl'),
    colorTool('fill', 'fill', 'bg'),
    borderTool(
      grid,
      tool('borders', () => {}),
    ),
    separator(),
    alignTool('alignLeft', 'left', 1),
    alignTool('alignCenter', 'center', 2),
    alignTool('alignRight', 'right', 3),
    tool('alignMiddle', () => setStyle('vertical', isMiddle() ? 'bottom' : 'middle'), isMiddle),
    tool('wrap', () => setStyle('wrap', !isWrapped()), isWrapped),
    tool('merge', toggleMerge, isMerged),
    separator(),
    list('numberFormat', Object.entries(NUMBER_FORMATS), numberFormat, pattern =>
      run(grid, 'sheet.command.numfmt.set.numfmt', { pattern }),
    ),
    decimalTool('removeDecimal', 'subtract', '.0'),
    decimalTool('addDecimal', 'add', '.00'),
  ]
}

function borderTool(grid: Grid, opener: Control): Control {
  const draw = (type: string) => () => run(grid, 'sheet.command.set-border-basic', { type })
  const menu = createMenu([
    ['allBorders', draw('all')],
    ['outerBorders', draw('outside')],
    ['noBorders', draw('none')],
  ])
  menu.classList.add('dropdown')
  Object.assign(opener.element, { popoverTargetElement: menu })
  return { ...opener, element: html('span', {}, opener.element, menu) }
}

function createMenu(entries: MenuEntry[]): HTMLElement {
  const items = entries.map(([name, run]) => button({ label: LABELS[name], run }).element)
  const menu = html('div', { className: 'cell-menu', popover: 'auto' }, ...items)
  menu.onclick = () => menu.hidePopover()
  return menu
}

/** As the key and the system's menu do. */
async function raise(grid: Grid, event: 'copy' | 'cut') {
  await grid.finishTyping()
  grid.focus()
  document.execCommand(event)
}

/** Runs a command of the toolbar, and gives the keyboard back to the grid, also from a list. */
async function run(grid: Grid, id: string, args?: Fields) {
  const resumeTyping = await pauseTyping(grid)
  grid.focus()
  await runCommand(grid, id, args)
  // In a csv file another cell may be in its place now.
  if (!grid.isCsv) resumeTyping()
}
