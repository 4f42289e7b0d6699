/** Finds what an agent has changed between the landmarks of a text, so that the words that stay keep their formats. */
import type { Mark } from '@tiptap/pm/model'
import { differencesBetween, MAX_COMPARISONS, pairsOfEqual, WORDS } from '../../lib/text-difference'
import type { Landmark, Place } from './rich-text-landmarks.page'
import { endOf, hasWords, type LinkWords } from './rich-text-pieces.page'

/** Some lines of a text, with what they hold besides words. */
export interface Lines {
  text: string
  places: Place[]
}

/** A word, a sign or a landmark. A line feed without one begins a paragraph. */
interface Token {
  from: number
  text: string
  landmark?: Landmark | undefined
}

export interface Change {
  from: number
  to: number
  /** The new words, and landmarks that have moved here. */
  content: (string | Landmark)[]
  /** The link whose words are replaced. */
  link?: Mark | undefined
}

/** Each change is a step of the transaction, which keeps the document before each of them. */
const MAX_CHANGES = 100

/** What is compared first stays in its place, and the rest is compared between it. */
const LEVELS = [({ landmark }: Token) => !!landmark, hasWords, () => true]

/** The changes come in the order of the text. `lost` are the links that no words are left of. */
export function compare(old: Lines, next: Lines, links: LinkWords[]) {
  const kept = new Set<LinkWords>()
  const linkOf = ({ from }: Token) => links.find(link => link.from <= from && from < endOf(link))
  const [was, now] = [tokensOf(old), tokensOf(next)]
  const changes = withLink(compareTokens(was, now, old.text.length, 0), was, now)
  const lost = links.filter(link => !kept.has(link) && !link.isOpen)
  return { changes: changes.length > MAX_CHANGES ? join(changes) : changes, lost }

  function compareTokens(was: Token[], now: Token[], end: number, level: number): Change[] {
    if (!was.length && !now.length) return []
    const isCompared = LEVELS[level]
    if (!isCompared) return changeOf(was, now, end)
    const [wasAt, nowAt] = [was, now].map(tokens =>
      tokens.flatMap((token, index) => (isCompared(token) ? index : [])),
    ) as [number[], number[]]
    const pairs = pairsOfEqual(
      wasAt.map(index => keyOf(was[index]!)),
      nowAt.map(index => keyOf(now[index]!)),
    )
    const found: Change[] = []
    let [start, place] = [0, 0]
    for (const [one, other] of [...pairs, [wasAt.length, nowAt.length]] as [number, number][]) {
      const [stop, newStop] = [wasAt[one] ?? was.length, nowAt[other] ?? now.length]
      const gap = [was.slice(start, stop), now.slice(place, newStop)] as const
      const inner = compareTokens(...gap, was[stop]?.from ?? end, level + 1)
      found.push(...(isCompared === hasWords ? withLink(inner, ...gap) : inner))
      const same = was[stop]
      const link = same && (same.landmark || hasWords(same)) && linkOf(same)
      if (link) kept.add(link)
      ;[start, place] = [stop + 1, newStop + 1]
    }
    return found
  }

  /** New words that take the place of a link's words alone belong to it. */
  function withLink(changes: Change[], was: readonly Token[], now: readonly Token[]): Change[] {
    const [link, ...others] = new Set(was.filter(hasWords).map(linkOf))
    if (!link || others.length || !now.some(hasWords)) return changes
    kept.add(link)
    return changes.map(change => ({ ...change, link: link.mark }))
  }

  function changeOf(was: Token[], now: Token[], end: number): Change[] {
    const from = was[0]?.from ?? end
    const isLong = was.length * now.length > MAX_COMPARISONS
    if (isLong && !now.some(({ landmark }) => landmark)) {
      const text = now.map(({ text }) => text).join('')
      return differencesBetween(was, { from, text: old.text.slice(from, end) }, text).map(
        ({ from, to, text }) => ({ from, to, content: [text] }),
      )
    }
    const content = now.map(({ text, landmark }) => landmark ?? text)
    return [{ from, to: end, content: append([], content) }]
  }

  /** Makes one change of those between which neither a landmark nor a link stands. */
  function join(changes: Change[]): Change[] {
    const fixed = [...old.places, ...links].map(({ from }) => from)
    const joined: Change[] = []
    for (const next of changes) {
      const last = joined.at(-1)
      if (!last || last.link !== next.link || fixed.some(at => at >= last.from && at < next.to)) {
        joined.push({ ...next, content: [...next.content] })
        continue
      }
      append(last.content, [old.text.slice(last.to, next.from), ...next.content])
      last.to = next.to
    }
    return joined
  }
}

export const keyOf = ({ text, landmark }: Pick<Token, 'text' | 'landmark'>) =>
  landmark ? `\n${landmark.from}` : text

function append(content: Change['content'], more: Change['content']) {
  for (const one of more) {
    const last = content.at(-1)
    if (typeof one === 'string' && typeof last === 'string')
      content[content.length - 1] = last + one
    else content.push(one)
  }
  return content
}

function tokensOf({ text, places }: Lines): Token[] {
  const tokens: Token[] = []
  let at = 0
  const readTo = (end: number) => {
    if (end <= at) return
    for (const { segment, index } of WORDS.segment(text.slice(at, end)))
      tokens.push({ from: at + index, text: segment })
    at = end
  }
  for (const { from, to, landmark } of places) {
    readTo(from)
    if (landmark || to > from) tokens.push({ from: at, text: landmark?.text ?? '\n', landmark })
    at = Math.max(at, to)
  }
  readTo(text.length)
  return tokens
}
