/**
 * Finds where the code has the words of a text, however far from its element: in a variable, in the data of a list, or in what
 * a component is given. A change is written there if nothing else in the film uses these words: whoever reworks the film then
 * works on the user's.
 */
import type { Node } from '@babel/types'
import type { VideoSourceInstance } from '../../shared/videoEdit'
import { findPlace } from './assess'
import { codeBehind, MOST_EXPRESSIONS, originsOf } from './origins'
import { literalText, walk } from './places'
import {
  findBinding,
  isFunction,
  type Located,
  readSource,
  resolveImport,
  type SourceFile,
  type Sources,
} from './sources'
import { type Code, createTracer, isPlainBreak } from './trace'

/** What a text is made of in the end. */
const END = /^((Array|Object|Unary|Binary)Expression|JSXText|\w+Literal)$/
/** They hand a value on. Whoever takes it is looked at himself. */
const HOLDER = /^(VariableDecl|Assignment|Rest|TS|Import|Export|Program|Directive)/
const WRAPPER = /^(JSXExpressionContainer|ParenthesizedExpression|TS(As|Satisfies|NonNull)\w+)$/
const VALUE = /^(Identifier|(Optional)?MemberExpression|JSXText|\w+Literal)$/

/** The file with the new words in it. Undefined if they can't be written there, or if more than this text would change. */
export function withOwnWords(
  code: Code,
  instance: VideoSourceInstance,
  text: string,
): SourceFile | undefined {
  const { path } = instance
  const { sourceId } = path.at(-1)!
  const origins = originsOf(code, instance)
  const values = codeBehind(code, sourceId, origins)
  const literals = values.filter(
    ({ node, path }) => !path.length && END.test(node.type) && wordsOf(node) !== '',
  )
  const children = findPlace(code, sourceId)?.place.node.children ?? []
  const parts = children.filter(part => !isPlainBreak(part) && wordsOf(part) !== '')
  const words = literals.map(({ node }) => wordsOf(node) ?? '')
  const around = (at: number) =>
    [words.slice(0, at).join(''), words.slice(at + 1).join('')] as const
  const at = words.findIndex((_, at) => {
    const [before, after] = around(at)
    const isLong = text.length >= before.length + after.length
    return isLong && text.startsWith(before) && text.endsWith(after)
  })
  const literal = literals[at]
  if (!literal || /[\r\n]/.test(text)) return
  // One for each part of the text, so that none is only what is shown otherwise.
  if (
    literals.length !== parts.length ||
    literals.some(({ node }) => literalText(node) === undefined)
  )
    return
  const isOfItem = origins.lists.every(
    ({ own }, at) =>
      path[at]!.key === undefined || (own && [...literal.parents, literal.node].includes(own.node)),
  )
  if (!isOfItem || usesOf(code)?.get(literal.node) !== 1 || isSharedBy(code, instance, literal))
    return
  const [before, after] = around(at)
  const own = text.slice(before.length, text.length - after.length)
  return own === words[at] ? literal.source : write(literal, own)
}

/** As the picture shows them. */
function wordsOf(node: Node): string | undefined {
  const text = literalText(node)
  if (node.type !== 'JSXText' || !text?.includes('\n')) return text
  const lines = text.split('\n').map((line, at, { length }) => {
    const start = at ? line.trimStart() : line
    return at < length - 1 ? start.trimEnd() : start
  })
  return lines.filter(line => line).join(' ')
}

function write({ node, parents, source }: Located, words: string): SourceFile | undefined {
  const isNumber = node.type === 'NumericLiteral'
  if (isNumber && String(Number(words)) !== words) return // something may calculate with it
  const value = isNumber ? words : JSON.stringify(words)
  const isMarkup = parents.at(-1)!.type === 'JSXElement'
  const isBare = value === `"${words}"` && !words.includes('&')
  const isPlain = !isMarkup || (node.type === 'StringLiteral' && isBare) // as an attribute's
  const { text, file, tree } = source
  const shift = text.length - tree.end! // data is read as a part of a script
  const [before, after] = [text.slice(0, node.start! + shift), text.slice(node.end! + shift)]
  return readSource(before + (isPlain ? value : `{${value}}`) + after, file)
}

/** By literal, how many places of the film's code use it. Undefined when there is too much to follow. */
const knownUses = new WeakMap<Sources, Map<Node, number> | undefined>()
function usesOf(code: Code): Map<Node, number> | undefined {
  if (knownUses.has(code.sources)) return knownUses.get(code.sources)
  const uses = new Map<Node, number>()
  let visited = 0
  function onVisit({ node }: Located, path: string[]) {
    if (++visited > MOST_EXPRESSIONS) throw new Error('These values are used in too many places')
    // A path inside of words is a part or another form of them. How long they are may follow them.
    if (!path.length || (path[0] !== 'length' && literalText(node) !== undefined))
      uses.set(node, (uses.get(node) ?? 0) + 1)
  }
  try {
    for (const source of code.sources.values())
      walk(source.tree.program, [], (node, parents) => {
        const at = { node, parents: [...parents], source }
        if (VALUE.test(node.type) && isUse(code, at)) createTracer(code, onVisit).trace(at)
      })
    knownUses.set(code.sources, uses)
  } catch {
    knownUses.set(code.sources, undefined)
  }
  return knownUses.get(code.sources)
}

/** Whether the film does something with this value here, and doesn't only hand it on. */
function isUse(code: Code, { node, parents, source }: Located): boolean {
  const at = parents.findLastIndex(({ type }) => !WRAPPER.test(type))
  const around = parents[at]!
  const inner = parents[at + 1] ?? node
  if ('computed' in around && around.computed && !('object' in around && around.object === inner))
    return true
  // What holds the value may be given to an element's style, or come out of a function.
  if (/^(Array|Object|Spread)/.test(around.type))
    return isUse(code, { node: around, parents: parents.slice(0, at), source })
  if (HOLDER.test(around.type) || /MemberExpression$/.test(around.type)) return false
  if (isFunction(around)) return around.body === inner
  if ('callee' in around && around.callee === inner)
    return !('property' in inner && /^(flatM|m)ap$/.test((inner.property as { name: string }).name))
  const isKey = around.type === 'JSXAttribute' && around.name.name === 'key'
  const isGiven = /^JSX(Spread)?Attribute$/.test(around.type)
  const element = parents[isGiven ? at - 2 : at]
  if (isKey || element?.type !== 'JSXElement') return true
  const { name } = element.openingElement
  if (name.type !== 'JSXIdentifier') return false
  const binding = findBinding(name.name, { node, parents, source })
  if (binding?.kind === 'import') return !resolveImport(code.sources, source.file, binding.from)
  return /^[a-z]/.test(name.name)
}

/** Whether the film draws the text once more with the same words, as it uses one of its components again. */
function isSharedBy(
  code: Code,
  { path }: VideoSourceInstance,
  { node: literal }: Located,
): boolean {
  const steps = path.map(({ sourceId }) => findPlace(code, sourceId)!)
  const own = steps.map(({ place }) => place.node)
  const { place, source } = steps.at(-1)!
  return steps.some(({ place: { parents }, source: file }) => {
    const at = parents.findIndex(isFunction)
    if (at < 0) return false
    const component = { node: parents[at]!, parents: parents.slice(0, at), source: file }
    const uses = createTracer(code)
      .usesOf(component)
      ?.map(({ node }) => node)
    const others = uses?.filter(node => !own.includes(node as never))
    if (!others?.length) return !others
    let isFound = false
    const drawnBy = new Set<Node>([...own.filter(node => !uses!.includes(node)), ...others])
    const { trace } = createTracer(code, ({ node }) => (isFound ||= node === literal), drawnBy)
    for (const node of place.node.children)
      trace({ node, parents: [...place.parents, place.node], source })
    return isFound
  })
}
