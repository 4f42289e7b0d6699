/** The editor's commands, keys and plug-ins for one file. Agents can run every command, and read its source. */
import { type Command, Extension } from '@tiptap/core'
import { gapCursor } from '@tiptap/pm/gapcursor'
import { history, redo, undo } from '@tiptap/pm/history'
import type { Mark } from '@tiptap/pm/model'
import { Plugin, type Selection, TextSelection } from '@tiptap/pm/state'
import { goToNextCell, isInTable } from '@tiptap/pm/tables'
import type {} from '@tiptap/starter-kit' // declares the commands undo and redo
import { stopAtTable } from '../../page/stop-at-table'
import { tableSelection } from '../../page/table-selection'
import type { Formats } from '../format/properties'
import { type WordFile, wrapperChain } from '../model'
import { isAtTextStart, keepFloating } from './floating'
import {
  alignmentInFile,
  changeListLevel,
  formatParagraphs,
  formatText,
  indentLines,
  leaveList,
  neededFormats,
  toggleList,
} from './formatting'
import { trackMarkers } from './markers'
import { formatNewText } from './new-text'
import { replacePrompts } from './prompts'
import { createRules } from './rules'
import { addRow, deleteRows, splitParagraph } from './structure'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    word: {
      [Name in keyof WordCommands]: (...args: Parameters<WordCommands[Name]>) => ReturnType
    }
  }
}

interface WordCommands {
  formatText(formats: Formats): Command
  clearTextFormat(): Command
  formatParagraphs(formats: Formats): Command
  toggleParagraphList(kind: 'bullet' | 'ordered'): Command
  changeListLevel(step: number): Command
  splitParagraph(): Command
  insertLineBreak(): Command
  addTableRow(side: 'above' | 'below'): Command
  deleteTableRows(): Command
}

export function createEditing(file: WordFile) {
  const markers = trackMarkers(file.body)
  const extension = Extension.create({
    name: 'word',
    // Before Tiptap's own keys.
    priority: 200,
    // An agent's edit must not lose a link by mistake.
    extendMarkSchema: () => ({
      isLink: ({ attrs }: Mark) =>
        wrapperChain(file.body, attrs.id ?? null).some(
          id => file.body.wrappers[id]!.node.name === 'w:hyperlink',
        ),
    }),
    addCommands: () => ({
      ...createCommands(file),
      undo:
        (): Command =>
        ({ state, dispatch }) =>
          undo(state, dispatch),
      redo:
        (): Command =>
        ({ state, dispatch }) =>
          redo(state, dispatch),
    }),
    addProseMirrorPlugins: () => [
      history({ depth: Infinity }),
      markers.plugin,
      formatNewText(file.body),
      keepFloating(file.body, ({ attrs }) => alignmentInFile(file, attrs, 'left') === 'right'),
      replacePrompts(file),
      gapCursor(),
      tableSelection(),
      new Plugin({ props: { handleKeyDown: (view, { key }) => stopAtTable(view, key) } }),
    ],
    addKeyboardShortcuts() {
      const run = (command: Command) => () => this.editor.commands.command(command)
      const always = (command: Command) => run(props => command(props) || true)
      return {
        Enter: always(({ commands }) => commands.splitParagraph()),
        'Shift-Enter': always(({ commands }) => commands.insertLineBreak()),
        Backspace: run(({ tr }) => isAtItemStart(file, tr.selection) && leaveList(file, tr)),
        'Mod-a': run(selectText),
        Tab: always(pressTab(file, 1)),
        'Shift-Tab': always(pressTab(file, -1)),
        'Mod-z': always(({ commands }) => commands.undo()),
        'Shift-Mod-z': always(({ commands }) => commands.redo()),
        'Mod-y': always(({ commands }) => commands.redo()),
      }
    },
  })
  return { extension, markers, canHold: createRules(file, markers) }
}

function createCommands(file: WordFile): WordCommands {
  return {
    formatText:
      ({ bold, italic, underline, strike, script, font, eastAsianFont, size, color, highlight }) =>
      ({ tr }) => {
        const formats = given({
          bold,
          italic,
          underline,
          strike,
          script,
          font,
          eastAsianFont,
          size,
          color,
          highlight,
        })
        return (
          Object.keys(formats).length > 0 &&
          formatText(file, tr, (run, $place) => ({
            ...run,
            ...neededFormats(file, $place, run, formats),
          }))
        )
      },
    clearTextFormat:
      () =>
      ({ tr }) =>
        formatText(file, tr, () => ({})),
    formatParagraphs:
      ({ style, align }) =>
      ({ tr }) =>
        (style !== undefined || align !== undefined) &&
        formatParagraphs(tr, paragraph =>
          given({
            style,
            align: alignmentInFile(file, { ...paragraph, ...given({ style }) }, align),
          }),
        ),
    toggleParagraphList:
      (kind = 'bullet') =>
      ({ tr }) =>
        toggleList(file, tr, kind),
    changeListLevel:
      (step = 1) =>
      ({ tr }) =>
        changeListLevel(file, tr, step),
    splitParagraph:
      () =>
      ({ tr }) =>
        splitParagraph(file, tr.scrollIntoView()),
    insertLineBreak:
      () =>
      ({ tr, state }) =>
        !!tr.replaceSelectionWith(state.schema.node('hardBreak')).scrollIntoView(),
    addTableRow:
      (side = 'below') =>
      ({ state, tr }) =>
        ['above', 'below'].includes(side) && addRow(state, tr, side),
    deleteTableRows:
      () =>
      ({ state }) =>
        deleteRows(state),
  }
}

/** Tab goes to the next cell of a table, changes the level at the start of a list item, and is a tab elsewhere. */
const pressTab =
  (file: WordFile, step: 1 | -1): Command =>
  ({ state, tr }) => {
    if (isInTable(state))
      return goToNextCell(step)(state, () => {}) || (step > 0 && addRow(state, tr, 'below'))
    const { $from, $to } = tr.selection
    const meansLevel = step < 0 || $from.parentOffset === 0 || !$from.sameParent($to)
    return (
      (meansLevel && changeListLevel(file, tr, step)) ||
      (step > 0 && (indentLines(tr) || !!tr.insertText('\t')))
    )
  }

/** Selects all text. What is written over ProseMirror's own selection of the whole document would have no format. */
const selectText: Command = ({ tr }) =>
  tr.doc.firstChild!.isTextblock &&
  !!tr.setSelection(TextSelection.create(tr.doc, 1, tr.doc.content.size - 1))

function isAtItemStart({ body, numbering }: WordFile, { empty, $from }: Selection): boolean {
  return (
    empty &&
    $from.parent.isTextblock &&
    isAtTextStart(body, $from) &&
    !!numbering.itemOf($from.parent.attrs)
  )
}

const given = (formats: Formats) =>
  Object.fromEntries(Object.entries(formats).filter(([, value]) => value !== undefined))
