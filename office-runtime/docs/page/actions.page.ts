/** What the toolbar can do. Agents run the same actions, and learn their arguments from the definitions. */
import type { ChainedCommands, Editor } from '@tiptap/core'
import type { RibbonAction } from '../../../app/src/editor-service/editor-agents'
import { themeFont } from '../../package/theme'
import { child } from '../../package/xml'
import { selectedParagraphs, selectedRun } from '../edit/formatting'
import { type Formats, RUN } from '../format/properties'
import type { TextLook } from '../look/text'
import type { WordFile } from '../model'

const EAST_ASIAN = /\p{Script=Han}|Sim|Song|Hei|Kai|DengXian|CJK|PingFang/u
const USUAL_SIZE = 10
const TOGGLE = ['optional boolean; without it the format is switched']
const COLOR = ['"#RRGGBB", or null for none']

export type Actions = ReturnType<typeof createActions>

export function createActions(editor: Editor, file: WordFile, look: TextLook) {
  const paragraph = () => selectedParagraphs(editor.state)[0]?.node.attrs
  const paragraphStyles = [...file.styles.all.values()].filter(({ type }) => type === 'paragraph')

  /** The format at the selection, whether the text has it by itself or from a style. */
  function format(): Formats {
    const layers = look.layersOf(paragraph() ?? {}, selectedRun(file, editor.state))
    const set = layers
      .flatMap(layer => Object.entries(RUN.read(layer)))
      .filter(([, value]) => value !== null)
    const { $from } = editor.state.selection
    const name = EAST_ASIAN.test(($from.nodeAfter ?? $from.nodeBefore)?.text?.slice(0, 1) ?? '')
      ? 'w:eastAsia'
      : 'w:ascii'
    const fonts = layers.map(layer => child(layer, 'w:rFonts')?.attributes ?? {})
    const font = fonts
      .map(one => themeFont(file.theme, one[`${name}Theme`]) ?? one[name])
      .findLast(Boolean)
    return { size: USUAL_SIZE, ...Object.fromEntries(set), font }
  }

  function isPictureSelected(): boolean {
    const { $from, to } = editor.state.selection
    const selected = $from.nodeAfter
    if (!selected || $from.pos + selected.nodeSize !== to) return false
    return /:(blip|imagedata)\s/.test(file.body.objects[selected.attrs.id]?.xml ?? '')
  }

  /** The action throws when the editor refuses it. */
  function action<Arguments extends unknown[]>(
    description: string,
    parameters: unknown[],
    add: (chain: ChainedCommands, ...args: Arguments) => ChainedCommands,
  ) {
    return {
      nativeDefinition: () => ({ description, arguments: parameters }),
      nativeExecute(...args: Arguments) {
        const required = parameters.filter(one => !String(one).startsWith('optional'))
        if (args.length < required.length) throw new Error('An argument is missing.')
        if (!add(editor.chain(), ...args).run())
          throw new Error('That is not possible at this selection, or with this value.')
      },
    } satisfies RibbonAction
  }

  const toggle = (name: string) =>
    action(`Makes the selected text ${name}.`, TOGGLE, (chain, isOn: boolean = !format()[name]) =>
      chain.formatText({ [name]: isOn }),
    )
  const script = (name: string) =>
    action(
      `Makes the selected text ${name}.`,
      TOGGLE,
      (chain, isOn: boolean = format().script !== name) =>
        chain.formatText({ script: isOn ? name : 'baseline' }),
    )
  const setter = (name: string, description: string, parameters: string[]) =>
    action(description, parameters, (chain, value: unknown) => chain.formatText({ [name]: value }))

  const all = {
    bold: toggle('bold'),
    italic: toggle('italic'),
    underline: toggle('underline'),
    strike: toggle('strike'),
    superscript: script('superscript'),
    subscript: script('subscript'),
    font: action(
      'Sets the font. One for Chinese text applies to all characters, any other to Latin ones.',
      ['its name'],
      (chain, font: string) =>
        chain.formatText({ font, eastAsianFont: EAST_ASIAN.test(font) ? font : undefined }),
    ),
    fontSize: setter('size', 'Sets the font size.', ['points, in steps of 0.5']),
    color: setter('color', 'Sets the colour of the selected text.', COLOR),
    highlight: setter('highlight', 'Sets the colour behind the selected text.', COLOR),
    clearFormat: action('Leaves the selected text only the format of its paragraph.', [], chain =>
      chain.clearTextFormat(),
    ),
    style: action(
      'Gives the selected paragraphs a style.',
      [{ oneOf: paragraphStyles.map(({ id, name }) => ({ value: id, name })) }],
      (chain, style: string) => chain.formatParagraphs({ style }),
    ),
    align: action(
      'Aligns the selected paragraphs.',
      ['"left", "center", "right" or "justify"'],
      (chain, align: string) => chain.formatParagraphs({ align }),
    ),
    bulletList: action('Switches bullets on or off for the selected paragraphs.', [], chain =>
      chain.toggleParagraphList('bullet'),
    ),
    orderedList: action('Switches numbers on or off for the selected paragraphs.', [], chain =>
      chain.toggleParagraphList('ordered'),
    ),
    indent: action('Moves the selected list items one level in.', [], chain =>
      chain.changeListLevel(1),
    ),
    outdent: action('Moves the selected list items one level out.', [], chain =>
      chain.changeListLevel(-1),
    ),
    addRowAbove: action('Inserts a table row above the selection.', [], chain =>
      chain.addTableRow('above'),
    ),
    addRow: action('Inserts a table row below the selection.', [], chain =>
      chain.addTableRow('below'),
    ),
    deleteRow: action('Deletes the selected table rows.', [], chain => chain.deleteTableRows()),
    deletePicture: action(
      'Deletes the selected picture, such as the one at an anchor of length 1.',
      [],
      chain => (isPictureSelected() ? chain.deleteSelection() : chain.command(() => false)),
    ),
  }
  return { all, format, paragraph, paragraphStyles, isPictureSelected }
}
