/** Edits a Word file with the editor's own commands and rules, writes it, and reads it again. */
import { Editor, Extension } from '@tiptap/core'
import { closeHistory, undoDepth } from '@tiptap/pm/history'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { Plugin, TextSelection, type Transaction } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { expect, test } from 'vitest'
import { writeRichText } from '../../app/src/editor-service/page/rich-text-write.page'
import { changedParts, partsOf, zipOf } from '../package/archives.fixture'
import { outerXml } from '../package/xml'
import type { Bytes } from '../package/zip'
import { textByPosition } from '../page/inline-content'
import { createEditing } from './edit/editing'
import { withoutFloating } from './edit/floating'
import { PARAGRAPH, RUN } from './format/properties'
import { createAdorner } from './look/adornments'
import { createTextLook } from './look/text'
import { wrapperChain } from './model'
import type { Source } from './paste/fitting'
import { type ForeignParagraph, fromForeign } from './paste/foreign-content'
import { drop, paste } from './paste/pasting'
import { readWordFile } from './read/document'
import {
  BINDING,
  control,
  fieldMark,
  fieldStart,
  heading,
  item,
  paragraph,
  REPORT,
  row,
  run,
  table,
  withSettings,
  wordFile,
} from './report.fixture'
import { MARKS, NODES, runOf, wrapperOf } from './schema'
import { writeWordFile } from './write/document'

const SEEDS = 60
const report = await wordFile(REPORT)
/** Floats beside the line that it begins. */
const LOGO = /<w:r><w:drawing>.*?<\/w:drawing><\/w:r>/
  .exec(REPORT)![0]
  .replaceAll('wp:inline', 'wp:anchor')

async function open(bytes: Bytes) {
  const file = await readWordFile(bytes)
  const { extension, markers, canHold } = createEditing(file)
  const guard = Extension.create({
    name: 'guard',
    addProseMirrorPlugins: () => [
      new Plugin({ filterTransaction: tr => !tr.docChanged || canHold(tr) }),
    ],
  })
  const editor = new Editor({
    element: null,
    enableContentCheck: true,
    enableCoreExtensions: { delete: false, textDirection: false },
    extensions: [...NODES, ...MARKS, extension, guard],
    content: { type: 'doc', content: file.body.content },
  })
  // Tiptap adds the plug-ins only together with a view.
  editor.view.updateState(editor.state.reconfigure({ plugins: editor.extensionManager.plugins }))
  const original = editor.state.doc
  const save = ({ doc } = editor.state) =>
    writeWordFile(file, { original, doc, positions: markers.positionsIn(doc) })

  /** Where these words are, within one paragraph. */
  function find(words: string) {
    let from = -1
    editor.state.doc.descendants((node, position) => {
      const index = node.isTextblock ? textByPosition(node, '*').indexOf(words) : -1
      if (index >= 0) from = position + 1 + index
    })
    return { from, to: from + words.length }
  }

  return {
    file,
    markers,
    editor,
    original,
    save,
    find,
    at: (words: string, offset = 0) => editor.chain().setTextSelection(find(words).from + offset),
    over: (words: string) => editor.chain().setTextSelection(find(words)),
    type: (text: string) => editor.view.dispatch(editor.state.tr.insertText(text)),
    xml: async () => String((await partsOf(await save()))['word/document.xml']),
  }
}

const press = ({ state, view }: Editor, key: string) =>
  state.plugins.some(plugin =>
    plugin.props.handleKeyDown?.call(plugin, view, { key } as KeyboardEvent),
  )

type Opened = Awaited<ReturnType<typeof open>>

/** Pastes a piece of the file at a place, or drops it there once `tr` has taken it out. */
const put = (
  { file, editor }: Pick<Opened, 'file' | 'editor'>,
  slice: Slice,
  at: number,
  tr = editor.state.tr,
) => drop(file, editor.state, at, withoutFloating(file.body, slice), 'copy', tr)

/** From elsewhere. */
const line = (text: string, formats = {}): ForeignParagraph => ({
  formats,
  runs: [{ text, formats: {} }],
})

/** All that the document says, free of indexes and of the numbers that a save hands out. */
function meaning({ file: { body, numbering }, editor }: Opened) {
  const plain = (xml = '') =>
    xml.replace(/ (w:)?id="\d+"/g, '').replace(/<w:[pr]Pr\/>|<w:pPrChange.*Change>/g, '')
  const describe = (node: Node): string => {
    const { attrs } = node
    const wrappers = wrapperChain(body, wrapperOf(node)).map(id => body.wrappers[id]!.node.name)
    const formats = runOf(node)?.attrs
    const look = `${wrappers}${plain(formats && RUN.write(body.runProperties[formats.properties], formats))}`
    if (node.isText) return [...node.text!].map(character => `${character}${look}`).join('\n')
    const properties = node.isTextblock && [
      plain(
        PARAGRAPH.write(body.paragraphProperties[attrs.properties], { ...attrs, list: null }),
      ).replace('<w:pPr></w:pPr>', ''),
      numbering.itemOf(attrs)?.kind,
    ]
    const own = [
      node.type.name,
      look,
      properties,
      attrs.colspan,
      attrs.rowspan,
      plain(body.objects[attrs.id]?.xml),
    ]
    return [own.join(' '), ...node.children.map(describe), 'end'].join('\n')
  }
  return describe(editor.state.doc)
}

/** As they stand now. Section breaks apart: each is read as the last marker of its paragraph. */
const markersOf = ({ file, markers, editor }: Opened) => {
  const positions = markers.positionsIn(editor.state.doc)
  const placed = file.body.markers
    .map((marker, index) => ({ marker, position: positions[index] ?? -1 }))
    .filter(({ position }) => position >= 0) // the others went with a deleted line
    .sort((one, other) => one.position - other.position)
  return [true, false].map(isBreak =>
    placed
      .filter(({ marker }) => (marker.place === 'section') === isBreak)
      .map(({ marker }) => outerXml(marker.node)),
  )
}

/** An edit of each kind that a key, the toolbar, the clipboard or an agent can make. */
function randomEdits(opened: Opened, random: (below: number) => number) {
  const { editor } = opened
  const pick = <T>(...all: T[]) => all[random(all.length)]!
  const somewhere = () => random(editor.state.doc.content.size + 1)
  const dispatch = editor.view.dispatch
  const copyOrMove = (isMove: boolean) => {
    const { tr, selection } = editor.state
    if (isMove) tr.deleteSelection()
    put(opened, selection.content(), random(tr.doc.content.size + 1), tr)
    dispatch(tr.setMeta('uiEvent', isMove ? 'drop' : 'paste'))
  }
  const edits: ((commands: Editor['commands']) => unknown)[] = [
    () => dispatch(editor.state.tr.insertText(pick('x', '新的 <词> & ', '\t', ' '))),
    commands => commands.splitParagraph(),
    commands => commands.splitBlock(),
    commands => commands.insertLineBreak(),
    commands => commands.deleteSelection(),
    () => editor.chain().selectTextblockStart().joinTextblockBackward().run(),
    commands =>
      commands.formatText(
        pick<object>(
          { bold: true },
          { italic: false },
          { size: 10.5 },
          { color: '#00B0F0' },
          { font: 'Arial' },
          { highlight: pick('#FFFF00', '#FFCCC7') },
        ),
      ),
    commands => commands.clearTextFormat(),
    commands =>
      commands.formatParagraphs(
        pick<object>({ align: 'justify' }, { style: pick('1', 'Heading2', 'Missing') }),
      ),
    commands => commands.toggleParagraphList(pick('bullet', 'ordered')),
    commands => commands.changeListLevel(pick(1, -1)),
    commands => commands.addTableRow(pick('above', 'below')),
    commands => commands.deleteTableRows(),
    () => copyOrMove(false),
    () => copyOrMove(true),
    commands =>
      commands.insertContent(
        editor.state.doc.nodeAt(somewhere())?.toJSON() ?? { type: 'paragraph' },
      ),
    commands =>
      commands.updateAttributes(pick('paragraph', 'tableRow', 'tableCell', 'object', 'run'), {
        [pick('properties', 'source', 'wrapper', 'id', 'rowspan')]: random(6),
      }),
    commands => commands.setMark(pick('wrapper', 'control'), { id: random(9) }),
    commands =>
      pick(
        commands.unsetAllMarks,
        commands.clearNodes,
        commands.liftEmptyBlock,
        commands.deleteCurrentNode,
      )(),
    commands => pick(commands.undo, commands.redo)(),
  ]
  return () => {
    const { doc, tr } = editor.state
    const from = somewhere()
    const to = Math.min(from + pick(0, 0, 2, 12, 60), doc.content.size)
    dispatch(
      closeHistory(tr.setSelection(TextSelection.between(doc.resolve(from), doc.resolve(to)))),
    )
    pick(...edits)(editor.commands)
  }
}

test('after any edits the file reads back as the editor showed it, and undoing them all gives the original', async () => {
  const originalXml = String((await partsOf(report))['word/document.xml'])
  for (let seed = 1; seed <= SEEDS; seed++) {
    let state = seed * 7919
    const random = (below: number) => {
      state = (state * 48_271) % 2_147_483_647
      return state % below
    }
    const opened = await open(report)
    const edit = randomEdits(opened, random)
    for (let count = 0; count < 30; count++) edit()

    const again = await open(await opened.save())
    const xml = await opened.xml()
    expect(meaning(again), `seed ${seed}`).toBe(meaning(opened))
    // A table of contents whose lines are all deleted goes with its codes.
    const remains = (marker: string) => xml.includes(' TOC ') || !/fldChar|instrText/.test(marker)
    expect(markersOf(again), `seed ${seed}`).toEqual(
      markersOf(opened).map(all => all.filter(remains)),
    )
    for (const ids of [
      /<w:(?:ins|del|\w+Change) w:id="(\d+)/g,
      /<w:id w:val="(\d+)/g,
      /<wp:docPr id="(\d+)/g,
    ]) {
      const all = Array.from(xml.matchAll(ids), ([, id]) => id)
      expect(all, `seed ${seed}`).toEqual([...new Set(all)])
    }

    while (undoDepth(opened.editor.state)) opened.editor.commands.undo()
    expect(await opened.xml(), `seed ${seed}`).toBe(originalXml)
  }
})

test.each<[string, (opened: Opened) => unknown]>([
  [
    'joining the paragraph after a section break',
    ({ at }) => at('经营概况').joinTextblockBackward().run(),
  ],
  ['typing in a locked control', ({ at, type }) => at('年度', 1).run() && type('x')],
  [
    'writing over the whole of such a control',
    ({ over, type }) => over('年度经营报告').run() && type('新标题'),
  ],
  [
    'deleting a formula that holds one end of a bookmark',
    ({ over }) => over('公式 *').deleteSelection().run(),
  ],
  ['typing into the gap beside a short row', ({ at, type }) => at('合计', -4).run() && type('x')],
  ['merging cells', ({ at }) => at('收入').updateAttributes('tableCell', { colspan: 2 }).run()],
  ['XML in a format', ({ over }) => over('The end').setMark('run', { color: '"/><w:x/>' }).run()],
  [
    'XML as properties',
    ({ at }) => at('The end').updateAttributes('paragraph', { properties: '<w:pPr/>' }).run(),
  ],
  [
    'an unknown list',
    ({ at }) => at('The end').updateAttributes('paragraph', { list: '99' }).run(),
  ],
])('%s is refused', async (_, edit) => {
  const opened = await open(report)
  edit(opened)
  expect(opened.editor.state.doc).toBe(opened.original)
})

test.each<[string, (opened: Opened) => unknown, RegExp]>([
  [
    'typing at the end of a bookmark stays outside it',
    ({ at, type }) => at('稳步增长').run() && type('也'),
    /营业收入<\/w:t><\/w:r><w:bookmarkEnd w:id="2"\/><w:r><w:rPr><w:b\/>.*?>也</,
  ],
  [
    "words written over a link's text are still the link",
    ({ over, type }) => over('our web site').run() && type('官网'),
    /<w:hyperlink r:id="site"><w:r><w:rPr><w:rStyle w:val="Link"\/><\/w:rPr><w:t[^>]*>官网</,
  ],
  [
    'what is typed behind a link does not look like one',
    ({ at, type }) => at('our web site', 12).run() && type('X'),
    /<\/w:hyperlink><w:r><w:t[^>]*>X。/,
  ],
  [
    'a control that is filled in, beginning with an accent, no longer shows its prompt',
    ({ at, editor, type }) => {
      at('请填写姓名', 1).run()
      press(editor, 'Dead')
      return ['王', '芳'].map(type)
    },
    /<w:id w:val="13"\/><w:text\/><\/w:sdtPr><w:sdtContent><w:r><w:t[^>]*>王芳</,
  ],
  [
    'text in an empty paragraph gets the format of its mark',
    ({ at, type }) => at('1,500', 10).run() && type('大\u0001'),
    /<w:r><w:rPr><w:sz w:val="28"\/><\/w:rPr><w:t[^>]*>大</,
  ],
  [
    'cells that are typed over together stay as they were aligned, also the emptied ones',
    ({ editor, find, type }) => {
      const cell = (words: string) => editor.state.doc.resolve(find(words).from).before(-1)
      const { doc, tr } = editor.state
      editor.view.dispatch(tr.setSelection(CellSelection.create(doc, cell('1,200'), cell('收入'))))
      editor.commands.formatParagraphs({ align: 'right' })
      type('销售')
    },
    /<w:jc w:val="right"\/><\/w:pPr><w:r><w:t[^>]*>销售<((?!<w:p[ >]).)*<w:p( [^>]*)?><w:pPr><w:jc w:val="right"\/><\/w:pPr><\/w:p>/,
  ],
  [
    'a section break goes to the later half of its paragraph',
    ({ at, type }) => at('经营概况', -2).run() && [type('ab'), at('ab', 1).splitParagraph().run()],
    />a<\/w:t><\/w:r><\/w:p><w:p><w:pPr><w:sectPr>.*?<\/w:sectPr><\/w:pPr><w:r><w:t[^>]*>b</,
  ],
  [
    "Enter after a heading begins the style's successor",
    ({ at, type }) => at('数据', 2).splitParagraph().run() && type('正文'),
    /<w:bookmarkEnd w:id="4"\/><\/w:p><w:p><w:r><w:t[^>]*>正文</,
  ],
  [
    "a new format takes its place in the schema's order",
    ({ over }) => over('营业收入').formatText({ underline: true, size: 12, font: 'Arial' }).run(),
    /<w:rFonts w:ascii="Arial" w:hAnsi="Arial"\/><w:b\/><w:color [^>]*><w:sz w:val="24"\/><w:szCs [^>]*><w:u [^>]*><w:lang /,
  ],
  [
    'a word that is typed bold leaves no format behind it, also on the next line',
    ({ at, editor, type }) => {
      at('The end.', 8).formatText({ bold: true }).run()
      type('A')
      editor.commands.formatText({ bold: false })
      type('b')
      editor.commands.splitParagraph()
      type('c')
    },
    /<w:b\/><w:bCs\/><\/w:rPr><w:t[^>]*>A<\/w:t><\/w:r><w:r><w:t[^>]*>b<\/w:t><\/w:r><\/w:p><w:p><w:r><w:t[^>]*>c</,
  ],
])('%s', async (_, edit, expected) => {
  const opened = await open(report)
  edit(opened)
  expect(await opened.xml()).toMatch(expected)
})

test.each([
  ['in a heading that is bold by its style is marked as off', '数据', { bold: false }, false],
  ["in a table's bold head is, too", '指标', { bold: false }, false],
  ['in an underlined link is, too', 'our web site', { underline: false }, false],
  ['in a sentence has no mark', 'The end', { bold: false }, null],
])('what is switched off %s', async (_, words, formats, mark) => {
  const { editor, over, find } = await open(report)
  over(words).formatText(formats).run()
  const { attrs } = runOf(editor.state.doc.nodeAt(find(words).from)!)!
  expect(attrs[Object.keys(formats)[0]!]).toBe(mark)
})

test.each([
  ['Backspace', 'after', -2],
  ['Delete', 'before', 8],
])(
  '%s beside a table, when held down, removes an empty line and no text',
  async (key, words, offset) => {
    const [line, cells] = [paragraph(''), table(row('a', 'b', 'c'))]
    const body = paragraph(run('before')) + line + cells + line + paragraph(run('after'))
    const { editor, original, at } = await open(await wordFile(body, false))
    at(words, offset).run()
    for (let presses = 0; presses < 3; presses++) press(editor, key)
    const removed = original.child(key === 'Delete' ? 1 : 3)
    expect(editor.state.doc.children).toEqual(original.children.filter(block => block !== removed))
  },
)

test('Tab moves whole selected lines in, again too, and replaces only words within a line', async () => {
  const body = paragraph(run('one')) + paragraph('') + paragraph(run('two three'))
  const { editor, find } = await open(await wordFile(body, false))
  const tabOver = (from: number, to: number) => {
    editor.commands.setTextSelection({ from, to })
    for (let presses = 0; presses < 2; presses++) press(editor, 'Tab')
    return editor.getText({ blockSeparator: '|' })
  }
  expect(tabOver(find('one').from, find('two').to)).toBe('\t\tone||\t\ttwo three')
  expect(tabOver(1, find('one').to)).toBe('\t\t\t\tone||\t\ttwo three')
  expect(tabOver(find('three').from, find('three').to)).toBe('\t\t\t\tone||\t\ttwo \t\t')
})

/** Each line with its list's sign, its style or side, and what its words look like. */
function shown({ file, editor }: Opened): string[] {
  const count = file.numbering.count()
  const lines: string[] = []
  editor.state.doc.descendants(node => {
    if (!node.isTextblock) return
    const { attrs } = node
    const item = file.numbering.itemOf(attrs)
    const words = node.children.map(one => {
      const { bold, size, color } = runOf(one)?.attrs ?? {}
      const look = [bold && 'b', size, color].filter(Boolean).join()
      return (look && `{${look}}`) + (one.text ?? '*')
    })
    const kind = [attrs.style, attrs.align].filter(Boolean).join()
    lines.push([kind && `<${kind}>`, item && count(item).label, ...words].filter(Boolean).join(''))
  })
  return lines
}

const TITLE = paragraph(run('Offer', '<w:b/><w:sz w:val="32"/>'), '<w:jc w:val="center"/>')
const TEXT = paragraph(run('Dear Ann', '<w:sz w:val="24"/>'), '<w:jc w:val="both"/>')
const LETTER = `${TITLE}${heading(run('Rent'))}${TEXT}${item(run('one'), 1)}${paragraph(run('end'))}`
const steps = (...texts: string[]) => texts.map(text => line(text, { list: 'ordered-1', level: 0 }))
const copied = (signs: string) => [line('a', { list: `${signs}-7`, level: 0 }), line('b')]

test.each<[what: string, place: string, lines: ForeignParagraph[], source: Source, shown: string]>([
  ['words look like their line', 'Off', [line('a')], 'foreign', '<center>{b,16}Offaer'],
  [
    'lines below a title look like text',
    'Offer¶',
    [line('a'), line('b')],
    'foreign',
    '<justify>{12}a|<justify>{12}b',
  ],
  ['lines look like the one above', 'Ann¶', [line('a'), line('b')], 'file', '{12}a|{12}b'],
  ['steps go on with a list', 'one¶', steps('a', 'b'), 'foreign', '<a3>2.a|<a3>3.b'],
  ['text between steps is none', 'one¶', [line('a'), ...steps('b')], 'foreign', '<a3>a|<a3>1.b'],
  [
    'points with the same signs go on',
    'one¶',
    copied('decimal:::tab:420:420:%1.'),
    'file',
    '2.a|b',
  ],
  ['points with other signs keep them', 'one¶', copied('bullet:::tab:420:420:☐'), 'file', '☐a|b'],
])('%s when they are pasted', async (_, place, lines, source, expected) => {
  const opened = await open(await wordFile(LETTER))
  const { file, editor, at } = opened
  const words = place.replace('¶', '')
  at(words, words.length).run()
  if (words !== place) editor.commands.splitParagraph()
  const before = shown(opened)
  const { doc } = editor.state
  const slice = fromForeign(file, editor.state.doc, lines)
  editor.view.dispatch(closeHistory(paste(file, editor.state, slice, source)))
  expect(
    shown(opened)
      .filter(one => !before.includes(one))
      .join('|'),
  ).toBe(expected)
  editor.commands.undo()
  expect(editor.state.doc.eq(doc)).toBe(true)
})

test('lines in place of a text that has just been deleted look like its longest one', async () => {
  const opened = await open(await wordFile(LETTER))
  const { file, editor } = opened
  editor.chain().selectAll().deleteSelection().run()
  const lines = fromForeign(file, editor.state.doc, [line('a'), line('b')])
  editor.view.dispatch(paste(file, editor.state, lines, 'foreign'))
  expect(shown(opened).join('|')).toBe('<justify>{12}a|<justify>{12}b')
})

test('a clause goes in behind the last point of another one', async () => {
  const opened = await open(await wordFile(item(run('Rent'), 1) + item(run('due'), 1, 1)))
  const { file, editor, at } = opened
  at('due', 3).splitParagraph().run()
  const list = `${file.numbering.signsOf('1')}-7`
  const clause = [line('Keys', { list, level: 0 }), line('three', { list, level: 1 })]
  const slice = fromForeign(file, editor.state.doc, clause)
  editor.view.dispatch(paste(file, editor.state, slice, 'file'))
  expect(shown(opened).slice(2).join('|')).toBe('2.Keys|2.a)three')
})

test.each([
  ['go into free cells, and the table grows', 'a|b/|', '', 'a|b/Desk|2/Lamp|3'],
  ['make room before a sum', 'a|b/|/Sum|5', '', 'a|b/Desk|2/Lamp|3/Sum|5'],
  ['go in above a filled row, from any of its cells', 'a|b/c|d', 'd', 'a|b/Desk|2/Lamp|3/c|d'],
  ['are lines in a table with other columns', 'a|b|c', 'a', 'aDesk,2,Lamp,3|b|c'],
])('copied rows %s', async (_, place, at, expected) => {
  const write = (rows: string) =>
    table(
      rows
        .split('/')
        .map(one => row(...one.split('|')))
        .join(''),
    )
  const { editor, file, original } = await open(
    await wordFile(`${write('Desk|2/Lamp|3')}${paragraph('')}${write(place)}${paragraph('')}`),
  )
  const slice = new Slice(Fragment.from(original.firstChild!), 1, 1)
  const start = original.child(0).nodeSize + original.child(1).nodeSize
  let caret = 0
  original.nodesBetween(start, original.content.size, (node, position) => {
    if (node.isTextblock && node.textContent === at) caret ||= position + 1 + at.length
  })
  editor.commands.setTextSelection(caret)
  editor.view.dispatch(paste(file, editor.state, slice, 'copy'))
  const rows = editor.state.doc
    .child(2)
    .children.map(({ children }) =>
      children.map(cell => cell.children.map(one => one.textContent).join()).join('|'),
    )
  expect(rows.join('/')).toBe(expected)
  editor.commands.undo()
  expect(editor.state.doc.eq(original)).toBe(true)
})

test.each([
  ['at the end of a line', 'one', 3, 'one|Desk2||two'],
  ['within a line', 'two', 1, 'one|t|Desk2|wo'],
  ['in place of a line', 'one', 0, 'Desk2||two'],
])(
  'below a table that is pasted %s there is a line to go on in',
  async (_, words, at, expected) => {
    const rows = table(row('Desk', '2'))
    const lines = paragraph(run('one')) + paragraph(run('two'))
    const { editor, file, original, find, type } = await open(await wordFile(rows + lines))
    const from = find(words).from + at
    editor.commands.setTextSelection({ from, to: at ? from : find(words).to })
    const slice = new Slice(Fragment.from(original.firstChild!), 0, 0)
    editor.view.dispatch(paste(file, editor.state, slice, 'copy'))
    const texts = editor.state.doc.children.slice(1).map(node => node.textContent)
    expect(texts.join('|')).toBe(expected)
    type('x')
    expect(editor.state.selection.$from.parent.textContent).toMatch(/^x/)
  },
)

test('what is dropped between two lines becomes one of its own, and looks as it did', async () => {
  const opened = await open(await wordFile(LETTER))
  const { editor, original, over, find } = opened
  over('Rent').run()
  const slice = editor.state.selection.content()
  const below = original.resolve(find('end').from).before()
  editor.view.dispatch(put(opened, slice, below))
  expect(shown(opened).slice(-2).join('|')).toBe('<1>二、Rent|end')
  const { from, to } = editor.state.selection
  expect(editor.state.doc.textBetween(from, to)).toBe('Rent')
})

test.each([
  ['Courier New', '◦'],
  ['Wingdings', '□'],
])('a bullet that is an "o" in %s shows as %s', async (font, sign) => {
  const parts = await partsOf(await wordFile(item(run('own'), 3)))
  const lists = String(parts['word/numbering.xml']).replace(
    /\uf0b7("\/>.*?<\/w:pPr>)/,
    `o$1<w:rPr><w:rFonts w:ascii="${font}"/></w:rPr>`,
  )
  const { file, editor } = await open(await zipOf({ ...parts, 'word/numbering.xml': lists }))
  const point = file.numbering.itemOf(editor.state.doc.firstChild!.attrs)!
  expect(file.numbering.count()(point).label).toBe(sign)
})

test.each([
  ['is whole from its last row on', 'Bob', [3, 3]],
  ['ends where more rows follow', 'yes', [3]],
])('a table copied with its headline %s', async (_, last, expected) => {
  const rows = row('Ann', 'yes', '') + row('Bob', 'no', '')
  const { editor, original } = await open(await wordFile(paragraph(run('List')) + table(rows)))
  let end = 0
  original.descendants((node, position) => {
    if (node.text === last) end = position + node.nodeSize
  })
  editor.view.dispatch(editor.state.tr.setSelection(TextSelection.create(original, 1, end)))
  const { content } = editor.state.selection.content()
  expect(content.lastChild!.children.map(({ childCount }) => childCount)).toEqual(expected)
})

test.each([
  ['a', undefined, ['Before', '', 'End']],
  ['a', 'x', ['Before', 'abcd', 'x', 'End']],
  ['c', undefined, ['Before', 'ab', '', 'End']],
])(
  'from the blank line below a table to its cell %s whole rows are selected, and go unless %s is typed',
  async (cell, letter, lines) => {
    const body = paragraph(run('Before')) + table(row('a', 'b') + row('c', 'd')) + paragraph('')
    const { editor, find } = await open(await wordFile(body + paragraph(run('End'))))
    const [from, to] = [find('End').from - 2, find(cell).from]
    editor.view.dispatch(
      editor.state.tr.setSelection(TextSelection.create(editor.state.doc, from, to)),
    )
    const { tr } = editor.state
    editor.view.dispatch(letter ? tr.insertText(letter) : tr.deleteSelection())
    expect(editor.state.doc.children.map(node => node.textContent)).toEqual(lines)
  },
)

test('rows that are selected with text stay so while something comes in above them', async () => {
  const body = paragraph(run('Before')) + table(row('a', 'b') + row('c', 'd'))
  const { editor, original, find } = await open(await wordFile(body))
  const selected = TextSelection.create(original, find('Before').from, find('a').from)
  editor.view.dispatch(editor.state.tr.setSelection(selected))
  const above = editor.schema.node('paragraph')
  editor.view.dispatch(editor.state.tr.insert(0, above).deleteSelection())
  expect(editor.state.doc.children.map(node => node.textContent)).toEqual(['', '', 'cd', ''])
})

test.each([
  ['new words at its end', [11, 15, 'a', ' ', 'x'], 'Visit <our >a x'],
  ['a letter in place of the whole link', [7, 15, 'a', 'b'], 'Visit ab'],
] as const)("a link's look ends with %s", async (_, [from, to, ...letters], expected) => {
  const white = '<w:color w:val="FFFFFF"/>'
  const link = `<w:hyperlink r:id="site">${run('our site', `${white}<w:u w:val="single"/>`)}</w:hyperlink>`
  const line = paragraph(run('Visit ', white) + link, `<w:rPr>${white}</w:rPr>`)
  const { editor, type } = await open(await wordFile(line))
  editor.commands.setTextSelection({ from, to })
  letters.forEach(type)
  const show = (node: Node) => {
    if (node.marks.some(mark => mark.type.spec.isLink(mark))) return `<${node.text}>`
    return runOf(node)!.attrs.underline ? `_${node.text}_` : node.text
  }
  const texts = editor.state.doc.firstChild!.children
  expect(texts.map(show).join('')).toBe(expected)
  expect(texts.every(text => runOf(text)!.attrs.color === '#FFFFFF')).toBe(true)
})

test.each([
  ['black in a black line', '', null],
  ['blue in a blue line', '<w:color w:val="0563C1"/>', '#0563C1'],
  ['grey in a grey line', '<w:color w:val="595959"/>', '#595959'],
])('behind a blue link without a line under it, text is %s', async (_, look, color) => {
  const blue = run('our site', '<w:color w:val="0563C1"/>')
  const link = `<w:hyperlink r:id="site">${blue}</w:hyperlink>`
  const { editor, type } = await open(await wordFile(paragraph(run('Visit ', look) + link)))
  editor.commands.setTextSelection(15)
  for (const letter of ' or') type(letter)
  expect(runOf(editor.state.doc.firstChild!.lastChild!)!.attrs.color).toBe(color)
})

test('behind a link, text does not take the colour of a single word', async () => {
  const link = `<w:hyperlink r:id="site">${run('our site', '<w:rStyle w:val="Link"/>')}</w:hyperlink>`
  const urgent = run(' today', '<w:color w:val="FF0000"/>')
  const { editor, type, find } = await open(
    await wordFile(paragraph(run('Visit ') + link + urgent)),
  )
  editor.commands.setTextSelection(find('our site').to)
  for (const letter of ' or') type(letter)
  expect(runOf(editor.state.doc.nodeAt(find('or').from)!)!.attrs.color).toBe(null)
})

test.each([
  ['the colour of its line', run('Visit ', '<w:color w:val="FFFFFF"/>'), '#FFFFFF'],
  ['no colour alone in its line', '', null],
])('what replaces a blue link has %s', async (_, before, color) => {
  const blue = run('our site', '<w:color w:val="1155CC"/><w:u w:val="single"/>')
  const link = `<w:hyperlink r:id="site">${blue}</w:hyperlink>`
  const { editor, over, type, find } = await open(await wordFile(paragraph(before + link)))
  over('our site').run()
  for (const letter of 'or') type(letter)
  expect(runOf(editor.state.doc.nodeAt(find('or').from)!)!.attrs.color).toBe(color)
})

test("an item's own indent moves with its level, and back to where it was", async () => {
  const indented = (text: string, indent: string) =>
    item(run(text), 1).replace('</w:pPr>', `<w:ind ${indent}/></w:pPr>`)
  const body =
    indented('one', 'w:left="720" w:hanging="360"') + indented('two', 'w:left="0" w:right="9"')
  const { editor, original, at, xml } = await open(await wordFile(body))
  const indents = async () => (await xml()).match(/(?<=<w:ind )[^/]*/g)
  for (const words of ['one', 'two']) {
    at(words).run()
    press(editor, 'Tab')
  }
  expect(await indents()).toEqual(['w:left="1140" w:hanging="360"', 'w:left="420" w:right="9"'])
  editor.chain().selectAll().changeListLevel(-1).run()
  expect(editor.state.doc.eq(original)).toBe(true)
})

test('Enter in an empty item goes up a level before it leaves the list', async () => {
  const { editor, at } = await open(await wordFile(item(run('one'), 1) + item(run('sub'), 1, 1)))
  at('sub', 3).splitParagraph().run()
  const levels = [0, 1, 2].map(() => {
    const { list, level } = editor.state.selection.$from.parent.attrs
    editor.commands.splitParagraph()
    return [list, level]
  })
  expect(levels).toEqual([
    ['1', 1],
    ['1', 0],
    [null, null],
  ])
})

// biome-ignore format: a case a line
test.each<[string, [old: string, text: string][], string]>([
  ['left-out line feeds', [['增长\n', '增长']], '今年的营业收入稳步增长*，其中海外市场表现突出，详见 <our web site>。统计截至 [2024-12-31]。'],
  ['new words on both sides', [['稳步', '大幅'], ['\n', ''], ['海外', '国外'], ['统计', '数据']], '今年的营业收入大幅增长*，其中国外市场表现突出，详见 <our web site>。数据截至 [2024-12-31]。'],
  ["a link's words", [['our web site', '官网']], '今年的营业收入稳步增长*，其中海外市场表现突出，详见 <官网>。统计截至 [2024-12-31]。'],
  ['a deleted part', [['稳步增长\n，其中', '']], '今年的营业收入海外市场表现突出，详见 <our web site>。统计截至 [2024-12-31]。'],
  ['a new paragraph', [['\n', ''], ['统计', '\n统计']], '今年的营业收入稳步增长*，其中海外市场表现突出，详见 <our web site>。|统计截至 [2024-12-31]。'],
  ['a field that comes later', [['截至 ', '从 2023-12-31 到 ']], '今年的营业收入稳步增长*，其中海外市场表现突出，详见 <our web site>。统计从 2023-12-31 到 [2024-12-31]。'],
  ['a note left out of new words', [['增长\n，其中', '上升；而且']], '新文字里少了“object”'],
  ['another date', [['2024-12-31', '2025-12-31'], ['统计', '数据']], '新文字里少了“2024-12-31”'],
  ['a link left out of new words', [['详见 our web site。统计', '请看网页；数字']], '新文字里少了“our web site”'],
])('an agent rewords a sentence: %s', async (_, changes, expected) => {
  const { editor, original, find } = await open(report)
  const { from } = find('今年的')
  const to = from + editor.state.doc.resolve(from).parent.content.size
  const old = original.textBetween(from, to, '\n', '\n')
  const text = changes.reduce((text, [before, after]) => text.replace(before, after), old)
  const result = writeRichText(editor, [{ index: 0, from, to, expected: old, text }])
  if ('error' in result) {
    expect(result).toMatchObject({ index: 0, detail: expect.stringContaining(expected) })
    return expect(editor.state.doc).toBe(original)
  }
  const show = (node: Node): string => {
    if (node.isTextblock) return node.children.map(show).join('')
    const isLink = node.marks.some(mark => mark.type.spec.isLink(mark))
    return isLink ? `<${node.text}>` : node.isText ? node.text! : node.isLeaf ? '*' : `[${node.textContent}]`
  }
  const end = editor.state.doc.resolve(result[0]!.to).indexAfter(0)
  const blocks = editor.state.doc.children.slice(editor.state.doc.resolve(from).index(0), end)
  expect(blocks.map(show).join('|')).toBe(expected)
})

test('an edit that covers an object alone replaces or deletes it', async () => {
  const { editor, find, original } = await open(report)
  const field = { from: find('统计截至 ').to, expected: '2024-12-31', text: '昨天' }
  const note = { from: find('增长*').to - 1, expected: '\n', text: '' }
  const edits = [note, field].map((edit, index) => {
    return { ...edit, index, to: edit.from + original.nodeAt(edit.from)!.nodeSize }
  })
  expect(writeRichText(editor, edits)).toHaveLength(2)
  expect([find('增长，其中').from, find('截至 昨天。').from]).not.toContain(-1)
})

test.each<[string, (opened: Opened) => unknown, string]>([
  ['typed over', ({ type }) => type('York'), '*York|Dear Ann'],
  [
    'corrected from in front of it',
    ({ at, editor, find }) => {
      at('*Leeds').run()
      press(editor, 'Delete')
      // The browser deletes the letter behind the caret.
      const { from } = editor.state.selection
      expect(from).toBe(find('Leeds').from)
      editor.commands.deleteRange({ from, to: from + 1 })
    },
    '*eeds|Dear Ann',
  ],
  [
    'replaced by lines',
    ({ file, editor }) => {
      const { state, view } = editor
      const lines = fromForeign(file, state.doc, [line('York'), line('June')])
      view.dispatch(paste(file, state, lines, 'foreign'))
    },
    '*York|June|Dear Ann',
  ],
  [
    'dragged away',
    opened => {
      const { editor, find } = opened
      const slice = editor.state.selection.content()
      const { from } = find('Ann')
      const tr = editor.state.tr.deleteSelection()
      editor.view.dispatch(put(opened, slice, tr.mapping.map(from), tr))
    },
    '*|Dear LeedsAnn',
  ],
  [
    'deleted with the next line',
    ({ editor, find }) =>
      editor.commands.deleteRange({ from: find('*Leeds').from, to: find('Dear').from }),
    'Dear Ann',
  ],
  [
    'left, and it is deleted itself',
    ({ over }) => over('*').deleteSelection().run(),
    'Leeds|Dear Ann',
  ],
])('a logo that floats beside a line: its words are %s', async (_, edit, expected) => {
  const opened = await open(
    await wordFile(paragraph(LOGO + run('Leeds')) + paragraph(run('Dear Ann'))),
  )
  const { editor, original, over, xml } = opened
  over('*Leeds').run()
  edit(opened)
  const lines = editor.state.doc.children.map(line => textByPosition(line, '*'))
  expect(lines.join('|')).toBe(expected)
  expect((await xml()).split('<wp:anchor>').length).toBe(expected.split('*').length)
  editor.commands.undo()
  expect(editor.state.doc.eq(original)).toBe(true)
})

test.each([
  ['up to the start of its line', 'Dear', '*', 'Delete', '*Leeds'],
  ['up to there, without a key', 'Dear', '*', '', '*Leeds'],
  ['into its line', 'ar', '*Le', 'Delete', 'De*eds'],
  ['into its line by a cut, whose paste brings the logo', 'ar', '*Le', 'cut', 'Deeds'],
  ['with its whole line', 'Dear', '*Leeds', 'Delete', ''],
])(
  'a logo that floats beside a line, when the line above is deleted %s',
  async (_, first, last, key, expected) => {
    const { editor, find } = await open(
      await wordFile(paragraph(run('Dear')) + paragraph(LOGO + run('Leeds'))),
    )
    editor.commands.setTextSelection({ from: find(first).from, to: find(last).to })
    if (key) press(editor, key)
    editor.chain().setMeta('uiEvent', key).deleteSelection().run()
    expect(editor.state.doc.children.map(line => textByPosition(line, '*'))).toEqual([expected])
  },
)

test.each([
  ['deleted up to the next one', 'Ann', 'Bye', 0, 'Delete', ['*Leeds', 'Dear', 'Bye']],
  [
    'deleted up to the next one below a letterhead',
    'Leeds',
    'Dear',
    0,
    'Delete',
    ['*Dear', '*Ann', 'Bye'],
  ],
  ['deleted to the end of one', 'Leeds', 'Dear', 4, 'Backspace', ['*', '*Ann', 'Bye']],
  ['typed over, and it was selected with them', '*Leeds', 'Dear', 4, 'x', ['*', '*Ann', 'Bye']],
  ['typed over by an accented letter', '*Leeds', 'Dear', 4, 'Dead', ['*', '*Ann', 'Bye']],
])(
  'a logo beside the first of several lines that are %s',
  async (_, first, last, letters, key, expected) => {
    const { editor, find } = await open(
      await wordFile(
        [LOGO + run('Leeds'), run('Dear'), LOGO + run('Ann'), run('Bye')]
          .map(line => paragraph(line))
          .join(''),
      ),
    )
    editor.commands.setTextSelection({ from: find(first).from, to: find(last).from + letters })
    press(editor, key)
    editor.commands.deleteSelection()
    expect(editor.state.doc.children.map(line => textByPosition(line, '*'))).toEqual(expected)
  },
)

test('Backspace takes a group of old drawings that stands in the line, not the letter before it', async () => {
  const group =
    '<w:r><w:pict><v:group style="width:60pt"><v:rect style="position:absolute"/></v:group></w:pict></w:r>'
  const { editor, at } = await open(await wordFile(paragraph(run('Sign') + group)))
  at('Sign*', 5).run()
  const { selection } = editor.state
  press(editor, 'Backspace')
  expect(editor.state.selection.eq(selection)).toBe(true)
})

test('words that an agent writes behind a note are not raised like it', async () => {
  const { editor, find } = await open(report)
  const { to } = find('增长*')
  writeRichText(editor, [{ index: 0, from: to, to, expected: '', text: '很多' }])
  const [note, words] = [to - 1, to].map(at => runOf(editor.state.doc.nodeAt(at)!)?.attrs.script)
  expect([note, words]).toEqual(['superscript', null])
})

test('a note goes with its reference', async () => {
  const { over, save } = await open(report)
  over('增长*').deleteSelection().run()
  expect(String((await partsOf(await save()))['word/footnotes.xml'])).not.toContain('未经审计')
})

test("a deleted line's comment leaves no words in the file", async () => {
  const { at, save } = await open(report)
  at('海外市场').selectParentNode().deleteSelection().run()
  const parts = await partsOf(await save())
  expect(String(parts['word/document.xml'])).not.toContain('<w:comment')
  expect(String(parts['word/comments.xml'])).toMatch(/<w:comment [^>]*><w:p [^>]*\/><\/w:comment>/)
})

test('a damaged part of notes stays as it is, and keeps nobody from saving', async () => {
  const parts: Record<string, string | Buffer> = await partsOf(await wordFile(REPORT))
  const name = 'word/footnotes.xml'
  parts[name] = String(parts[name]).replace('</w:footnotes>', '')
  const { type, save } = await open(await zipOf(parts))
  type('x')
  const saved = await partsOf(await save())
  expect(String(saved['word/document.xml'])).toContain('>x')
  expect(String(saved[name])).toBe(parts[name])
})

test('a chart is pasted only where it replaces itself', async () => {
  const chart = '<w:r><w:drawing><c:chart xmlns:c="c" r:id="site"/></w:drawing></w:r>'
  const opened = await open(await wordFile(paragraph(run('Sum') + chart)))
  const { file, editor } = opened
  editor.commands.selectAll()
  const slice = editor.state.selection.content()
  const pasteCopy = () => editor.view.dispatch(paste(file, editor.state, slice, 'copy'))
  pasteCopy()
  expect(textByPosition(editor.state.doc.firstChild!, '*')).toBe('Sum*')
  pasteCopy()
  expect(textByPosition(editor.state.doc.firstChild!, '*')).toBe('Sum*Sum')
  const picture = new Slice(slice.content.firstChild!.content.cut(3), 0, 0)
  expect(put(opened, picture, editor.state.doc.content.size - 1).docChanged).toBe(false)
})

test('a copied note has a text of its own, in the order of the references, and outlives the original', async () => {
  const reference = (id: number) => `<w:r><w:footnoteReference w:id="${id}"/></w:r>`
  const body = paragraph(run('one') + reference(1)) + paragraph(run('two') + reference(2))
  const parts: Record<string, string | Buffer> = await partsOf(await wordFile(body))
  const name = 'word/footnotes.xml'
  const more = `<w:footnote w:id="2">${paragraph(run('B'))}</w:footnote></w:footnotes>`
  parts[name] = String(parts[name]).replace('</w:footnotes>', more)
  const opened = await open(await zipOf(parts))
  const { editor, original, find, save } = opened
  const notes = async () => {
    const saved = await partsOf(await save())
    const found = (part: string, pattern: RegExp) =>
      Array.from(String(saved[part]).matchAll(pattern), match => match[1])
    const references = found('word/document.xml', /footnoteReference w:id="(\d+)"/g)
    expect(found(name, /<w:footnote w:id="(\d+)"/g)).toEqual(references)
    return found(name, /(未经审计|B)。?</g)
  }
  const copied = find('one*')
  const end = original.content.size - 1
  editor.view.dispatch(put(opened, original.slice(copied.from, copied.to, true), end))
  expect(await notes()).toEqual(['未经审计', 'B', '未经审计'])
  editor.commands.deleteRange(copied)
  expect(await notes()).toEqual(['B', '未经审计'])
})

test('a deleted picture or link leaves the file, but not while a copy still needs it', async () => {
  const { file, editor, original, over, save } = await open(report)
  const id = file.body.objects.findIndex(({ xml }) => xml.includes('<a:blip'))
  original.descendants((node, from) => {
    if (node.attrs.id === id) editor.commands.deleteRange({ from, to: from + 1 })
  })
  over('our web site').deleteSelection().run()
  const parts = await partsOf(await save())
  expect(parts['word/media/a.png']).toBeUndefined()
  expect(String(parts['word/_rels/document.xml.rels'])).not.toMatch(/a\.png|example\.com/)

  over('The end').insertContent({ type: 'object', attrs: { id } }).run()
  expect((await partsOf(await save()))['word/media/a.png']).toBeDefined()
})

test.each<[string, (opened: Opened) => unknown, string]>([
  ['written over the word before them', ({ over }) => over('offer').run(), 'We now* three'],
  ['added to that word', ({ at }) => at('offer', 5).run(), 'We offernow* three'],
  [
    'written where that word was',
    ({ over }) => over('offer').deleteSelection().run(),
    'We now* three',
  ],
  [
    'written where the word behind them was',
    ({ over }) => over(' three').deleteSelection().run(),
    'We offer*now',
  ],
])(
  'letters beside words struck out by a colleague stay together: %s',
  async (_, select, expected) => {
    const struck = '<w:del w:id="2"><w:r><w:delText> you</w:delText></w:r></w:del>'
    const opened = await open(await wordFile(paragraph(run('We offer') + struck + run(' three'))))
    select(opened)
    for (const letter of 'now') opened.type(letter)
    const line = /<w:body>(.*?)<\/w:p>/.exec(await opened.xml())![1]!
    expect(line.replace(struck, '*').replace(/<[^>]*>/g, '')).toBe(expected)
  },
)

test.each<[string, number, (opened: Opened) => unknown]>([
  [
    'deleted to the start of the next one',
    0,
    ({ editor, find }) =>
      editor.commands.deleteRange({ from: find('Rent').from, to: find('Next').from }),
  ],
  [
    'emptied, and then joined to the one above',
    0,
    ({ over, editor }) =>
      over('Rent is due').deleteSelection().run() && editor.chain().joinTextblockBackward().run(),
  ],
  ['written anew', 4, ({ over, type }) => over('Rent is due').run() && type('x')],
  [
    'left without the word before the struck ones',
    4,
    ({ over }) => over('Rent').deleteSelection().run(),
  ],
])('a line with a comment and struck words is %s', async (_, left, edit) => {
  const comment = `<w:commentRangeStart w:id="0"/>${run('Rent')}<w:commentRangeEnd w:id="0"/>`
  const struck = '<w:del w:id="2"><w:r><w:delText> or lease</w:delText></w:r></w:del>'
  const line = `${comment}<w:r><w:commentReference w:id="0"/></w:r>${struck}${run(' is due')}`
  const opened = await open(
    await wordFile([run('First'), line, run('Next')].map(one => paragraph(one)).join(''), false),
  )
  const before = await opened.xml()
  edit(opened)
  const xml = await opened.xml()
  expect(xml.match(/<w:(comment\w+|del) /g)?.length ?? 0).toBe(left)
  opened.editor.commands.undo()
  opened.editor.commands.undo()
  expect(await opened.xml()).toBe(before)
})

test.each<[string, string, (hands: Record<'cut' | 'paste' | 'undo' | 'drag', () => void>) => void]>(
  [
    ['copied', 'First|[«Results»* of May]|LastResults of May', ({ paste }) => paste()],
    [
      'cut and pasted twice',
      'First|Last[«Results»* of May]Results of May',
      ({ cut, paste }) => [cut, paste, paste].map(act => act()),
    ],
    [
      'cut, put back with undo, and pasted',
      'First|[«Results»* of May]|LastResults of May',
      ({ cut, undo, paste }) => [cut, undo, paste].map(act => act()),
    ],
    [
      'cut, pasted, taken back and pasted again',
      'First|Last[«Results»* of May]',
      ({ cut, undo, paste }) => [cut, paste, undo, paste].map(act => act()),
    ],
    ['dragged', 'First|Last[«Results»* of May]', ({ drag }) => drag()],
  ],
)('a heading with a bookmark, a comment and struck words is %s', async (_, expected, act) => {
  const signs = {
    '[': '<w:bookmarkStart w:id="1" w:name="_Ref1"/>',
    ']': '<w:bookmarkEnd w:id="1"/>',
    '«': '<w:commentRangeStart w:id="0"/>',
    '»': '<w:commentRangeEnd w:id="0"/><w:r><w:commentReference w:id="0"/></w:r>',
    '*': '<w:del w:id="2"><w:r><w:delText> or so</w:delText></w:r></w:del>',
  }
  const heading = `${signs['[']}${signs['«']}${run('Results')}${signs['»']}${signs['*']}${run(' of May')}${signs[']']}`
  const opened = await open(
    await wordFile([run('First'), heading, run('Last')].map(one => paragraph(one)).join(''), false),
  )
  const { editor, over, xml } = opened
  over('Results of May').run()
  const slice = editor.state.selection.content()
  const dispatch = (tr: Transaction, event: string) =>
    editor.view.dispatch(closeHistory(tr.setMeta('uiEvent', event)))
  const putLast = (tr: Transaction) => put(opened, slice, tr.doc.content.size - 1, tr)
  act({
    cut: () => dispatch(editor.state.tr.deleteSelection(), 'cut'),
    paste: () => dispatch(putLast(editor.state.tr), 'paste'),
    drag: () => dispatch(putLast(editor.state.tr.deleteSelection()), 'drop'),
    undo: () => editor.commands.undo(),
  })
  const marked = Object.entries(signs).reduce(
    (text, [sign, element]) => text.replace(element, sign),
    /<w:body>.*/.exec(await xml())![0],
  )
  const lines = marked.split('</w:p>').map(line => line.replace(/<[^>]*>/g, ''))
  expect(lines.filter(Boolean).join('|')).toBe(expected)
})

test.each<[string, (opened: Opened, tr: Transaction) => Transaction]>([
  ['cut', (_, tr) => tr.deleteSelection().setMeta('uiEvent', 'cut')],
  [
    'dragged',
    (opened, tr) => {
      const slice = tr.selection.content()
      const end = tr.deleteSelection().doc.content.size - 1
      return put(opened, slice, end, tr).setMeta('uiEvent', 'drop')
    },
  ],
  [
    'emptied with the cell beside it',
    ({ find }, tr) => {
      const [from, to] = [find('Chair').from, find('300').from].map(at =>
        tr.doc.resolve(at).before(-1),
      )
      return tr.setSelection(CellSelection.create(tr.doc, from!, to)).deleteSelection()
    },
  ],
])('a comment that cannot go along stays in the file when its text is %s', async (_, edit) => {
  const commented = (id: number, text: string) =>
    `<w:commentRangeStart w:id="${id}"/>${run(text)}<w:commentRangeEnd w:id="${id}"/><w:r><w:commentReference w:id="${id}"/></w:r>`
  const line = `<w:ins w:id="9" w:author="Eva">${commented(0, 'Rent')}</w:ins>${run(' is due')}`
  const cells = table(row('Chair', '100', '300').replace(run('300'), commented(1, '300')))
  const opened = await open(
    await wordFile(paragraph(line) + paragraph(run('Next')) + cells + paragraph(run('End')), false),
  )
  const { editor, find, xml } = opened
  editor.commands.setTextSelection({ from: find('Rent').from, to: find('Next').from })
  editor.view.dispatch(edit(opened, editor.state.tr))
  expect((await xml()).match(/<w:comment\w+ w:id="\d"/g)).toHaveLength(6)
})

test('text that takes the place of the whole document also takes over its comments', async () => {
  const commented = `<w:commentRangeStart w:id="0"/>${run('two')}<w:commentRangeEnd w:id="0"/>`
  const comment = '<w:r><w:commentReference w:id="0"/></w:r>'
  const { editor, type, xml } = await open(
    await wordFile(paragraph(run('one')) + paragraph(commented + comment), false),
  )
  editor.chain().selectAll().deleteSelection().run()
  type('new')
  expect(await xml()).toMatch(
    /<w:body><w:p>(?!.*<w:p>).*>new<.*commentReference.*<\/w:p><\/w:body>/,
  )
})

test('a deleted table of contents leaves no field that would bring it back', async () => {
  const contents = paragraph(fieldStart('TOC') + run('one')) + paragraph(run('two'))
  const { editor, find, xml } = await open(
    await wordFile(contents + paragraph(fieldMark('end')) + paragraph(run('rest')), false),
  )
  editor.commands.deleteRange({ from: find('one').from, to: find('two').to - 1 })
  expect((await xml()).match(/<w:fldChar/g)).toHaveLength(3)
  editor.commands.deleteRange(find('o'))
  expect(await xml()).not.toMatch(/fldChar|instrText/)
})

test.each<[string, (opened: Opened) => unknown, string]>([
  ['left blank stays in the file', ({ over }) => over('Oslo').deleteSelection().run(), 'City: []!'],
  [
    'written over holds all that is typed',
    ({ over, type }) => over('Oslo').run() && ['R', 'ome'].map(type),
    'City: [Rome]!',
  ],
  [
    'emptied first holds what is typed then, but not a longer label',
    ({ over, at, type }) => {
      over('Oslo').deleteSelection().run()
      for (const letters of ['R', 'ome']) type(letters)
      at('Rome').run()
      type('old ')
    },
    'City: old [Rome]!',
  ],
  [
    'written beside holds none of it',
    ({ over, at, type }) => {
      at('Oslo!', 4).run()
      type(', now')
      over('City: ').run()
      for (const letters of ['T', 'own: ']) type(letters)
    },
    'Town: [Oslo], now!',
  ],
])("a form's field that is %s", async (_, edit, expected) => {
  const start = fieldStart('FORMTEXT').replace(
    '"begin"/>',
    '"begin"><w:ffData><w:textInput/></w:ffData></w:fldChar>',
  )
  const inside = `<w:bookmarkStart w:id="1" w:name="city"/>${run('Oslo')}`
  const after = `<w:bookmarkEnd w:id="1"/>${run('!')}`
  const opened = await open(
    await wordFile(paragraph(run('City: ') + start + inside + fieldMark('end') + after), false),
  )
  edit(opened)
  const text = (await opened.xml())
    .replace(/<w:fldChar [^>]*"begin".*?"separate"\/>/, '[')
    .replace(/<w:fldChar [^>]*"end"\/>/, ']')
    .replace(/<[^>]*>/g, '')
  expect(text.trim()).toBe(expected)
})

test.each([
  ['20 April', '4 May', '<w:date><w:lid w:val="en-GB"/></w:date>', '4 May 2026'],
  ['Day', 'On', '<w:date w:fullDate="2026-04-20T00:00:00Z"><w:lid', '20 April 2026'],
])(
  "with %j written anew, a date picker has the user's words, and no other day than these",
  async (old, text, date, shown) => {
    const day = '<w:date w:fullDate="2026-04-20T00:00:00Z"><w:lid w:val="en-GB"/></w:date>'
    const picker = `<w:sdt><w:sdtPr>${day}</w:sdtPr><w:sdtContent>${run('20 April 2026')}</w:sdtContent></w:sdt>`
    const { over, type, xml } = await open(await wordFile(paragraph(run('Day: ') + picker)))
    over(old).run()
    for (const letter of text) type(letter)
    expect(await xml()).toMatch(RegExp(`${date}.*<w:sdtContent>${run(shown)}</w:sdtContent>`))
  },
)

test.each<[string, (opened: Opened) => unknown, number[]]>([
  ['a word', ({ over, type }) => over('Report').run() && type('Plan'), [1, 2]],
  ['a new line', ({ at }) => at('Report').splitParagraph().run(), [1, 2]],
  ['a line break', ({ at }) => at('Report').insertLineBreak().run(), [1, 2]],
  ['its prompt', ({ over, type }) => over('[Month]').run() && type('May'), [0, 2]],
  ['a cell', ({ over, type }) => over('Anna').run() && type('Paul'), [0, 1]],
  ['only words beside it', ({ over, type }) => over('in').run() && type('of'), [0, 1, 2]],
])(
  'a control with %s changed is no longer bound to the property that Word would show, but others are',
  async (_, edit, bound) => {
    const hyphen = '<w:r><w:noBreakHyphen/></w:r>'
    const title = control(0, paragraph(run('Annual Report') + hyphen), BINDING)
    const month = control(1, run('[Month]'), `<w:showingPlcHdr/>${BINDING}`)
    const author = control(2, `<w:tc>${paragraph(run('Anna'))}</w:tc>`, BINDING)
    const body = title + paragraph(run('Sales in ') + month) + table(`<w:tr>${author}</w:tr>`)
    const opened = await open(await wordFile(body))
    edit(opened)
    const ids = (await opened.xml()).matchAll(/<w:id w:val="(\d)"\/>(?!<\/w:sdtPr>)/g)
    expect(Array.from(ids, ([, id]) => Number(id))).toEqual(bound)
  },
)

test.each([
  ['<w:bidi/>', 'left', 'right'],
  ['<w:bidi/>', 'center', 'center'],
  ['<w:bidi w:val="0"/>', 'left', 'left'],
])('in a paragraph with %s, the side %s is stored as %s', async (format, align, stored) => {
  const { at, xml } = await open(await wordFile(paragraph(run('نص'), format)))
  at('نص').formatParagraphs({ align }).run()
  expect(await xml()).toContain(`<w:jc w:val="${stored}"/>`)
})

test('a document with several bodies takes no change, which would delete the others', async () => {
  const more = `${paragraph(run('正文'))}</w:body><w:body>${paragraph(run('附录'))}`
  const { type, at, editor } = await open(await wordFile(more))
  at('正文').run()
  type('新')
  expect(editor.getText()).toBe('正文')
})

test('page set-up that stands before the text is kept there, and shows as nothing', async () => {
  const setUp = '<w:sectPr><w:pgSz w:w="9000" w:h="9000"/></w:sectPr>'
  const { original, at, type, xml } = await open(
    await wordFile(setUp + paragraph(run('one')), false),
  )
  expect(original.childCount).toBe(1)
  at('one').run()
  type('x')
  expect(await xml()).toContain(`<w:body>${setUp}<w:p `)
})

test.each([
  ['<w:documentProtection w:edit="readOnly" w:enforcement="1"/>', false],
  ['<w:documentProtection w:edit="trackedChanges" w:enforcement="true"/>', false],
  ['<w:writeProtection w:hashValue="AAAA"/>', false],
  ['<w:documentProtection w:edit="forms" w:enforcement="0"/>', true],
  ['<w:documentProtection w:formatting="1" w:enforcement="1"/>', true],
  ['<w:writeProtection w:recommended="1"/>', true],
])('with %s, typing changes the document: %s', async (settings, changes) => {
  const { editor, original, at, type } = await open(await withSettings(settings))
  at('The end').run()
  type('x')
  expect(editor.state.doc !== original).toBe(changes)
})

test('a file without lists and styles gets their parts, and a moved element keeps its namespace', async () => {
  const foreign = '<w:p xmlns:x="urn:x"><w:r><w:t>two</w:t><x:thing/></w:r></w:p>'
  const bytes = await wordFile(paragraph(run('one')) + foreign, false)
  const { at, save } = await open(bytes)
  at('two').joinTextblockBackward().run()
  at('one').toggleParagraphList('ordered').formatParagraphs({ style: 'Heading1' }).run()
  const saved = await save()
  const { file, original } = await open(saved)
  expect(file.numbering.itemOf(original.firstChild!.attrs)?.kind).toBe('ordered')
  expect(file.styles.all.get('Heading1')?.isNew).toBe(false)
  expect(file.root.attributes['xmlns:x']).toBe('urn:x')
  expect(await changedParts(bytes, saved)).toHaveLength(5)
})

test('lists count by level and by definition, restart where they say so, and come with a style', async () => {
  const items = [
    [1, 0],
    [1, 1],
    [1, 1],
    [3, 0],
    [4, 0],
    [1, 1],
    [5, 0],
    [5, 0],
  ] as const
  const body = items.map(([list, level]) => item('', list, level)).join('') + heading('').repeat(11)
  const { file, original } = await open(await wordFile(body))
  const adornments = createAdorner(file, file.body, createTextLook(file, file.body))(original)
  expect(adornments.map(one => one.attributes['data-label']).join(' ')).toBe(
    '1. 1.a) 1.b) • 2. 2.a) 1. 2. 一、 二、 三、 四、 五、 六、 七、 八、 九、 十、 十一、',
  )
})

const LINKED_LOGO =
  '<w:r><w:drawing><wp:inline><wp:docPr id="5" name="Logo"><a:hlinkClick r:id="site"/></wp:docPr></wp:inline></w:drawing></w:r>'

test.each([
  ['https://example.com', 'https://shop.example', 'https://shop.example'],
  ['example.com', 'our shop', 'https://example.com/'],
  ['our web site', 'https://shop.example', 'https://example.com/'],
  ['https://example.com', 'https://shop.example', 'https://example.com/', LINKED_LOGO],
])('a link from %j to %j leads to %s', async (old, text, target, beside = '') => {
  const link = `<w:hyperlink r:id="site">${run(old)}</w:hyperlink>`
  const { editor, find, save } = await open(await wordFile(paragraph(run('See ') + link + beside)))
  editor.view.dispatch(editor.state.tr.insertText(text, find(old).from, find(old).to))
  const rels = String((await partsOf(await save()))['word/_rels/document.xml.rels'])
  expect(rels).toContain(`Target="${target}"`)
})
