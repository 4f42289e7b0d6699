/**
 * Points that are copied in a Word file have their numbers in the plain text, as chats and notes need them. The HTML beside it
 * tells which they are: a slide or a cell has numbers or bullets of its own.
 */
export const COPIED_NUMBER = 'data-number'

/** So many letters behind the number tell a point from a line whose number was typed. The HTML can hold more than the text. */
const FIRST_LETTERS = 9

export function withoutNumbers(text: string, html = ''): string {
  if (!html.includes(COPIED_NUMBER)) return text
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const points = Array.from(body.querySelectorAll(`[${COPIED_NUMBER}]`), point => ({
    start: `${point.getAttribute(COPIED_NUMBER)} `,
    words: point.textContent,
  }))
  return text.replace(/[^\t\r\n]+/g, line => {
    const wordsAfter = (start: string) => line.slice(start.length)
    const at = points.findIndex(
      ({ start, words }) =>
        `${line} `.startsWith(start) && words.includes(wordsAfter(start).slice(0, FIRST_LETTERS)),
    )
    return at < 0 ? line : wordsAfter(points.splice(0, at + 1).at(-1)!.start)
  })
}
