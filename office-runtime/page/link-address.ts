/**
 * Where the links of all text editors lead. One that shows its address follows its words while these are an address, and
 * leads to its own one otherwise.
 */

/** A part of a text in its order, and the link that it belongs to. */
export interface LinkedText<Link> {
  link: Link | undefined
  text: string
}

/** A link's words, and the text on either side as far as the next link. */
export interface LinkWords {
  words: string
  before: string
  after: string
}

export interface FoundLink<Link> extends LinkWords {
  link: Link
  /** Where its words begin in the whole text. */
  from: number
}

/** What is typed at the edge of a link lies outside it, so the letters that touch a link count as part of its address. */
const addressOf = (signs: string, whole: RegExp) => ({
  before: RegExp(`(?<![${signs}])[${signs}]*$`, 'u'),
  after: RegExp(`^[${signs}]*`, 'u'),
  whole,
})
/** Chinese has no blanks, so its letters beside an address are the sentence's. */
const LETTERS = '\\p{Script=Latin}\\d_'
/** It may stand between a name, as in "Web:", and the sentence's full stop. With "…" it is no whole address. */
const SITE = addressOf(
  `${LETTERS}~:/?#@!$&+,;=%.…-`,
  /^(?:[^\s/?.]*[:=](?!\/\/))?((?:(?:https?|ftp):\/\/|www\.)[^\s…]*[^\s….,;:!?])[.,;:!?]?$/i,
)
const MAIL = addressOf(
  `${LETTERS}%+@.'&-`,
  /^['.-]*(?:mailto:)?([\p{Script=Latin}\d_][\p{Script=Latin}\d_%+.'&-]*@[\p{Script=Latin}\d.-]+\.[a-z]{2,})(?:['.-]*|['-]\p{Script=Latin}+)$/iu,
)
const PHONE = {
  ...addressOf('+\\d()/.-', /^([+\d ()./-]{3,})$/),
  // It has blanks itself.
  after: /^[+\d()/.-]*(?: (?!24\/7|\d\d?:\d|\d\d?-\d\d? Uhr)\d[\d()/.-]*)*/,
}

const digitsOf = (number: string) => number.replace(/[^+\d]/g, '')

export function linksIn<Link>(texts: LinkedText<Link>[]): FoundLink<Link>[] {
  const links: FoundLink<Link>[] = []
  let [from, between] = [0, '']
  for (const { link, text } of texts) {
    const last = links.at(-1)
    if (link === undefined) {
      between += text
      if (last) last.after = between
    } else if (last?.link === link && !between) last.words += text
    else {
      links.push({ link, from, words: text, before: between, after: '' })
      between = ''
    }
    from += text.length
  }
  return links
}

/** Whether the link shows its whole address, so that a new one in its place is meant as one. */
export function showsAddress(link: LinkWords, address: string): boolean {
  const bareName = /^https?:\/\/(.*?)\/?$/i.exec(address)?.[1]
  const shown = addressIn(link, address)
  return shown ? withoutSlash(shown) === withoutSlash(address) : link.words === bareName
}

const withoutSlash = (address: string) => address.replace(/\/$/, '')

/** Where a link with this own address leads. One that was cut off at the end of a part still leads to the whole. */
export function targetOf(link: LinkWords, own: string): string {
  const shown = addressIn(link, own)
  const isCutOff = shown && own.startsWith(shown) && '/?#'.includes(own.charAt(shown.length))
  return !shown || isCutOff ? own : shown
}

/** The own address of a link that was saved with this target. One with letters missing may just be on its way out. */
export function ownAfterSave(target: string, own: string): string {
  let found = 0
  for (let at = 0; at < own.length; at++) if (own[at] === target[found]) found++
  return found === target.length ? own : target
}

function addressIn(link: LinkWords, own: string): string | undefined {
  const site = wholeIn(link, SITE)
  if (site) return /^www/i.test(site) ? (/^https?:\/\//i.exec(own)?.[0] ?? 'http://') + site : site
  const mail = wholeIn(link, MAIL)
  if (mail) return `mailto:${mail}`
  if (!/^tel:/i.test(own)) return undefined
  // Digits behind an unchanged number are no part of it.
  if (digitsOf(link.words) === digitsOf(own)) return own
  const number = digitsOf(wholeIn(link, PHONE) ?? '')
  // Of what a blank parts from the number, only a country code belongs to it.
  const code = /^[1-9]/.test(number) && /\+\d{1,3}(?= [\d()/.-]*$)/.exec(link.before)?.[0]
  return number && `tel:${code || ''}${number}`
}

const wholeIn = (link: LinkWords, { before, after, whole }: ReturnType<typeof addressOf>) =>
  whole.exec(before.exec(link.before)![0] + link.words + after.exec(link.after)![0])?.[1]
