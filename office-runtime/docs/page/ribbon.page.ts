/** The word processor's toolbar, and the keys that do the same. */
import type { Editor } from '@tiptap/core'
import { keymap } from '@tiptap/pm/keymap'
import { isInTable } from '@tiptap/pm/tables'
import { ICONS } from '../../page/icons.page'
import { commonButton } from '../../page/rich-text.page'
import { button, type Control, colorPicker, select, separator } from '../../page/toolbar.page'
import { isInList } from '../edit/formatting'
import type { Style } from '../format/styles'
import { flag, numberOf, val } from '../format/values'
import type { TextLook } from '../look/text'
import type { WordFile } from '../model'
import type { Actions } from './actions.page'
import { LABELS } from './labels.page'

const FONTS = [
  '宋体',
  '黑体',
  '微软雅黑',
  '等线',
  '楷体',
  '仿宋',
  'Arial',
  'Calibri',
  'Times New Roman',
  'Courier New',
]
const SIZES = [8, 9, 10, 10.5, 11, 12, 14, 15, 16, 18, 20, 22, 24, 26, 28, 36, 48, 72]
const OWN_ICONS = {
  superscript: 'M2 6l6 7.5M8 6l-6 7.5M10.5 3.3c.5-1.3 3-1 3 .4 0 1.1-3 2-3 3.3h3.2',
  subscript: 'M2 2.5l6 7.5M8 2.5L2 10M10.5 10.3c.5-1.3 3-1 3 .4 0 1.1-3 2-3 3.3h3.2',
  clearFormat: 'M3 3h9M7.5 3L5.5 13M10 9.5l3.5 3.5M13.5 9.5L10 13',
  outdent: 'M2.5 3.5h11M8 6.5h5.5M8 9.5h5.5M2.5 12.5h11M5 6L3 8l2 2',
  indent: 'M2.5 3.5h11M8 6.5h5.5M8 9.5h5.5M2.5 12.5h11M3 6l2 2-2 2',
  addRowAbove: 'M2.5 8.5h11v5h-11zM8 8.5v5M8 2v4M6 4h4',
}
const ALIGNMENTS = {
  left: ICONS.alignLeft,
  center: ICONS.alignCenter,
  right: ICONS.alignRight,
  justify: ICONS.justify,
}

export function createRibbon(
  editor: Editor,
  file: WordFile,
  look: TextLook,
  actions: Actions,
): Control[] {
  const { format, paragraph } = actions
  const run =
    (name: keyof Actions['all']) =>
    (...args: unknown[]) => {
      try {
        ;(actions.all[name].nativeExecute as (...args: unknown[]) => void)(...args)
      } catch {} // the editor has told the user of the refusal
      return true
    }
  const shown = () => {
    const formats = paragraph()
    return formats && look.paragraph(formats)
  }
  const own = (
    name: keyof typeof OWN_ICONS,
    state: { isActive?(): boolean; isEnabled?(): boolean } = {},
  ) => button({ label: LABELS[name], icon: OWN_ICONS[name], run: run(name), ...state })
  const inTable = { isEnabled: () => isInTable(editor.state) }
  const inList = { isEnabled: () => !!shown()?.item }
  const press = (name: keyof Actions['all']) => () => run(name)()
  editor.registerPlugin(
    keymap({ 'Mod-b': press('bold'), 'Mod-i': press('italic'), 'Mod-u': press('underline') }),
  )

  return [
    select({
      label: LABELS.style,
      choices: offeredStyles(file, actions.paragraphStyles).map(style => [style.id, nameOf(style)]),
      value: () => shown()?.style?.id ?? '',
      run: run('style'),
    }),
    select({
      label: LABELS.font,
      choices: FONTS.map(font => [font, font]),
      value: () => format().font ?? '',
      run: run('font'),
    }),
    select({
      label: LABELS.size,
      choices: SIZES.map(size => [`${size}`, `${size}`]),
      value: () => String(format().size),
      run: size => run('fontSize')(Number(size)),
    }),
    separator(),
    ...(['bold', 'italic', 'underline', 'strike'] as const).map(name =>
      commonButton(name, { run: run(name), isActive: () => !!format()[name] }),
    ),
    ...(['superscript', 'subscript'] as const).map(name =>
      own(name, { isActive: () => format().script === name }),
    ),
    colorPicker({
      label: LABELS.color,
      icon: ICONS.textColor,
      value: () => format().color,
      run: run('color'),
    }),
    colorPicker({
      label: LABELS.highlight,
      icon: ICONS.fill,
      value: () => format().highlight,
      run: run('highlight'),
    }),
    own('clearFormat'),
    separator(),
    ...Object.entries(ALIGNMENTS).map(([name, icon]) =>
      button({
        label: LABELS[name as keyof typeof ALIGNMENTS],
        icon,
        isActive: () => (shown()?.side ?? 'left') === name,
        run: () => run('align')(name),
      }),
    ),
    separator(),
    ...(['bullet', 'ordered'] as const).map(kind =>
      commonButton(`${kind}List`, {
        run: run(`${kind}List`),
        isActive: () => isInList(file, editor.state, kind),
      }),
    ),
    own('outdent', inList),
    own('indent', inList),
    separator(),
    own('addRowAbove', inTable),
    ...(['addRow', 'deleteRow'] as const).map(name =>
      commonButton(name, { run: run(name), ...inTable }),
    ),
    button({
      label: LABELS.deletePicture,
      icon: ICONS.remove,
      isEnabled: actions.isPictureSelected,
      run: run('deletePicture'),
    }),
  ]
}

/** The styles that Word shows in its own gallery, and those that the body uses. */
function offeredStyles({ body, styles }: WordFile, all: Style[]): Style[] {
  const used = new Set(body.paragraphProperties.map(properties => val(properties, 'w:pStyle')))
  const usual = styles.find('paragraph', null)
  const rank = (style: Style) =>
    style === usual ? -1 : (numberOf(val(style.node, 'w:uiPriority')) ?? 99)
  return all
    .filter(style => style === usual || used.has(style.id) || flag(style.node, 'w:qFormat'))
    .sort((one, other) => rank(one) - rank(other) || one.name.localeCompare(other.name))
}

function nameOf({ name }: Style): string {
  const key = name.toLowerCase()
  return Object.hasOwn(LABELS.styleNames, key)
    ? LABELS.styleNames[key]!
    : name.replace(/^heading(?= \d$)/i, LABELS.heading)
}
