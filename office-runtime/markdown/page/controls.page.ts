/** The markdown editor's toolbar. */
import type { ChainedCommands, Editor } from '@tiptap/core'
import { Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { cellAround, isInTable } from '@tiptap/pm/tables'
import { html } from '../../page/dom.page'
import { ICONS } from '../../page/icons.page'
import { commonButton } from '../../page/rich-text.page'
import { button, type Control, select, separator } from '../../page/toolbar.page'
import { LABELS } from './labels.page'
import { itemAt } from './lists.page'

const LEVELS = [1, 2, 3, 4, 5, 6] as const
const OWN_ICONS = {
  code: 'M5.5 4.5L2 8l3.5 3.5M10.5 4.5L14 8l-3.5 3.5',
  link: 'M6.7 9.3l2.6-2.6M7.3 4.6l1.2-1.2a2.9 2.9 0 0 1 4.1 4.1l-1.2 1.2M8.7 11.4l-1.2 1.2a2.9 2.9 0 0 1-4.1-4.1l1.2-1.2',
  tasks: 'M2.5 4.5l1.3 1.3L6 3.2M8.5 4.5h5M2.5 9.8h3.2V13H2.5zM8.5 11.5h5',
  quote: 'M3 3v10M6.5 4.5h7M6.5 8h7M6.5 11.5h4.5',
  rule: 'M2 8h12M5 4h6M5 12h6',
  table: 'M2.5 3h11v10h-11zM2.5 6.3h11M2.5 9.7h11M8 3v10',
  addColumn: ICONS.addColumn,
  deleteColumn: ICONS.deleteColumn,
  deleteTable: ICONS.remove,
}

type Command = (chain: ChainedCommands) => ChainedCommands

export function editControls(editor: Editor): Control[] {
  const inTable = () => isInTable(editor.state)
  const outsideTables = () => !inTable()
  const hasMarks = () => !editor.state.selection.$from.parent.type.spec.code
  const isTask = () => typeof itemAt(editor.state.selection.$from)?.attrs.checked === 'boolean'
  const does = (command: Command, isEnabled: () => boolean, active?: string) => ({
    run: () => command(editor.chain()).run(),
    isEnabled,
    isActive: active ? () => editor.isActive(active) : undefined,
  })
  const inserts = (command: Command) => ({
    ...does(command, outsideTables),
    // What was selected may end in a table.
    run: () => goBehind(editor.chain()).run() && outsideTables() && command(editor.chain()).run(),
  })
  const own = (name: keyof typeof OWN_ICONS, behaviour: ReturnType<typeof does>) =>
    button({ label: LABELS[name], icon: OWN_ICONS[name], ...behaviour })
  const mark = (name: string) => does(chain => chain.toggleMark(name), hasMarks, name)
  const lines = (command: Command, active?: string) =>
    does(chain => command(leaveOutNextLine(chain)), outsideTables, active)
  const list = (name: string) => ({
    ...lines(chain =>
      chain.command(
        ({ tr, commands }) => makeItem(tr, name) || commands.toggleList(name, 'listItem'),
      ),
    ),
    isActive: () => editor.isActive(name) && !isFurtherLine(editor.state.selection, name),
  })
  const tasks: Command = chain =>
    chain.command(({ tr, commands }) => makeItem(tr, 'bulletList', false) || commands.toggleTasks())

  // The buttons for blocks and those for tables never work at the same place, so they share the row.
  const forBlocks = [
    commonButton('bulletList', list('bulletList')),
    commonButton('orderedList', list('orderedList')),
    own('tasks', { ...lines(tasks), isActive: isTask }),
    own(
      'quote',
      lines(chain => chain.toggleBlockquote(), 'blockquote'),
    ),
    own(
      'rule',
      inserts(chain => chain.setHorizontalRule()),
    ),
    own(
      'table',
      inserts(chain => chain.insertTable()),
    ),
  ]
  const forTables = [
    commonButton(
      'addRow',
      does(chain => chain.addRowAfter().command(goToNextRow), inTable),
    ),
    commonButton(
      'deleteRow',
      does(chain => chain.deleteRow(), inTable),
    ),
    own(
      'addColumn',
      does(chain => chain.addColumnAfter(), inTable),
    ),
    own(
      'deleteColumn',
      does(chain => chain.deleteColumn(), inTable),
    ),
    own(
      'deleteTable',
      does(chain => chain.deleteTable(), inTable),
    ),
  ]
  return [
    styleChoice(editor, outsideTables),
    separator(),
    ...(['bold', 'italic', 'strike'] as const).map(name => commonButton(name, mark(name))),
    own('code', mark('code')),
    linkControl(editor, hasMarks),
    separator(),
    ...[...forBlocks, ...forTables].map(shownWhileEnabled),
  ]
}

/** Whether this is a line without a sign below an item's first one, as Backspace makes it of an item. */
const isFurtherLine = ({ $from, $to }: Selection, list: string) =>
  $from.sameParent($to) &&
  $from.depth > 2 &&
  $from.node(-2).type.name === list &&
  $from.index(-1) > 0

function makeItem(tr: Transaction, list: string, unticked?: false): boolean {
  if (!isFurtherLine(tr.selection, list)) return false
  const { $from } = tr.selection
  const { type, attrs } = $from.node(-1)
  const checked = unticked ?? (attrs.checked === null ? null : false)
  tr.split($from.before(), 1, [{ type, attrs: { ...attrs, checked } }])
  return true
}

function goToNextRow({ tr }: { tr: Transaction }): boolean {
  const rowEnds = tr.selection.ranges.map(({ $to }) => cellAround($to)!.after())
  tr.setSelection(Selection.near(tr.doc.resolve(Math.max(...rowEnds))))
  return true
}

/** Puts the caret behind what is selected, which the next letter or block would replace. */
const goBehind: Command = chain =>
  chain.command(({ tr }) => {
    const { $to } = tr.selection
    return !!tr.setSelection(Selection.findFrom($to, -1, true) ?? Selection.near($to))
  })

/** Who selects a line with its end, as by Shift+Down, doesn't mean the line in which the selection then ends. */
const leaveOutNextLine: Command = chain =>
  chain.command(({ tr }) => {
    const { selection, doc } = tr
    const { $from, $to, empty } = selection
    if (empty || $to.parentOffset || !(selection instanceof TextSelection)) return true
    const end = Selection.findFrom(doc.resolve($to.before()), -1, true)!
    return !!tr.setSelection(TextSelection.between($from, end.$to))
  })

/** A hidden tool keeps its room, so that the toolbar's height stays. */
function shownWhileEnabled({ element, refresh }: Control): Control {
  return {
    element,
    refresh() {
      refresh?.()
      element.style.visibility = element.matches(':disabled') ? 'hidden' : ''
    },
  }
}

function styleChoice(editor: Editor, isEnabled: () => boolean): Control {
  return select({
    label: LABELS.style,
    choices: [
      ['paragraph', LABELS.paragraph],
      ...LEVELS.map(level => [String(level), `${LABELS.heading} ${level}`] as const),
      ['codeBlock', LABELS.codeBlock],
    ],
    isEnabled,
    value() {
      const { type, attrs } = editor.state.selection.$from.parent
      return String(attrs.level ?? (type.name === 'codeBlock' ? type.name : 'paragraph'))
    },
    run(value) {
      const level = Number(value)
      const chain = leaveOutNextLine(editor.chain())
      return (level ? chain.setNode('heading', { level }) : chain.setNode(value)).run()
    },
  })
}

function linkControl(editor: Editor, isEnabled: () => boolean): Control {
  const address = html('input', {
    className: 'tool',
    placeholder: 'https://',
    ariaLabel: LABELS.address,
    autofocus: true,
  })
  /** Right behind a link, the form is for that one, so that a mistyped address can be corrected at once. */
  const linkBefore = () => {
    const { empty, $from } = editor.state.selection
    const [before, after] = [$from.nodeBefore, $from.nodeAfter].map(node =>
      node?.marks.find(({ type }) => type.name === 'link'),
    )
    return empty && !after ? before : undefined
  }
  const setLink = (href: string) => {
    form.hidePopover()
    const chain = editor.chain()
    const { from: to } = editor.state.selection
    if (linkBefore()) chain.setTextSelection({ from: to - 1, to }).extendMarkRange('link')
    return goBehind(href ? chain.setLinkTarget({ href }) : chain.removeLink()).run()
  }
  const apply = () => setLink(address.value.trim())
  const remove = button({ label: LABELS.removeLink, run: () => setLink('') }).element
  const form = html('div', { className: 'link-form', popover: 'auto' }, address)
  form.append(button({ label: LABELS.apply, run: apply }).element, remove)
  address.onkeydown = event => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    apply()
  }

  const opener = button({
    label: LABELS.link,
    icon: OWN_ICONS.link,
    isEnabled,
    isActive: () => editor.isActive('link'),
    run() {
      address.value = (linkBefore()?.attrs ?? editor.getAttributes('link')).href ?? ''
      remove.hidden = !address.value
    },
  })
  ;(opener.element as HTMLButtonElement).popoverTargetElement = form
  return { ...opener, element: html('span', {}, opener.element, form) }
}
