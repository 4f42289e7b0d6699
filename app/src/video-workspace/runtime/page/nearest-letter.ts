/** Finds where in a text a selection ends whose mouse pointer has left the text. */

/** Whether transforms show the text elsewhere or in another size, but in horizontal lines. */
export function isShifted(surface: Element, text: Element): boolean {
  let isMoved = false
  for (let box = text; box !== surface; box = box.parentElement!) {
    const { translate, scale, rotate, transform, writingMode } = getComputedStyle(box)
    const { b, c, isIdentity } = new DOMMatrix(transform)
    if (rotate !== 'none' || b || c || writingMode !== 'horizontal-tb') return false
    isMoved ||= translate !== 'none' || scale !== 'none' || !isIdentity
  }
  return isMoved
}

/** In the line at the pointer's height. */
export function nearestLetter(text: Element, { clientX: x, clientY: y }: MouseEvent) {
  const content = document.createRange()
  content.selectNodeContents(text)
  const away = (at: number, from: number, to: number) => Math.max(from - at, 0, at - to)
  const [line] = [...content.getClientRects()].sort(
    (a, b) =>
      away(y, a.top, a.bottom) - away(y, b.top, b.bottom) ||
      away(x, a.left, a.right) - away(x, b.left, b.right),
  )
  if (!line) return
  const within = Math.min(Math.max(x, line.left + 0.5), line.right - 0.5)
  const letter = document.caretPositionFromPoint?.(within, (line.top + line.bottom) / 2)
  return letter && text.contains(letter.offsetNode) ? letter : undefined
}
