/** Writes a formula in one line, such as 1/25 and 10³. Its mere digits would be other numbers. */
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import { textIn } from '../format/values'

const DIGITS = '0123456789+-−n'
const SCRIPTS = { '^': '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻ⁿ', _: '₀₁₂₃₄₅₆₇₈₉₊₋₋ₙ' }

type Part = (name: string) => string
type Sign = (name: string, usual: string) => string
const FORMS: Record<string, (part: Part, sign: Sign) => string> = {
  'm:f': part => `${inBrackets(part('num'))}/${inBrackets(part('den'))}`,
  'm:sSup': part => part('e') + script('^', part('sup')),
  'm:sSub': part => part('e') + script('_', part('sub')),
  'm:sSubSup': part => part('e') + script('_', part('sub')) + script('^', part('sup')),
  'm:rad': part => `${script('^', part('deg'))}√${inBrackets(part('e'))}`,
  'm:d': (part, sign) => sign('begChr', '(') + part('e') + sign('endChr', ')'),
  'm:nary': (part, sign) =>
    `${sign('chr', '∫')}${script('_', part('sub'))}${script('^', part('sup'))} ${part('e')}`,
  'm:func': part => `${part('fName')} ${part('e')}`,
}

export function formulaText(node: XmlNode): string {
  const form = FORMS[node.name]
  if (!form) return node.children.reduce(addPart, '') || textIn(node)
  const part: Part = name => childrenNamed(node, `m:${name}`).map(formulaText).join(', ')
  const sign: Sign = (name, usual) =>
    child(node, `${node.name}Pr`, `m:${name}`)?.attributes['m:val'] ?? usual
  return form(part, sign)
}

/** Two and a half are 2 1/2, not 21/2. */
const addPart = (line: string, part: XmlNode) =>
  line + (part.name === 'm:f' && /\d$/.test(line) ? ' ' : '') + formulaText(part)

const inBrackets = (text: string) => (/^[\p{L}\p{N}.,]*$/u.test(text) ? text : `(${text})`)

function script(sign: keyof typeof SCRIPTS, text: string): string {
  const letters = Array.from(text, letter => SCRIPTS[sign][DIGITS.indexOf(letter)])
  return letters.every(Boolean) ? letters.join('') : sign + inBrackets(text)
}
