/** A formula while it is typed, and where a click on a cell or an arrow key writes the cell's name into it. */
import { isSum, toHalfWidth } from './typed-numbers'

const BEFORE_OPERAND = /^=(.*[-+*/^&=<>,;:({])?\s*$/s
const AFTER_OPERAND = /^\s*([-+*/^&=<>,;:)}]|$)/

/** Where an operand may stand. */
export function isReferenceDue(text: string, caret: number): boolean {
  const before = toFormula(text.slice(0, caret))
  const after = toHalfWidth(text.slice(caret))
  const isInText = before.split('"').length % 2 === 0
  // "+49 (30)" and "+/-" are none.
  const isFormula = /^[=＝]/.test(text) || isSum(`+0+${before.slice(1)}A1${after}`)
  return isFormula && !isInText && BEFORE_OPERAND.test(before) && AFTER_OPERAND.test(after)
}

/** As Univer reads it. On a keypad a plus is nearer than the equals sign, and an input method writes full-width signs. */
export function toFormula(text: string): string {
  const parts = text.split(/("[^"]*"?|'[^']*'?)/)
  const plain = parts.map((part, at) => (at % 2 ? part : toHalfWidth(part))).join('')
  return plain.replace(/^\+/, '=')
}
