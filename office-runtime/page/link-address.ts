/** Links that show where they lead. */

const SCHEME = /^((https?|ftp):\/\/|mailto:|tel:)/i
const WITH_SCHEME = /^(https?|ftp):\/\/\S+$/i
const MAIL_ADDRESS = /^[^\s@/:]+@[^\s@/]+\.[^\s@/]+$/
const PHONE_NUMBER = /^\+?[\d ()./-]{3,}$/
const SITE = /^[^\s@/:]+\.\p{L}{2,}(:\d+)?([/?#]\S*)?$/u

const withoutEnds = (address: string) => address.replace(SCHEME, '').replace(/\/$/, '')

/** Whether these words are the address, but for its scheme or a slash at its end. The name of a file is none. */
export const showsAddress = (words: string, address: string) =>
  words !== '' && SCHEME.test(address) && withoutEnds(words) === withoutEnds(address)

/** Where a link leads that shows these words in place of its own address. Nothing if they aren't an address. */
export function addressIn(words: string, own: string): string | undefined {
  const scheme = SCHEME.exec(own)?.[0].toLowerCase()
  if (WITH_SCHEME.test(words)) return words
  if (MAIL_ADDRESS.test(words.replace(/^mailto:/i, '')))
    return /^mailto:/i.test(words) ? words : `mailto:${words}`
  if (scheme === 'tel:' && PHONE_NUMBER.test(words)) return scheme + words.replace(/[^+\d]/g, '')
  if (SITE.test(words)) return (scheme?.startsWith('http') ? scheme : 'http://') + words
}
