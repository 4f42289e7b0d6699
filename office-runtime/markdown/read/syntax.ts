/** The markdown that the editor understands: CommonMark with GitHub's additions, front matter and formulas. */
import type { Root } from 'mdast'
import { fromMarkdown, type Options } from 'mdast-util-from-markdown'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { mathFromMarkdown } from 'mdast-util-math'
import { gfm } from 'micromark-extension-gfm'
import { math } from 'micromark-extension-math'
import { EditMap } from 'micromark-util-edit-map'

const DOLLAR = 36

/** YAML or TOML. Without its closing line the first line is a rule. */
export const FRONT_MATTER = /^(---|\+\+\+)[ \t]*[\r\n](?:.*?[\r\n])??\1[ \t]*(?=[\r\n]|$)/s

const BODY = {
  // In most programs a single ~ is a sign, as in "9:00~12:00".
  extensions: [gfm({ singleTilde: false }), formulas()],
  // The transforms only look for more bare addresses, which the editor treats as text.
  mdastExtensions: [
    ...gfmFromMarkdown().map(it => ({ ...it, transforms: [] })),
    mathFromMarkdown(),
  ],
} satisfies Options

/** As the library's own, which copies all events for each item of a nested list, and took minutes for a long one. */
EditMap.prototype.consume = function (events) {
  const edits = this.map.splice(0).sort(([one], [other]) => one - other)
  this.index.clear()
  const start = edits[0]?.[0] ?? events.length
  let next = 0
  const rest = events.splice(start)
  for (const [at, removed, added] of edits) {
    for (const event of rest.slice(next, at - start)) events.push(event)
    for (const event of added) events.push(event)
    next = at - start + removed
  }
  for (const event of rest.slice(next)) events.push(event)
}

/** For text without front matter. `defined` are the identifiers that the rest of the file defines. */
export function parseFragment(text: string, defined?: Iterable<string>): Root {
  const extensions = defined ? [...BODY.extensions, knowing([...defined])] : BODY.extensions
  return fromMarkdown(text, { ...BODY, extensions })
}

/**
 * For text that wasn't always written as markdown. What isn't meant as a sign stays: the backslashes of paths and formulas,
 * "&lt;", the line above a signature, "<Name>" in a draft.
 */
export function parsePasted(text: string): Root {
  const names = ['characterEscape', 'characterReference', 'codeIndented', 'htmlFlow']
  const literal = { disable: { null: [...names, 'definition', 'setextUnderline'] } }
  return fromMarkdown(text, { ...BODY, extensions: [...BODY.extensions, literal] })
}

/** A construct that never matches, and only hands the parser the names, which it compares in capitals. */
function knowing(identifiers: string[]): NonNullable<Options['extensions']>[number] {
  const names = identifiers.map(name => name.toUpperCase())
  const gfmFootnotes = names.filter(name => name.startsWith('^')).map(name => name.slice(1))
  const defined = names.filter(name => !name.startsWith('^'))
  return {
    document: {
      null: {
        tokenize(_effects, _accept, reject) {
          Object.assign(this.parser, { defined, gfmFootnotes })
          return reject
        },
      },
    },
  }
}

/** "From $5 to $10" holds no formula: single dollar signs must hug theirs, and no digit may follow. */
function formulas() {
  const syntax = math()
  const inline = [syntax.text![DOLLAR]!].flat()[0]!
  const tokenize: typeof inline.tokenize = function (effects, accept, reject) {
    const judge: typeof accept = next => {
      const source = this.sliceSerialize(this.events.at(-1)![1])
      const isPrice = /^\$\s|\s\$$/.test(source) || /\d/.test(String.fromCharCode(next ?? 0))
      return isPrice && !source.startsWith('$$') ? reject(next) : accept(next)
    }
    return inline.tokenize.call(this, effects, judge, reject)
  }
  return { ...syntax, text: { [DOLLAR]: { ...inline, tokenize } } }
}
