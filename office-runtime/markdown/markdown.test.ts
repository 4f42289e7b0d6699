import fs from 'node:fs'
import type { Node as ModelNode } from '@tiptap/pm/model'
import { liftListItem, sinkListItem } from '@tiptap/pm/schema-list'
import { type Command, EditorState, TextSelection } from '@tiptap/pm/state'
import { fixTables } from '@tiptap/pm/tables'
import { canJoin, canSplit, findWrapping, liftTarget, Transform } from '@tiptap/pm/transform'
import { expect, test } from 'vitest'
import { openText, schema } from './documents.fixture'
import { readMarkdown } from './read/file'
import { UnwritableBlock } from './write/file'

type Opened = ReturnType<typeof openText>

const SAMPLE = fs.readFileSync(`${import.meta.dirname}/samples/sample.md`, 'utf8')
const { nodes, marks } = schema
const paragraph = (text: string) => schema.node('paragraph', null, text ? schema.text(text) : [])
const blockAt = ({ change, find }: Opened, words: string) => change.doc.resolve(find(words)[0])

const replace = (words: string, text: string) => (it: Opened) => {
  const [from, to] = it.find(words)
  it.change.replaceWith(from, to, schema.text(text, it.change.doc.nodeAt(from)!.marks))
}
const removeBlock = (words: string) => (it: Opened) =>
  it.change.delete(blockAt(it, words).before(1), blockAt(it, words).after(1))
const insertAfter = (words: string, node: ModelNode) => (it: Opened) =>
  it.change.insert(blockAt(it, words).after(1), node)
const mark = (words: string, name: string) => (it: Opened) =>
  it.change.addMark(...it.find(words), marks[name]!.create())
const setAttribute = (words: string, depth: number, name: string, value: unknown) => (it: Opened) =>
  it.change.setNodeAttribute(blockAt(it, words).before(depth), name, value)
const run = (words: string, command: Command) => (it: Opened) => {
  const { doc } = it.change
  const selection = TextSelection.create(doc, it.find(words)[0])
  command(EditorState.create({ doc, selection }), ({ steps }) => {
    for (const step of steps) it.change.step(step)
  })
}
const blockOf = (text: string) => openText(text).opened.firstChild!

test.each([
  SAMPLE,
  '',
  '\uFEFF\r\n \r\n',
  '\uFEFF\n\n  indented  \r\n\r\n\n\n    code\n\n\n***\rlast',
  '[a]: b\nUnderlined\n===\n```\nnever closed\n\n',
  '-\n\n>\n\n#\n\n[](empty) *a *b* c*\n\n|a|\n|-|\n|b|beyond|\n\n<!-- never closed\n',
])('an unchanged file comes back byte for byte: %#', text => {
  const { opened, write } = openText(text)
  expect(write()).toBe(text)
  expect(write(schema.nodeFromJSON(opened.toJSON()))).toBe(text)
})

test.each([
  ['a byte-order mark and mixed line ends', '\uFEFFa  \n\n\n# b\nfirst\r\nOLD\r\n\r\n \r\n* * *'],
  [
    'references and titles',
    '[a][R] [R][] [R] ![b][R] [c](<d e> "f") <http://g.h> OLD\n\n[R]: /r\n',
  ],
  ['a tight list', '+ a\n+ OLD\n    * b\n    * c\n'],
  ['the margin of a nested item', '-   a\n    * b\n    * OLD\n'],
  ['a loose list with its start', '7) a\n\n7) OLD\n\n   b\n'],
  ['a list with few blank lines', '- a\n- OLD\n\n- b\n- c\n'],
  ['a bold link between letters', '从OLD[**编辑**](/a)开始\n'],
  ['tasks', '- [X] a\n- [ ] OLD\n- [ ]\n'],
  ['a table', '| a  |  b |\n|:---|---:|\n| `c\\|` | d<br>e | beyond\n| OLD   |  f |\n'],
  ['breaks around the words of a cell', '| a | b |\n| - | - |\n| <br>OLD<br> | <br> |\n'],
  ['equal cells', '| a    | b    | c    |\n|------|------|------|\n| OLD  | OLD  | OLD  |\n'],
  ['a code block', '~~~~js title="a b"\nOLD\n\n~~~~\n'],
  ['indented code', '    OLD\n    b\n'],
  ['line ends that differ within a block', '```\r\na\nOLD\n```\r\n'],
  ['emphasis', '_a_ __b__ ~~c~~ __`d`__ OLD  \nnext &copy; \\*line\n'],
  ['an underlined heading', 'OLD\n---\n'],
  ['signs that need no escape', '> [!NOTE]\n> [[page]] snake_case 2 * 3 https://a.b/c_d_ OLD\n'],
  ['source text', '- <b>a</b> $x_1$[^1] OLD\n  $$\n  y\n  $$\n\n[^1]: note\n'],
  ['a list below a rule in the first line', '---\n\n- a\n- OLD\n'],
  ['a formula that is never closed', '- $$\n  x\n- OLD\n'],
  ['prices', 'from $5, OLD, to $10\n'],
  ['escapes and entities', '\\_a&nbsp;then OLD, `wrapped\ncode`\n'],
])('typing keeps %s', (_, text) => {
  const it = openText(text)
  replace('OLD', 'new')(it)
  expect(it.write()).toBe(text.replace('OLD', 'new'))
})

test.each<[string, string, (it: Opened) => unknown, string]>([
  [
    'typed signs stay text',
    'a http://b.c/d_e\n',
    replace('a', '# *a* <i> $x$'),
    '\\# \\*a\\* \\<i> \\$x\\$ http://b.c/d_e\n',
  ],
  ['one ~ strikes nothing', 'a\n', replace('a', '9:00~12:00, 14~16'), '9:00~12:00, 14~16\n'],
  ['typed brackets are no link', 'a\n\n[r]: /r\n', replace('a', '[r]'), '\\[r]\n\n[r]: /r\n'],
  ['a bar stays in its cell', '| a |\n| - |\n', replace('a', 'b|c'), '| b\\|c |\n| - |\n'],
  ['blanks leave emphasis', '__a__\n\nb c d\n', mark(' c ', 'bold'), '__a__\n\nb __c__ d\n'],
  ['a part of a word takes stars', '__a__\n\nbcd\n', mark('c', 'bold'), '__a__\n\nb**c**d\n'],
  ...[
    ['bold quotes', '这是“重要”的事\n', '“重要”', '这是<strong>“重要”</strong>的事\n'],
    ['a bold percentage', '**价**格50%优惠\n', '50%', '**价**格<strong>50%</strong>优惠\n'],
    ['bold before a letter', '注：文\n', '注：', '<strong>注：</strong>文\n'],
    [
      'an old reference',
      '改这&#x662F;**“重要”**&#x7684;事\n',
      '改',
      '**改**这&#x662F;**“重要”**&#x7684;事\n',
    ],
  ].map(([what, before, words, after]): [string, string, (it: Opened) => unknown, string] => [
    `${what}: no letter beside it is written as a code`,
    ...([before!, mark(words!, 'bold'), after!] as const),
  ]),
  ['empty paragraphs are left out', '# a\nb', insertAfter('a', paragraph('')), '# a\nb'],
  [
    'new blocks follow the file',
    '* a\r\n\r\nb\r\n',
    insertAfter('b', blockOf('- c\n- d')),
    '* a\r\n\r\nb\r\n\r\n* c\r\n* d\r\n',
  ],
  ['a new list stays apart', '- a\n', insertAfter('a', blockOf('- b')), '- a\n\n* b\n'],
  ['two old lists stay apart', '- a\n\nb\n\n- c\n', removeBlock('b'), '- a\n\n<!-- -->\n\n- c\n'],
  [
    'a rule underlines nothing',
    '# a\n---\n',
    it => it.change.setBlockType(1, 1, nodes.paragraph!),
    'a\n\n---\n',
  ],
  ['rules open no front matter', 'a\n\n---\n\nb\n\n---\n', removeBlock('a'), '\n---\n\nb\n\n---\n'],
  ['an open fence is closed', '```\na\n', insertAfter('a', paragraph('b')), '```\na\n```\n\nb\n'],
  [
    'only an entity in an address gets a sign',
    'b\n',
    it => it.change.addMark(...it.find('b'), marks.link!.create({ href: '?c&d&amp;\\&e' })),
    '[b](?c&d\\&amp;\\\\\\&e)\n',
  ],
  ['a link outlives its definition', '[a][r]\n\n[r]: /r "t"\n', removeBlock('/r'), '[a](/r "t")\n'],
  [
    'an indented item leaves the others as they are',
    '*   a\\_b\n*   c\\_d\n*   e\n',
    run('c', sinkListItem(nodes.listItem!)),
    '*   a\\_b\n    * c\\_d\n*   e\n',
  ],
  [
    'a split list stays as it was',
    '- a\n\nb\n\n*   c\n*   d\n*   e\\_f\n',
    run('d', liftListItem(nodes.listItem!)),
    '- a\n\nb\n\n*   c\n\nd\n\n*   e\\_f\n',
  ],
  [
    'a comment takes no words in',
    'a <!-- b --> *c*\n',
    replace('a', ' '),
    '&#x20;<!-- b --> *c*\n',
  ],
  [
    'a name with a colon defines nothing',
    '[r]a\n\n[r]: /r\n',
    replace('a', ': b'),
    '[r][]: b\n\n[r]: /r\n',
  ],
  ['a digit breaks no formula', '$x$a\n', replace('a', '2'), '$x$&#x32;\n'],
  [
    'a table stands apart from the words above it',
    '- a\n',
    it => it.change.insert(it.find('a')[1] + 1, blockOf('|b|\n|-|')),
    '- a\n\n  | b |\n  | - |\n',
  ],
  ['a tag left alone is kept', 'a<img src=b>\n', it => it.change.delete(1, 2), '<img src=b>\n'],
  [
    'a mail address takes any letters, and the next one stays as it is',
    '[a@b.c](mailto:a@b.c) <https://b.c/>\n',
    it => {
      const link = marks.link!.create({ href: 'mailto:王芳@b.c' })
      it.change.replaceWith(...it.find('a@b.c'), schema.text('王芳@b.c', [link]))
    },
    '[王芳@b.c](mailto:王芳@b.c) <https://b.c/>\n',
  ],
  [
    'lines copied from code stay lines among words',
    'a\n',
    it => it.change.insert(2, schema.text('\nb')),
    'a\\\nb\n',
  ],
  [
    'but become one in a heading',
    '### a\n',
    it => it.change.insert(2, schema.text('\nb')),
    '### a b\n',
  ],
  ['an empty file takes text', '', it => it.change.insert(1, schema.text('a')), 'a\n'],
])('%s', (_, text, edit, expected) => {
  const it = openText(text)
  edit(it)
  expect(it.canHold(it.change.doc)).toBe(true)
  expect(it.write()).toBe(expected)
})

test('a long file reads like its short parts, with references across all of it', () => {
  const long = 'a'.repeat(1100)
  const part = `[b][plan][^1]\n\n\uFEFF\`${long}\`\n\n- c\n\n- ${long}\n\n~~~\nd\n\n${long}\n~~~\n\n`
  const definitions = SAMPLE.slice(SAMPLE.indexOf('[plan]:'))
  const text = part.repeat(20) + definitions
  const { opened, write } = openText(text)
  const short = openText(part + definitions).opened.toJSON().content
  const expected = [...Array(20).fill(short.slice(0, -2)).flat(), ...short.slice(-2)]
  expect(opened.toJSON().content).toEqual(expected)
  expect(write()).toBe(text)
})

test('a block with hundreds of links to one address of a megabyte can be saved', () => {
  const text = `OLD ${'[r] '.repeat(600)}\n\n[r]: /${'r'.repeat(1_000_000)}\n`
  const it = openText(text)
  replace('OLD', 'new')(it)
  expect(it.write() === text.replace('OLD', 'new')).toBe(true)
})

test.each<[string, string, (it: Opened) => unknown]>([
  ['a block that an open script would swallow', '<script>a\n', insertAfter('a', paragraph('b'))],
  ['a block that an open formula would swallow', '$$\na\n', insertAfter('a', paragraph('b'))],
  ['a tag of two lines in a small heading', 'a <b\nc>\n=\n', setAttribute('a', 1, 'level', 3)],
  [
    'a link around a link',
    '[](a)\n',
    it => it.change.addMark(0, 9, marks.link!.create({ href: 'b' })),
  ],
])('refuses %s, which no save could write', (_, text, edit) => {
  const it = openText(text)
  edit(it)
  expect(it.canHold(it.change.doc)).toBe(false)
  expect(() => it.write()).toThrow(UnwritableBlock)
})

test.each<[string, (it: Opened) => unknown]>([
  ['changed source text', replace('季度报告', 'other')],
  ['a block above the front matter', it => it.change.insert(0, paragraph('a'))],
  ['new HTML', insertAfter('待办', blockOf('<script>a</script>'))],
  ['a seventh level', setAttribute('待办', 1, 'level', 7)],
  ['a merged cell', setAttribute('华南', 3, 'colspan', 2)],
  ['a language of two words', setAttribute('const', 1, 'language', 'a b')],
])('refuses %s', (_, edit) => {
  const it = openText(SAMPLE)
  edit(it)
  expect(it.canHold(it.change.doc)).toBe(false)
})

test.each([
  ['GBK', Buffer.from([0xd6, 0xd0, 0xce, 0xc4]), 'encoding_error'],
  ['UTF-16', Buffer.from('text', 'utf16le'), 'encoding_error'],
  ['11 MiB', Buffer.alloc(11 << 20, 'a'), 'too_large'],
])('does not open %s', (_, bytes, code) => {
  expect(() => readMarkdown(bytes)).toThrow(expect.objectContaining({ code }))
})

/** Each visible character with its marks and the blocks around it. Source text may be read as another kind. */
function visible(doc: ModelNode): string[] {
  const found: string[] = []
  doc.descendants((node, position, parent) => {
    if (!node.isText) return
    const $at = doc.resolve(position)
    const path = Array.from({ length: $at.depth }, (_, depth) => $at.node(depth + 1).type.name)
    const around = path.filter(name => !/^source|paragraph/.test(name))
    const looks = [...parent!.marks, ...node.marks].map(it => it.attrs.href ?? it.type.name)
    for (const sign of node.text!.replace(/\s/g, '')) found.push(`${sign} ${around} ${looks}`)
  })
  return found
}

test('random edits read back as they showed', () => {
  let seed = 1
  const below = (limit: number) => {
    seed = (seed * 48271) % 2147483647
    return seed % limit
  }
  const oneOf = <Choice>(...choices: Choice[]) => choices[below(choices.length)]!
  const SIGNS = ' |*|_|`|[|]|\\|# |- |1. |> |<b>|&amp;|~|!|$|，|字|a|---|www.a.b'.split('|')
  const EDITS: ((it: Transform, from: number, to: number) => unknown)[] = [
    (it, from) => it.insert(from, schema.text(oneOf('|', ...SIGNS) + oneOf(...SIGNS))),
    (it, from) => it.insert(from, oneOf(nodes.hardBreak!, nodes.horizontalRule!).create()),
    (it, from, to) => it.delete(from, to),
    (it, from, to) =>
      it.addMark(from, to, marks[oneOf('bold', 'italic', 'strike', 'code')]!.create()),
    (it, from, to) => it.addMark(from, to, marks.link!.create({ href: '/a (b' })),
    (it, from) => canSplit(it.doc, from) && it.split(from),
    (it, from) => canJoin(it.doc, from) && it.join(from),
    (it, from, to) =>
      it.setBlockType(from, to, oneOf(nodes.heading!, nodes.codeBlock!, nodes.paragraph!)),
    (it, from, to) => {
      const range = it.doc.resolve(from).blockRange(it.doc.resolve(to))!
      const wrapping = findWrapping(
        range,
        oneOf(nodes.blockquote!, nodes.orderedList!, nodes.bulletList!),
      )
      const target = liftTarget(range)
      if (wrapping && below(3)) it.wrap(range, wrapping)
      else if (target !== null) it.lift(range, target)
    },
  ]

  const { opened, canHold, write } = openText(SAMPLE)
  for (let round = 0; round < 60; round++) {
    let doc = opened
    for (let step = 0; step < 20; step++) {
      const change = new Transform(doc)
      const from = below(doc.content.size)
      try {
        oneOf(...EDITS)(change, from, Math.min(from + below(12), doc.content.size))
      } catch {} // the edit doesn't fit at that place
      if (!canHold(change.doc)) continue
      // The editor evens out a table's rows after each change.
      doc = fixTables(EditorState.create({ doc: change.doc }))?.doc ?? change.doc
    }
    const text = write(doc)
    expect(visible(openText(text).opened), text).toEqual(visible(doc))
  }
})
