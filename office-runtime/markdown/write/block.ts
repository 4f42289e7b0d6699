/** Writes one block. Spellings are tried from the least intrusive on, until one reads back as the block. */
import type { JSONContent } from '@tiptap/core'
import type * as Md from 'mdast'
import { gfmToMarkdown } from 'mdast-util-gfm'
import { mathToMarkdown } from 'mdast-util-math'
import {
  defaultHandlers,
  type Handle,
  type Join,
  type Options,
  toMarkdown,
} from 'mdast-util-to-markdown'
import { asTags, withTags } from '../emphasis-tags'
import { blockContent, type Definitions } from '../read/content'
import type { Style } from '../read/style'
import { parseFragment } from '../read/syntax'
import { inAuthorsHand } from './patch'
import { textIn } from './phrasing'
import { blockTree } from './tree'

const DEFAULT_STYLE: Style = { bullet: '-', rule: '-' }
const EXTENSIONS = [gfmToMarkdown({ tablePipeAlign: false }), mathToMarkdown()]
/** What the library writes for a letter beside emphasis when nothing else works. Nobody wants to read it. */
const ENCODED_LETTER = /&#x[\dA-F]+;/
const BARE_ADDRESS = /((?:https?:\/\/|www\.)[^\s<]+|[\w.+-]{1,64}@[\w.-]+)/

const asItStands: Handle = node => node.value
const escapedButAddresses: Handle = (node: Md.Text, _parent, state, info) =>
  node.value
    .split(BARE_ADDRESS)
    .map((part, index, parts) => {
      const around = {
        before: parts[index - 1] ?? info.before,
        after: parts[index + 1] ?? info.after,
      }
      return index % 2 ? part : state.safe(part, around)
    })
    .join('')

/** In `<...>` markdown reads a mail address only if it is plain. */
const PLAIN_TARGET = /^(?!mailto:)|^mailto:[\w.!#$%&'*+/=?^`{|}~-]+@[a-z\d.-]+$/i
/** Only an entity needs it, and other programs would take it for a part of the address. */
const NEEDLESS_SIGN = /(?<!\\)\\&(?!#?\w+;)/g
const linkThatReadsBack: Handle = (node: Md.Link, parent, state, info) => {
  const { options } = state
  const resourceLink = options.resourceLink || !PLAIN_TARGET.test(node.url)
  state.options = { ...options, resourceLink }
  const text = defaultHandlers.link(node, parent, state, info)
  state.options = options
  const target = text.lastIndexOf('](')
  return text.slice(0, target) + text.slice(target).replace(NEEDLESS_SIGN, '&')
}

/** A name in brackets alone joins with a bracket that follows, and with a colon it is a definition. */
const withBothBrackets: Handle = (node: Md.LinkReference | Md.ImageReference, ...around) => {
  const isShort = node.referenceType === 'shortcut' && /[[:]/.test(around[2].after)
  const handle: Handle = defaultHandlers[node.type]
  return handle(isShort ? { ...node, referenceType: 'collapsed' } : node, ...around)
}

/** Some neighbours would be read as one piece, and no escape prevents it. These handlers write them in another way. */
const KEPT_APART: Options['handlers'] = {
  linkReference: withBothBrackets,
  imageReference: withBothBrackets,
  // At the start of a line, HTML would begin a block.
  html: ({ value }, parent, _state, { before }) =>
    before === '\n' && parent?.type === 'paragraph' && parent.children.length > 1
      ? `&#x20;${value}`
      : value,
  break: (_node, _parent, _state, { after }) => (after === '<' ? '\\\n&#x20;' : '\\\n'),
  // A formula ends in front of anything but a digit.
  text(node, parent, state, info) {
    const text = escapedButAddresses(node, parent, state, info)
    return info.before === '$' ? text.replace(/^\d/, digit => `&#x3${digit};`) : text
  },
}

const LAST_RESORT: Options = {
  resourceLink: true,
  ...{ emphasis: '*', strong: '*', rule: '_' },
  ...{ fences: true, setext: false, join: [() => 1] },
}

/** Needless escapes would break `[!NOTE]`, `[[page]]` and bare addresses for other programs. */
const SPELLINGS: Options[] = [
  { handlers: { text: asItStands } },
  { handlers: { text: escapedButAddresses } },
  // Underscores can't mark a part of a word.
  { handlers: { text: escapedButAddresses }, emphasis: '*', strong: '*' },
  // Neither signs that touch others within a word.
  {
    handlers: { text: escapedButAddresses, strong: asTags, emphasis: asTags, delete: asTags },
  },
  {},
  LAST_RESORT,
  { ...LAST_RESORT, handlers: KEPT_APART },
]

interface BlockOptions {
  definitions: Definitions
  style: Style
  /** The block that this one grew out of. */
  before?: { tree: Md.BlockContent; source: string }
}

/** Lines end with line feeds. Nothing when no spelling reads back. */
export function writeBlock(block: JSONContent, { definitions, style, before }: BlockOptions) {
  const tree = blockTree(block, definitions)!
  const meaning = meaningOf(tree)
  let [nearest, encoded]: (string | undefined)[] = []
  for (const spelling of SPELLINGS) {
    const fresh = spell(tree, style, spelling)
    const patched = before
      ? inAuthorsHand(fresh, spell(before.tree, style, spelling), before.source)
      : []
    for (const text of new Set([...patched, fresh])) {
      const read = readBack(text, definitions)
      if (!read) continue
      if (meaningOf(blockTree(read, definitions)) === meaning) {
        if (!ENCODED_LETTER.test(text) || before?.source.includes('&#')) return text
        encoded ??= text
      }
      if (lettersOf(read) === lettersOf(block)) nearest = text
    }
  }
  if (encoded) return encoded
  // Source text depends on its surroundings: a tag alone on its line is a block, a footnote needs its definition.
  return hasInlineSource(block) ? nearest : undefined
}

/** Many programs see no table right below a paragraph. */
const apartFromTables: Join = (_, { type }) => (type === 'table' ? 1 : undefined)

function spell(tree: Md.BlockContent, { hardBreak, ...style }: Style, spelling: Options): string {
  const lineBreak: typeof defaultHandlers.break = (node, parent, state, info) => {
    if (state.stack.includes('tableCell')) return '<br>'
    const usual = defaultHandlers.break(node, parent, state, info)
    return usual === '\\\n' && hardBreak && info.before !== '\n' ? hardBreak : usual
  }
  const handlers = {
    ...{ source: asItStands, link: linkThatReadsBack, break: lineBreak },
    ...spelling.handlers,
  }
  const join = [apartFromTables, ...(spelling.join ?? [])]
  const options = {
    ...{ ...DEFAULT_STYLE, ...style, ...spelling },
    ...{ handlers, join, extensions: EXTENSIONS },
  }
  return toMarkdown({ type: 'root', children: [withTags(tree)] }, options).replace(/\n$/, '')
}

/** Nothing unless the text is one block. */
function readBack(text: string, definitions: Definitions) {
  const whole = `\n${text}\n`
  const [parsed, more] = parseFragment(whole, definitions.keys()).children
  return parsed && !more ? blockContent(parsed, whole, definitions) : undefined
}

/** The tree as text, without what a spelling may change: blank lines in lists, forms of references, wrapped lines. */
function meaningOf(tree: Md.BlockContent | undefined): string {
  return JSON.stringify(tree, function (key, value) {
    if (key === 'spread' || key === 'label' || key === 'referenceType') return undefined
    return key === 'value' && /^(text|inlineCode)$/.test(this.type)
      ? value.replaceAll('\n', ' ')
      : value
  })
}

const lettersOf = (block: JSONContent) => textIn(block).replace(/\s/g, '')

const hasInlineSource = (node: JSONContent): boolean =>
  node.type === 'sourceInline' || !!node.content?.some(hasInlineSource)
