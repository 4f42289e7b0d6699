/**
 * Links of pasted texts, and those in a text that an agent replaces as a whole. It sends the words alone, and seldom means
 * to delete a link.
 */
import { codedError } from '../../../app/src/lib/coded-error'
import { splitsCharacter } from '../../../app/src/lib/text-difference'
import { addressOf, type EditedParagraph, replace, type TextReplacement } from './text'

const LONGEST_NAME = 30
/** Of one pasted text. Further ones come as words. */
const MAX_LINKS = 200
/** Of Chinese each letter, since what is left of a sentence can be divided into other words. */
const WORD = /[[\p{L}\p{M}\p{N}]--\p{Ideographic}]+|\S/gv

interface Link {
  from: number
  to: number
  /** Of its runs: one for each look that its words have. */
  styles: unknown[]
}

/** Returns how to get a link for an address, which all runs of a pasted text share. */
export function linkMaker(addresses: Map<string, string>) {
  const links = new Map<string, string>()
  return (address: string): string | undefined => {
    if (!links.has(address) && links.size < MAX_LINKS) {
      const id = `link-${crypto.randomUUID()}`
      links.set(address, id)
      addresses.set(id, address)
    }
    return links.get(address)
  }
}

/** Returns the replacements with each link replaced within, as a whole or not at all. Throws if a link would be lost. */
export function keepLinks(
  paragraphs: EditedParagraph[],
  replacements: TextReplacement[],
  text: string,
): TextReplacement[] {
  const links = linksIn(paragraphs)
  if (!links.length) return replacements
  const old = paragraphs.map(one => one.text).join('\n')
  const aligned = replacements.map((one, at) => {
    const room = { from: replacements[at - 1]?.to ?? 0, to: replacements[at + 1]?.from ?? Infinity }
    return align(one, links, old, room)
  })
  if (onlyDeletesWords(text, old)) return aligned
  const lost = lostLinks(links, aligned, aligned.reduceRight(replace, paragraphs))
  if (!lost.length) return aligned
  const names = lost.map(({ from, to }) => {
    const name = old.slice(from, to)
    return `“${name.length > LONGEST_NAME ? `${name.slice(0, LONGEST_NAME)}…` : name}”`
  })
  throw codedError(
    'linked',
    `直接写入会删掉链接${names.join('、')}。要保留链接：先提交原文，只改链接里的文字，再改其余文字（链接里的文字保持不变）；` +
      '不要链接：先提交去掉这些文字的原文',
  )
}

/**
 * "our web site or" and "or" begin with the same letter, which alone would stay linked. So what reaches out of a link
 * takes in all of it.
 */
function align(
  { from, to, text }: TextReplacement,
  links: Link[],
  old: string,
  room: { from: number; to: number },
): TextReplacement {
  const first = links.find(link => link.from < from && from < link.to && link.to < to)
  if (first && first.from >= room.from) {
    text = old.slice(first.from, from) + text
    from = first.from
    while (text && text.at(-1) === old[to - 1] && !splitsCharacter(old, to - 1)) {
      text = text.slice(0, -1)
      to--
    }
  }
  const last = links.find(link => link.from < to && to < link.to && from < link.from)
  if (last && last.to <= room.to) {
    text += old.slice(to, last.to)
    to = last.to
    while (text && text[0] === old[from] && !splitsCharacter(old, from + 1)) {
      text = text.slice(1)
      from++
    }
  }
  return { from, to, text }
}

/** A link may go with all its words when nothing new takes their place. */
function lostLinks(links: Link[], replacements: TextReplacement[], after: EditedParagraph[]) {
  const left = new Set<unknown>(after.flatMap(({ inlines }) => inlines.map(one => one.style)))
  return links.filter(
    ({ from, to, styles }) =>
      !styles.some(style => left.has(style)) &&
      !replacements.some(one => !one.text && one.from <= from && one.to >= to),
  )
}

function linksIn(paragraphs: EditedParagraph[]): Link[] {
  const links: Link[] = []
  let end = 0
  for (const { inlines } of paragraphs) {
    let last = ''
    for (const { text, style } of inlines) {
      const [from, address] = [end, addressOf(style)]
      end += text.length
      if (address && address !== last) links.push({ from, to: end, styles: [style] })
      else if (address) Object.assign(links.at(-1)!, { to: end }).styles.push(style)
      last = address
    }
    end++
  }
  return links
}

function onlyDeletesWords(text: string, old: string): boolean {
  const words: string[] = old.match(WORD) ?? []
  let at = 0
  for (const word of text.match(WORD) ?? []) {
    at = words.indexOf(word, at) + 1
    if (!at) return false
  }
  return true
}
