/**
 * Rewords documents as agents do, and compares what stands there then with what a person expects. `CHANCE=2500` makes
 * 10,000 rewordings by chance.
 */
import { Editor, Extension, type Extensions } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, type Transaction } from '@tiptap/pm/state'
import { expect, test } from 'vitest'
import { writeRichText } from '../app/src/editor-service/page/rich-text-write.page'
import type { Span } from '../app/src/editor-service/page/text-operations.page'
import { createEditing } from './docs/edit/editing'
import { readWordFile } from './docs/read/document'
import { fieldMark, fieldStart, heading, paragraph, run, wordFile } from './docs/report.fixture'
import { MARKS, NODES } from './docs/schema'
import { writeWordFile } from './docs/write/document'
import { EXTENSIONS } from './markdown/page/extensions.page'
import { readMarkdown } from './markdown/read/file'
import { writeMarkdown } from './markdown/write/file'
import type { Bytes } from './package/zip'

/**
 * Documents are written as `#Heading¶A _bold_ word,* a <link>/a {field} on a new line.`, where `*` is a picture or a note,
 * `/` a line break and `¶` a new paragraph.
 */
const PARTS = /<.*?>|\{.*?\}|_.*?_|[*/]|[^<{_*/]+/g

/** How a format writes each part of a paragraph. */
type Writer = Record<'link' | 'field' | 'bold' | 'text', (text: string) => string> & {
  /**
   * `number` counts the objects of one paragraph from 1.
   */
  object(number: number): string
  lineBreak: string
}

const WORD: Writer = {
  link: text => `<w:hyperlink r:id="site">${run(text)}</w:hyperlink>`,
  field: text => fieldStart('DATE') + run(text) + fieldMark('end'),
  bold: text => run(text, '<w:b/>'),
  text: run,
  object: number => `<w:r><w:footnoteReference w:id="${number}"/></w:r>`,
  lineBreak: '<w:r><w:br/></w:r>',
}
/**
 * A field is a formula here, and an object a picture whose alternative text "p" is what a refusal
 * calls it.
 */
const MARKDOWN: Writer = {
  link: text => `[${text}](/${text})`,
  field: text => `$${text}$`,
  bold: text => `**${text}**`,
  text: text => text,
  object: number => `![p](${number}.png)`,
  lineBreak: '\\\n',
}

/**
 * Turns one paragraph of the notation into a format's own text. Callers split at `¶` and deal with
 * `#` first, since `PARTS` knows neither.
 */
function write(text: string, writer: Writer): string {
  let objects = 0
  return text.replace(PARTS, part => {
    const inner = part.slice(1, -1)
    if (part === '*') return writer.object(++objects)
    if (part === '/') return writer.lineBreak
    if (part[0] === '<') return writer.link(inner)
    if (part[0] === '{') return writer.field(inner)
    return part[0] === '_' ? writer.bold(inner) : writer.text(part)
  })
}

/** Each writes a file, and opens it. */
const FORMATS = {
  Word: {
    write(text: string) {
      const body = text.split('¶').map(one => {
        const isHeading = one.startsWith('#')
        // `Number(isHeading)` is 1 or 0, and so cuts off just the `#`.
        return (isHeading ? heading : paragraph)(write(one.slice(Number(isHeading)), WORD))
      })
      return wordFile(body.join(''))
    },
    async open(bytes: Bytes) {
      const file = await readWordFile(bytes)
      const { extension, markers, canHold } = createEditing(file)
      // Changes of the selection alone pass. One of the document must be something that `canHold`
      // accepts, or the editor's state stays as it was.
      const filterTransaction = (change: Transaction) => !change.docChanged || canHold(change)
      const guard = Extension.create({
        name: 'guard',
        addProseMirrorPlugins: () => [new Plugin({ filterTransaction })],
      })
      const extensions = [...NODES, ...MARKS, extension, guard]
      const editor = createEditor(extensions, { type: 'doc', content: file.body.content })
      // Taken from the editor and not from the file, so that `save` compares two documents of the
      // same schema.
      const original = editor.state.doc
      // The default is worked out at each call, so `save()` writes the document as it stands then.
      const save = ({ doc } = editor.state) =>
        writeWordFile(file, { original, doc, positions: markers.positionsIn(doc) })
      return { editor, save }
    },
  },
  markdown: {
    async write(text: string) {
      const blocks = text.split('¶').map(one => write(one.replace('#', '# '), MARKDOWN))
      return new Uint8Array(Buffer.from(blocks.join('\n\n')))
    },
    async open(bytes: Bytes) {
      const { file, content } = readMarkdown(bytes)
      const editor = createEditor(EXTENSIONS, content)
      const original = editor.state.doc
      const save = async () => new Uint8Array(writeMarkdown(file, original, editor.state.doc))
      return { editor, save }
    },
  },
}

function createEditor(extensions: Extensions, content: object) {
  const enableCoreExtensions = { delete: false, textDirection: false } as const
  const editor = new Editor({ element: null, enableCoreExtensions, extensions, content })
  // Tiptap adds the plug-ins only together with a view.
  editor.view.updateState(editor.state.reconfigure({ plugins: editor.extensionManager.plugins }))
  return editor
}

/**
 * The reverse of `write`: gives a document in the notation, whichever format it came from.
 * Expectations can thus be the same for both.
 */
function show(node: Node): string {
  if (!node.isInline) {
    // Markdown has a node type for headings, while in Word a heading is a paragraph with the style
    // "1".
    const isHeading = node.type.name === 'heading' || node.attrs.style === '1'
    const inner = node.children.map(show).join(node.isTextblock ? '' : '¶')
    // Neighbouring pieces with the same look are joined: "_a__b_" becomes "_ab_", and "<a><b>"
    // becomes "<ab>".
    return (isHeading ? '#' : '') + inner.replace(/><|__/g, '')
  }
  // An inline node with content of its own is a field. In Markdown its text includes the dollar
  // signs, which the notation leaves out.
  if (!node.isText)
    return node.type.name === 'hardBreak'
      ? '/'
      : node.isLeaf
        ? '*'
        : `{${node.textContent.replaceAll('$', '')}}`
  // A link that is bold too shows only as a link.
  if (node.marks.some(mark => mark.type.spec.isLink?.(mark))) return `<${node.text}>`
  // Markdown has a mark named "bold", while in Word it is an attribute of a mark.
  return node.marks.some(mark => mark.type.name === 'bold' || mark.attrs.bold)
    ? `_${node.text}_`
    : node.text!
}

/**
 * Writes what the agent would: he gets a line feed for an object, and no formats. Returns what the saved file says then,
 * or why he was refused.
 */
async function reword(format: keyof typeof FORMATS, old: string, text: string) {
  const { open, write } = FORMATS[format]
  const { editor, save } = await open(await write(old))
  const { doc } = editor.state
  // Makes sure that the file was written and read as meant, before anything is changed.
  expect(show(doc)).toBe(old)
  // Paragraph ends, line breaks and objects all become a line feed: "Growth* stops." reads
  // "Growth", a line feed, " stops.".
  const expected = doc.textBetween(0, doc.content.size, '\n', '\n')
  // In a replacement `$$` stands for one dollar sign, so "{x}" becomes "$x$" for Markdown and "x"
  // for Word.
  const field = format === 'Word' ? '$1' : '$$$1$$'
  const plain = text
    .replace(/[#<>_]/g, '')
    .replace(/\{(.*?)\}/g, field)
    .replace(/[*/¶]/g, '\n')
  // One edit over the whole document, even where a single word differs. What stayed the same must
  // be found by comparing the texts.
  const edit = { index: 0, from: 0, to: doc.content.size, expected, text: plain }
  const result = writeRichText(editor, [edit])
  const refusal = 'error' in result ? (result.detail ?? result.error) : undefined
  // What was accepted goes through a file and is read again, so an error in saving shows up too.
  const saved = refusal ? editor : (await open(await save())).editor
  // `doc` and `now` are the editor's documents before and after. `shown` is the message if there
  // was a refusal.
  return { refusal, doc, now: editor.state.doc, shown: refusal ?? show(saved.state.doc) }
}

/**
 * "The new text lacks …", with the name of what would be lost.
 */
const LOST = /新文字里少了“/
/**
 * "Can't make out the line breaks in the new text".
 */
const UNCLEAR = /看不出新文字里的换行/
/**
 * "The number of lines has changed again". The tests by chance don't count this refusal.
 */
const LINE_COUNT = /行数又变了/

// biome-ignore format: a case a line
test.each<[was: string, agent: string, now?: string | RegExp]>([
  ['The seller delivers the goods* to the buyer at the place named in the contract.', 'At the place named in the contract, the seller hands the goods* over to the buyer.'],
  ['We sell to customers in Europe,* Asia and Africa.', 'We serve clients in Asia, Africa and Europe.*'],
  ['Beta GmbH/Main Street 5¶#Terms', 'Beta GmbH/Main Street 5'],
  ['Beta GmbH/Main Street 5¶#Terms', 'Beta Ltd/Main Road 5', UNCLEAR],
  ['Revenue rose by 5%* in 2024.¶Costs fell.', 'Revenue rose by 5%* in 2024. Costs fell.'],
  ['#Rent¶Costs', 'Costs¶Rent', '#Costs¶Rent'],
  ['#Terms¶The rent is due.', 'The rent is due.'],
  ['Terms¶*¶The rent is due.', 'Terms¶The rent is due.', 'Terms¶*¶The rent is due.'],
  ['*¶The rent is due.', 'Sales rose.¶*¶The lease is due.'],
  ['*¶The rent is due.', 'Sales rose.¶The rent is due.', '*¶Sales rose.¶The rent is due.'],
  ['Terms¶*¶*¶The rent is due.', 'Terms¶*¶Sales rose.¶*¶The rent is due.'],
  ['The rent is due.*¶*¶Costs fell.', 'The rent is due.*¶*¶Sales rose.¶Costs fell.'],
  ['Revenue grew steadily this year*, with overseas markets ahead.', 'Revenue rose.', LOST],
  ['Revenue grew steadily this year*, with overseas markets ahead.', 'Revenue grew with overseas markets ahead.'],
  ['Costs fell.*¶Sales rose.', 'Costs fell.¶Sales grew.', 'Costs fell.*¶Sales grew.'],
  ['Sales rose in 2024.¶In 2024* costs fell.', 'Sales grew in 2024.¶In 2024* costs dropped.'],
  ['The rent* is due and costs fell.', 'The lease payment is due.¶Costs fell.', LOST],
  ['See the* plan.¶Read the* note.¶Ask the* court.', 'See the* plan.¶Ask the* court.'],
  ['Berlin* and Paris* grew.', 'Paris* and Berlin* grew.'],
  ['Mit freundlichen Grüßen/Ihr Team der Beta GmbH', 'Ihr Team der Beta GmbH/Mit freundlichen Grüßen'],
  ['The rent* is due.¶Costs* fell.', '租金*到期。¶成本*下降。'],
  ['营业收入增长5%*，创历史新高。¶成本下降。¶员工人数不变。', '营业收入增长5%*，创历史新高。¶成本下降，员工人数不变。'],
  ['The liability* is limited.', 'The liability of the contractor* is limited.'],
  ['He is liable for intent.*', 'He is liable for intent and gross negligence.*'],
  ['营业收入*稳步增长。', '营业收入总额*稳步增长。'],
  ['成本下降。*', '成本下降。*销售上升。', UNCLEAR],
  ['The rent is due. A late rent* costs more.', 'The rent is due. A late rent costs much more.', 'The rent is due. A late rent* costs much more.'],
  ['The* old terms¶Costs had no limit.* They rose.¶They had a* limit.', 'Costs also had no limit.* They rose.¶They had a* limit.', LOST],
  ['Beta GmbH/Berlin', 'Beta Ltd/Bonn/Germany', 'Beta Ltd/Bonn¶Germany'],
  ['Date: May 1/Place: Bonn¶#Item 1¶The budget is passed.', 'Date: May 2/Place: Bonn¶#Item 1¶The budget is passed.¶All agreed.'],
  ['Costs fell.¶#Sales¶They rose.', 'Costs fell.¶Rents fell.¶#Sales¶They grew.'],
  ['Rents rose*/Costs fell.', 'Rents rose.*/Costs fell.'],
  ['In 2024¶Terms*¶In 2024', 'In 2024 Terms¶In 2024', 'In 2024 Terms*¶In 2024'],
  ['*The rent is due.', '*Sales rose.¶Costs fell.'],
  ['The rent*', 'The rent now*'],
  ['公司*/市场。', '增长*/市场。'],
  ['Sales rose¶In 2024.*¶Costs fell.', 'Sales rose¶Terms.*'],
  ['Terms¶In 2024.*', 'Terms*'],
  ['#Terms¶The rent is due.¶Costs fell.', 'Terms¶Sales rose.¶The rent is due.¶Costs dropped.', '#Terms¶Sales rose.¶The rent is due.¶Costs dropped.'],
  ['See the <manual> first.', '请先看手册。', /“manual”.*单独替换链接自己的文字/],
  ['See the <manual> first.', 'Please read the handbook first.', 'Please read the <handbook> first.'],
])('%s → %s', async (was, agent, now = agent) => {
  // Both formats must give the same result. A case without a third text expects just what the
  // agent wrote. One with a third text has the objects, formats or headings that he left out put
  // back, and one with a pattern expects a refusal.
  for (const format of ['Word', 'markdown'] as const)
    expect((await reword(format, was, agent)).shown, format).toEqual(now instanceof RegExp ? expect.stringMatching(now) : now)
})

// These texts are Markdown itself and not the notation. A divider is a line feed of its own
// between those that separate paragraphs: the three in a row in the first case are a separator,
// the divider and a separator.
test.each([
  [
    '***\n\nCosts fell.',
    'Sales rose.\nRents fell.\n\n\nCosts fell.',
    'Sales rose.\n\nRents fell.\n\n***\n\nCosts fell.',
  ],
  ['Costs fell.\n\n***', 'Costs fell.\n\n\nSales rose.', 'Costs fell.\n\n***\n\nSales rose.'],
  ['- [x] Pack', 'Pack\nPay', '- [x] Pack\n- [ ] Pay'],
  ['- [x] Pack', 'Buy\nPack', '- [ ] Buy\n- [x] Pack'],
  ['1. Pack\n2. Pay', 'Pack\nSend\nCall\nPay', '1. Pack\n2. Send\n3. Call\n4. Pay'],
  ['- Pack\n  - Pay', 'Pack\nSend\nPay', '- Pack\n\n  Send\n  - Pay'],
  ['- Pack', 'Pack\n\nPay', '- Pack\n\n  Pay'],
])('beside dividers and in lists: %j → %j', async (was, text, now) => {
  const { editor, save } = await FORMATS.markdown.open(new Uint8Array(Buffer.from(was)))
  const { doc } = editor.state
  const to = doc.content.size
  const expected = doc.textBetween(0, to, '\n', '\n')
  const spans = writeRichText(editor, [{ index: 0, from: 0, to, expected, text }]) as Span[]
  // Compares the file to the letter, so numbering, check boxes and indents count too.
  expect(Buffer.from(await save()).toString()).toBe(now)
  // The span that comes back must cover exactly the new text, as it would be read for a further
  // edit.
  expect(editor.state.doc.textBetween(spans[0]!.from, spans[0]!.to, '\n', '\n')).toBe(text)
})

test('a link leads where the user says, to the address that it shows, or to its file', async () => {
  const { open } = FORMATS.markdown
  const text = 'See <https://a.example>, [README.md](README.md), https://d.example/v1 and '
  const { editor, save } = await open(new Uint8Array(Buffer.from(`${text}.`)))
  // The document is one paragraph without inline nodes, so a place in its text is one less than
  // the position in the document: the paragraph's opening takes up the first.
  const reword = (expected: string, text: string) => {
    const from = editor.state.doc.textContent.indexOf(expected) + 1
    writeRichText(editor, [{ index: 0, from, to: from + expected.length, expected, text }])
  }
  // "See " fills the positions 1 to 5, so 8 lies within the first link. Its text stays and only
  // the address changes.
  editor.commands.setTextSelection(8)
  editor.commands.setLinkTarget({ href: 'https://b.example' })
  // The text was the same as the link's target, yet the target must stay: it is a file and not a
  // web address.
  reword('README.md', 'NEWS.md')
  const from = editor.state.doc.textContent.indexOf('https://d') + 1
  editor.commands.setTextSelection({ from, to: from + 'https://d.example/v1'.length })
  editor.commands.setLinkTarget({ href: 'https://d.example/v1' })
  // Here the link shows its own address, so new text must change where it leads.
  reword('https://d.example/v1', 'https://d.example/v2')
  // The end of the content is the paragraph's closing, and before that comes the full stop. So
  // this is the place just before the full stop, with nothing selected, and the address itself
  // becomes the text.
  editor.commands.setTextSelection(editor.state.doc.content.size - 2)
  editor.commands.setLinkTarget({ href: 'https://c.example/v1' })
  reword('https://c.example/v1', 'https://c.example/v2')
  expect(Buffer.from(await save()).toString()).toBe(
    'See [https://a.example](https://b.example), [NEWS.md](README.md), <https://d.example/v2> and <https://c.example/v2>.',
  )
})

test.each([
  ['th slows', 'Growth* slows.'],
  ['n slowly', LOST],
])('of "Growth* stops.", an edit that begins within the first word: %s', async (text, now) => {
  const { open, write } = FORMATS.markdown
  const { editor } = await open(await write('Growth* stops.'))
  // "Grow" ends at position 5, and 14 lies before the full stop. The edit covers "th", the picture
  // and " stops". With "th slows" the word "Growth" is whole again and keeps its picture. With "n
  // slowly" it becomes "Grown", and the picture has no place left.
  const [from, to] = [5, 14]
  const edit = { index: 0, from, to, expected: 'th\n stops', text }
  const result = writeRichText(editor, [edit])
  const shown = 'error' in result ? result.detail : show(editor.state.doc)
  expect(shown).toEqual(now instanceof RegExp ? expect.stringMatching(now) : now)
})

test('the answer names every edit that would lose something', async () => {
  const { open, write } = FORMATS.markdown
  const { editor } = await open(
    await write('See the <manual> first.¶Costs fell.¶The rent* is due.'),
  )
  const { doc } = editor.state
  const edits = ['请先看手册。', '成本下降。', '租金到期。'].map((text, index) => {
    // Adds up the sizes of the paragraphs before. The 1 steps over the opening of the edit's own
    // paragraph.
    const from = doc.children.slice(0, index).reduce((sum, { nodeSize }) => sum + nodeSize, 1)
    const to = from + doc.child(index).content.size
    return { index, from, to, expected: doc.textBetween(from, to, '\n', '\n'), text }
  })
  // All three edits go in one call, with positions from the same unchanged document.
  const result = writeRichText(editor, edits)
  // `index` is that of the first edit refused. The message goes on to the third, which would lose
  // the picture "p".
  expect(result).toMatchObject({
    index: 0,
    detail: expect.stringMatching(/“manual”.*第 3 处修改：.*“p”/),
  })
  // The very same object: not even the second edit, which loses nothing, was carried out.
  expect(editor.state.doc).toBe(doc)
})

/**
 * Rounds for each of the four combinations of format and line feeds, so 240 rewordings unless
 * `CHANCE` is set.
 */
const ROUNDS = Number(process.env.CHANCE ?? 60)
const SHAPES = ['the same paragraphs', 'two made one', 'one made two', 'a translation'] as const

/**
 * `look` is the sign that opens the word's format, and an object stands right behind the word:
 * bold "w7" with an object is "_w7_*".
 */
interface Word {
  text: string
  look: '' | '_' | '<' | '{'
  hasObject: boolean
}

/**
 * A new document has two clauses of five words in each paragraph. Rewording can leave one clause,
 * or join four.
 */
interface Paragraph {
  isHeading: boolean
  clauses: Word[][]
  /** Between its clauses. */
  joint: ' ' | '/'
}

const CLOSING = { '': '', _: '_', '<': '>', '{': '}' }

/**
 * Without `hasFeeds` the objects are left out, as by an agent who drops their line feeds. The line
 * break between clauses stays.
 */
const textOf = (paragraphs: Paragraph[], hasFeeds = true) =>
  paragraphs
    .map(({ isHeading, clauses, joint }) => {
      const show = ({ text, look, hasObject }: Word) =>
        look + text + CLOSING[look] + (hasObject && hasFeeds ? '*' : '')
      // Headings end without a full stop.
      const words = clauses.map(words => words.map(show).join(' ')).join(joint)
      return isHeading ? `#${words}` : `${words}.`
    })
    .join('¶')

/** A third of the words is "the", and others come twice. */
function makeDocument(random: (below: number) => number): Paragraph[] {
  function makeWord(): Word {
    if (!random(3)) return { text: 'the', look: '', hasObject: false }
    // Four words in seven are plain, and one each is bold, a link or a field.
    const look = (['', '', '', '', '_', '<', '{'] as const)[random(7)]!
    if (look === '{') return { text: `f${random(900)}`, look, hasObject: false }
    // The first letter tells `rewordByChance` what it may replace: only words with "w". With just
    // 60 numbers these repeat now and then, while links and fields seldom do.
    const text = look === '<' ? `l${random(900)}` : `w${random(60)}`
    return { text, look, hasObject: !random(9) }
  }
  function makeParagraph(isHeading: boolean): Paragraph {
    const clauses = [0, 1].map(() => Array.from({ length: 5 }, makeWord))
    const last = clauses[1]!.at(-1)!
    // Puts more objects at the end of a paragraph, right before its full stop. Neither "the" nor a
    // field gets one here.
    if (/^[wl]/.test(last.text) && !random(2)) last.hasObject = true
    // One paragraph in six has a line break between its clauses, but never a heading.
    return { isHeading, clauses, joint: isHeading || random(6) ? ' ' : '/' }
  }
  return [makeParagraph(!random(4)), makeParagraph(false)]
}

/** What an agent makes of it. Of fields and links he keeps the words. */
function rewordByChance(
  [one, other]: Paragraph[],
  shape: (typeof SHAPES)[number],
  random: (below: number) => number,
) {
  const isTranslation = shape === 'a translation'
  let isInOrder = true
  function change(old: Paragraph): Paragraph {
    const clauses = old.clauses.map(words =>
      words.map(word => {
        // A translation replaces every word with "w", other rewordings one in three. The new word
        // keeps the format and the object of the old one.
        const isNew = /^w/.test(word.text) && (isTranslation || !random(3))
        return isNew ? { ...word, text: `new${random(900)}` } : word
      }),
    )
    // One paragraph in three has its clauses swapped, except in a translation.
    if (isTranslation || random(3)) return { ...old, clauses }
    isInOrder = false
    // `clauses` is a new array, so `reverse` leaves the old document alone. The caller still needs
    // that for comparison.
    return { ...old, clauses: clauses.reverse() }
  }
  const [first, second] = [change(one!), change(other!)]
  // Whether the joined paragraph is a heading depends on the first one, and its line break, if
  // any, becomes a space.
  const joined = { ...first, clauses: [...first.clauses, ...second.clauses], joint: ' ' as const }
  // Each clause of the first paragraph becomes a paragraph. Both are headings if it was one.
  const parts = first.clauses.map(words => ({ ...first, clauses: [words] }))
  // The other two shapes aren't found here, and keep their two paragraphs.
  const next = { 'two made one': [joined], 'one made two': [...parts, second] }[shape as string]
  return { next: next ?? [first, second], isInOrder }
}

/** New words may have any format, and signs may stand on either side of an object. Other paragraphs may become headings. */
function outline(text: string): string {
  // "w7.*" and "w7*." both become "w7*". Spaces left at the end of a line, or doubled, go too.
  const plain = text.replace(/[.,_]/g, '').replace(/ +(?=[¶/ ]|$)/g, '')
  return text.split('¶').length === 2 ? plain : plain.replaceAll('#', '')
}

/** The format of each word that stands once, and the object behind it. */
function detailsOf(doc: Node) {
  const details = new Map<string, { look?: string; object?: Node }>()
  let last: string | undefined
  doc.descendants(node => {
    for (const [word] of node.text?.matchAll(/\w+/g) ?? []) {
      // A word that comes again gets an empty entry. Its missing `look` marks it as one that can't
      // be compared, since nothing tells which of the two is meant.
      details.set(word, details.has(word) ? {} : { look: /^[_<]/.exec(show(node))?.[0] ?? '' })
      last = word
    }
    const isObject = node.isInline && node.isLeaf && !node.isText && node.type.name !== 'hardBreak'
    // Relies on a word before every object, which `makeDocument` sees to.
    if (isObject) details.get(last!)!.object = node
    // Doesn't go into inline nodes, so the word in a field has no entry. Fields are compared by
    // `outline` instead.
    return !node.isInline
  })
  return details
}

/** Whether words that stood once and still do have their objects and, where the order is the same, their formats. */
function keepsDetails(old: Node, now: Node, isInOrder: boolean): boolean {
  const was = detailsOf(old)
  return [...detailsOf(now)].every(([word, { look, object }]) => {
    const before = was.get(word)
    // The word is new, or stands twice before or after.
    if (before?.look === undefined || look === undefined) return true
    // Objects are compared by content, so another footnote or picture in the same place doesn't
    // pass. Where there is none now, there must have been none before.
    const hasObject = object ? before.object?.eq(object) : !before.object
    // Where clauses were swapped, a word may lose its format but not its object.
    return hasObject && (look === before.look || !isInOrder)
  })
}

test.each([
  ['Word', 'kept'],
  ['Word', 'left out'],
  ['markdown', 'kept'],
  ['markdown', 'left out'],
] as const)(
  'by chance: %s, line feeds %s',
  async (format, feeds) => {
    let refused = 0
    // Begins at 1, since a state of 0 would stay 0 for ever.
    for (let seed = 1; seed <= ROUNDS; seed++) {
      let state = seed * 7919
      const random = (below: number) => {
        // The product stays below 2 ** 53 and is therefore exact. The same seed gives the same
        // document and rewording everywhere, so a failure can be repeated from the number that
        // begins its story.
        state = (state * 48_271) % 2_147_483_647
        return state % below
      }
      const old = makeDocument(random)
      // The shapes take turns: seed 1 makes two paragraphs one, and seed 4 keeps them.
      const { next, isInOrder } = rewordByChance(old, SHAPES[seed % SHAPES.length]!, random)
      const agent = textOf(next, feeds === 'kept')
      const { refusal, shown, doc, now } = await reword(format, textOf(old), agent)
      if (!refusal) {
        const story = `${seed}: ${textOf(old)} → ${agent} → ${shown}`
        // `next` has its objects even when the agent's text left them out, so they must have been
        // put back.
        expect(outline(shown), story).toBe(outline(textOf(next)))
        expect(keepsDetails(doc, now, isInOrder), story).toBe(true)
      } else if (!LINE_COUNT.test(refusal)) refused++
    }
    // With 60 rounds this allows no refusal, and with 2500 it allows 25. Where line feeds are left
    // out, a refusal is a fair answer, and their number has no limit.
    if (feeds === 'kept') expect(refused).toBeLessThanOrEqual(ROUNDS / 100)
  },
  process.env.CHANCE ? 3_600_000 : undefined,
)
