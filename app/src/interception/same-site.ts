/** Whether two addresses belong to one site, as the SameSite rule for cookies means it. */

/** Such as "co.uk", below which anybody can register a domain. */
const SITE = /[^.]+\.(?:(?:com?|net|org|gov|edu|ac)\.[a-z]{2}|[^.]+)$/

/** Always false for "null", the origin of a sandboxed frame. */
export function isSameSite(one: string, other: string): boolean {
  const [host, otherHost] = [URL.parse(one)?.hostname, URL.parse(other)?.hostname]
  if (!host || !otherHost) return false
  return host === otherHost || (hasDomain(host) && siteOf(host) === siteOf(otherHost))
}

/** An IP address has none. */
const hasDomain = (host: string) => /[a-z][^.]*$/.test(host) && !host.startsWith('[')

const siteOf = (host: string) => SITE.exec(host)?.[0] ?? host
