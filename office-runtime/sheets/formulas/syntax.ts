/** A formula as a tree. Nothing is calculated from it, so it ignores the precedence of operators. */
import type { Range } from '../model'
import { parseRange } from '../read/address'
import { type Token, tokenize } from './tokens'

const MAX_DEPTH = 256
const ERROR = /^#(N\/A|DIV\/0!|NAME\?|NULL!|VALUE!|REF!|NUM!)$/

/** `sheet` is without quotes and "!". Names are in capitals. */
export type Term =
  | { kind: 'constant' | 'array'; text: string }
  | { kind: 'cells'; sheet?: string; range: Range; isFixed: boolean }
  | { kind: 'name'; sheet?: string; name: string }
  | { kind: 'table'; sheet?: string; name: string; items: string[] }
  | { kind: 'call'; name: string; operands: Term[] }
  /** Before each operand stands its operator, and perhaps a sign. */
  | { kind: 'operation'; operands: Term[]; operators: string[] }
  /** A span is A1:INDEX(…), a spill A1#, a union (A1,B2) and an intersection A:A 1:1. */
  | { kind: 'span' | 'union' | 'intersection' | 'spill'; operands: Term[] }

/** Takes a formula with its "="; nothing when it doesn't parse. */
export function parseFormula(formula: string): Term | undefined {
  try {
    return parseTokens(tokenize(formula.slice(1)))
  } catch {
    return undefined // a mistake in the formula
  }
}

/** The term and all within it. */
export function termsOf(term: Term): Term[] {
  return 'operands' in term ? [term, ...term.operands.flatMap(termsOf)] : [term]
}

/** Whether it can stand where Excel demands cells. */
export function mayBeReference(term: Term): boolean {
  if (term.kind === 'constant') return term.text === '#REF!'
  return term.kind !== 'operation' && term.kind !== 'array'
}

function parseTokens(all: Token[]): Term {
  const isBlank = (token?: Token) => token?.kind === 'space' && /^[ \r\n]+$/.test(token.text)
  const tokens = all.filter(token => !isBlank(token))
  const afterBlank = new Set(all.filter((_, index) => isBlank(all[index - 1])))
  let at = 0
  let depth = 0
  const skip = (text: string) => tokens[at]?.text === text && ++at > 0

  const whole = expression()
  demand(at === tokens.length)
  return whole

  function expression(): Term {
    demand(++depth < MAX_DEPTH)
    const operands: Term[] = []
    const operators: string[] = []
    let isPercent = false
    let operator = ''
    do {
      while (['-', '+'].includes(tokens[at]?.text ?? '')) operator += tokens[at++]!.text
      operators.push(operator)
      operands.push(references())
      while (skip('%')) isPercent = true
      operator = tokens[at]?.kind === 'operator' ? tokens[at++]!.text : ''
    } while (operator)
    depth--
    const isPlain = operators.join('') === '' && !isPercent
    return isPlain ? operands[0]! : { kind: 'operation', operands, operators }
  }

  function references(): Term {
    let term = operand()
    for (;;) {
      const next = tokens[at]
      const intersects = afterBlank.has(next!) && !['operator', 'sign'].includes(next!.kind)
      if (!intersects && !skip(':')) return term
      term = joined(intersects ? 'intersection' : 'span', [term, operand()])
    }
  }

  function operand(): Term {
    const { kind, text } = tokens[at++]!
    if (kind === 'call') return call(text.slice(0, -1).toUpperCase())
    if (text === '{') return array()
    if (text === '(') {
      const operands = [expression()]
      while (skip(',')) operands.push(expression())
      demand(skip(')'))
      return operands.length > 1 ? joined('union', operands) : operands[0]!
    }
    if (kind === 'sheet') {
      demand(text !== '!' && !afterBlank.has(tokens[at]!))
      return reference(tokens[at++]!, text.replace(/^'|'?!$/g, '').replaceAll("''", "'"))
    }
    // What was on a deleted sheet reads #REF!A1.
    if (text === '#REF!' && tokens[at]?.kind === 'reference') at++
    return isConstant({ kind, text }) ? { kind: 'constant', text } : reference({ kind, text })
  }

  function reference({ kind, text }: Token, sheet?: string): Term {
    if (text === '#REF!') return { kind: 'constant', text }
    const name = text.replace(/\[.*/s, '').toUpperCase()
    const range = kind === 'reference' && parseRange(text)
    demand(!!range || /^[\p{L}_\\][\p{L}\p{M}\p{N}_.\\?]*$/u.test(name))
    if (kind === 'table') return { kind, sheet, name, items: itemsOf(text) }
    const term: Term = range
      ? { kind: 'cells', sheet, range, isFixed: !/(^|:)\w|[a-z]\d/i.test(text) }
      : { kind: 'name', sheet, name }
    return skip('#') ? { kind: 'spill', operands: [term] } : term
  }

  function call(name: string): Term {
    demand(/^[\p{L}_]/u.test(name))
    const operands: Term[] = []
    do {
      if (skip(')')) continue
      do {
        const isLeftOut = [',', ')'].includes(tokens[at]!.text)
        operands.push(isLeftOut ? { kind: 'constant', text: '' } : expression())
      } while (skip(','))
      demand(skip(')'))
    } while (name === 'LAMBDA' && skip('('))
    return { kind: 'call', name, operands }
  }

  function array(): Term {
    const start = at - 1
    const widths = new Set<number>()
    do {
      let width = 0
      do {
        const isSigned = skip('-') || skip('+')
        demand(isSigned ? tokens[at]!.kind === 'number' : isConstant(tokens[at]!))
        at++
        width++
      } while (skip(','))
      widths.add(width)
    } while (skip(';'))
    demand(skip('}') && widths.size === 1)
    const texts = tokens.slice(start, at).map(token => token.text)
    return { kind: 'array', text: texts.join('') }
  }
}

/** A1:B2 becomes one range. */
function joined(kind: 'span' | 'union' | 'intersection', operands: Term[]): Term {
  demand(operands.every(mayBeReference))
  const [from, to] = operands
  if (kind !== 'span' || from?.kind !== 'cells' || to?.kind !== 'cells') return { kind, operands }
  if (to.sheet !== undefined && to.sheet !== from.sheet) return { kind, operands }
  const range = {
    startRow: Math.min(from.range.startRow, to.range.startRow),
    endRow: Math.max(from.range.endRow, to.range.endRow),
    startColumn: Math.min(from.range.startColumn, to.range.startColumn),
    endColumn: Math.max(from.range.endColumn, to.range.endColumn),
  }
  return { ...from, range, isFixed: from.isFixed && to.isFixed }
}

/** Sales[@[Net price]] gives "#THIS ROW" and "NET PRICE". */
function itemsOf(table: string): string[] {
  const [, own, inner = ''] = /\[(@?)(.*)\]$/s.exec(table)!
  const listed = /^\s*\[/.test(inner) ? inner.match(/(?<=\[)(?:'.|[^[\]'])*(?=\])/g)! : [inner]
  const items = listed.filter(Boolean).map(item => item.replace(/'(.)/g, '$1').toUpperCase())
  return own ? ['#THIS ROW', ...items] : items
}

function isConstant({ kind, text }: Token): boolean {
  if (kind === 'number') return Number(text) < 1e308
  return kind === 'text' || ERROR.test(text) || /^(TRUE|FALSE)$/i.test(text)
}

function demand(condition: boolean) {
  if (!condition) throw new SyntaxError("the formula doesn't parse")
}
