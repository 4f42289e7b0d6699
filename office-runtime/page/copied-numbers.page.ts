/**
 * Points that are copied in a Word file have their numbers in the plain text, as chats and notes need them. The HTML beside it
 * tells which they are: a slide or a cell has numbers or bullets of its own.
 */
export const COPIED_NUMBER = 'data-number'

export function withoutNumbers(text: string, html = ''): string {
  if (!html.includes(COPIED_NUMBER)) return text
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const numbers = Array.from(body.querySelectorAll(`[${COPIED_NUMBER}]`), item =>
    item.getAttribute(COPIED_NUMBER),
  )
  return text.replace(/[^\t\r\n]+/g, line => {
    const start = `${numbers[0]} `
    if (!`${line} `.startsWith(start)) return line
    numbers.shift()
    return line.slice(start.length)
  })
}
