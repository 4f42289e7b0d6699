/** An address as it may leave the computer: its query can hold signatures, ids and what the user typed. */
export function withoutQuery(url: string): string {
  return url.replace(/[?#].*/s, '')
}
