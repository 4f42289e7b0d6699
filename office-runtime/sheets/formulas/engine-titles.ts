/**
 * In a formula the column "# sold" of a table reads T['# sold], and Univer's engine takes the apostrophe for the start
 * of a quoted name. So the engine knows such a column by a second title, without these characters.
 */
import { tokenize } from './tokens'

const ESCAPED = /'(['#[\]@])/g

/** The same formula, as the engine can read it. */
export function withEngineTitles(formula: string): string {
  if (!/'['#[\]@]/.test(formula)) return formula
  return tokenize(formula)
    .map(({ kind, text }) =>
      kind === 'table' ? text.replace(ESCAPED, (_, sign: string) => standIn(sign)) : text,
    )
    .join('')
}

export const engineTitle = (title: string) => title.replace(/['#[\]@]/g, standIn)

/** A character for private use. */
const standIn = (sign: string) => String.fromCodePoint(0xe000 + sign.codePointAt(0)!)
