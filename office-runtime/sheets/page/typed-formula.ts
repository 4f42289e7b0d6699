/** A formula while it is typed, and where a click on a cell or an arrow key writes the cell's name into it. */
import { isSum, toHalfWidth } from './typed-numbers'

const BEFORE_OPERAND = /^=(.*[-+*/^&=<>,;:({])?\s*$/s
const AFTER_OPERAND = /^\s*([-+*/^&=<>,;:)}]|$)/

/**
 * As in Excel where an operand may stand, be it in place of a marked range. Elsewhere a click ends the typing. A double click
 * marks a single word, also where somebody only reads.
 */
export function isReferenceDue(text: string, start: number, end = start): boolean {
  const before = toFormula(text.slice(0, start))
  const after = toHalfWidth(text.slice(end))
  const isInText = before.split('"').length % 2 === 0
  const isWord = end > start && !text.slice(start, end).includes(':')
  // "+49 (30)" and "+/-" are none.
  const isFormula = /^[=＝]/.test(text) || isSum(`+0+${before.slice(1)}A1${after}`)
  return (
    isFormula && !isInText && !isWord && BEFORE_OPERAND.test(before) && AFTER_OPERAND.test(after)
  )
}

/** As Univer reads it. On a keypad a plus is nearer than the equals sign, and an input method writes full-width signs. */
export function toFormula(text: string): string {
  const parts = text.split(/("[^"]*"?|'[^']*'?)/)
  const plain = parts.map((part, at) => (at % 2 ? part : toHalfWidth(part))).join('')
  return plain.replace(/^\+/, '=')
}
