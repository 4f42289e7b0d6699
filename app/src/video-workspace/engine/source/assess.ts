/**
 * Where a change of an element can be written: into its source, when the value stands there and the element is drawn
 * once; for the one instance, when it is drawn more often or the value comes from elsewhere; or nowhere, when the value
 * is animated. The editor asks before it offers a change, and the write goes the way that was found.
 */
import type { Node, ObjectExpression, ObjectProperty } from '@babel/types'
import {
  isSvgTextTag,
  type VideoDesignPatch,
  type VideoSourceInstance,
} from '../../shared/videoEdit'
import type { SourcePlace } from './places'
import {
  findBinding,
  findExport,
  isFunction,
  keyOf,
  resolveImport,
  type SourceFile,
} from './sources'
import { type Code, createTracer, isPlainBreak, type Origin } from './trace'

export type DesignKey = keyof VideoDesignPatch

/** Where the change can be written, or a reason, for the user, why it can't. */
export type Assessment = { to: 'source' | 'instance' } | { reason: string }

export interface Assessed {
  place: SourcePlace
  source: SourceFile
  assess(key: DesignKey): Assessment
}

const ANIMATED = '此属性由动画或程序计算，请使用批注修改'
const MOVING = '此位移动画请使用批注修改'
const RICH_TEXT = '组合文字请通过批注修改'
const UNSUPPORTED = '此内容不支持直接设计，请使用批注'

const MEDIA = new Set(['Picture', 'Clip', 'ExactClip'])
const WITHOUT_TEXT =
  /^(img|video|audio|input|canvas|iframe|hr|svg|path|rect|circle|ellipse|line|g|use|image)$/
/** Other properties that decide the same look. */
const RELATED: Partial<Record<DesignKey, string[]>> = {
  backgroundColor: ['background'],
  textDecorationLine: ['textDecoration'],
  WebkitTextStrokeWidth: ['WebkitTextStroke'],
  WebkitTextStrokeColor: ['WebkitTextStroke'],
  fontFamily: ['font'],
  fontWeight: ['font'],
  fontStyle: ['font'],
  fontSize: ['font'],
  lineHeight: ['font'],
}
/** What may stand between a component's function and an element that it draws no more than once. */
const PASSED_ONCE =
  /^(JSX(Element|Fragment|ExpressionContainer)|(Return|Block|If)Statement|(Parenthesized|Conditional|Logical|TSAs|TSSatisfies|TSNonNull)Expression)$/

/** Undefined when no element of the project has this name. */
export function findPlace({ sources }: Pick<Code, 'sources'>, sourceId: string) {
  for (const source of sources.values()) {
    const place = source.places.find(({ id }) => id === sourceId)
    if (place) return { place, source }
  }
}

/** The elements that lead to the instance, and its own. */
export const elementsOf = (code: Code, { path }: VideoSourceInstance): Set<Node> =>
  new Set(path.flatMap(({ sourceId }) => findPlace(code, sourceId)?.place.node ?? []))

export function assessPlace(
  code: Code,
  { place, source }: { place: SourcePlace; source: SourceFile },
  /** The scene's own module, when no other scene has it. */
  sceneModule: string | undefined,
  /** The values that other uses of its component get don't count for it. */
  instance: VideoSourceInstance,
): Assessed {
  const drawnBy = instance.path.length > 1 ? elementsOf(code, instance) : undefined
  const { property } = createTracer(code, undefined, drawnBy)
  const { node, parents, tag, isNative } = place
  const at = { node, parents, source }
  const isMedia = !isNative && isLatticeMedia()
  const isOnce = source.file === sceneModule && isDrawnOnce(code, place, source)

  return {
    place,
    source,
    assess(key) {
      if (!isNative && !isMedia) return { reason: UNSUPPORTED }
      if (key === 'text') return assessText()
      const names = [key, ...(RELATED[key] ?? [])]
      if (key === 'color' && isSvgTextTag(tag)) names.push('fill')
      // In SVG an attribute can set the same look as the style.
      const origins = names.flatMap(name => [property(at, ['style', name]), property(at, [name])])
      if (origins.includes('computed')) return { reason: key === 'translate' ? MOVING : ANIMATED }
      // A change that was made before the text got this fill names an original colour.
      const isFilled =
        key === 'color' && property(at, ['style', 'WebkitTextFillColor']) !== 'absent'
      const isOwn = isOnce && isWrittenHere(place, names) && !isFilled
      return { to: isOwn ? 'source' : 'instance' }
    },
  }

  function assessText(): Assessment {
    if (isMedia || WITHOUT_TEXT.test(tag)) return { reason: UNSUPPORTED }
    if (property(at, ['dangerouslySetInnerHTML']) !== 'absent') return { reason: RICH_TEXT }
    const origin: Origin = property(at, ['children'])
    if (origin === 'elements') return { reason: RICH_TEXT }
    if (origin === 'computed') return { reason: ANIMATED }
    const isHere =
      node.children.every(isLiteralText) && (node.children.length || origin === 'absent')
    return { to: isOnce && isHere ? 'source' : 'instance' }
  }

  function isLatticeMedia(): boolean {
    const binding = findBinding(tag, at)
    return binding?.kind === 'import' && binding.from === 'lattice' && MEDIA.has(binding.name)
  }
}

function isLiteralText(node: Node): boolean {
  if (node.type === 'JSXExpressionContainer')
    return /^(StringLiteral|NumericLiteral|JSXEmptyExpression)$/.test(node.expression.type)
  return node.type === 'JSXText' || isPlainBreak(node)
}

/** Whether the module's component draws the element itself, and only the film draws that component. */
function isDrawnOnce({ sources }: Code, { parents }: SourcePlace, source: SourceFile): boolean {
  const at = parents.findLastIndex(isFunction)
  const component = findExport(sources, source, 'default')?.value
  if (at < 0 || component?.node !== parents[at] || !isOwnFunction(parents[at - 1]!)) return false
  const between = parents.slice(at + 1)
  if (!between.every(node => PASSED_ONCE.test(node.type) && drawsChildrenOnce(node))) return false
  return ![...sources.values()].some(
    other =>
      other.tree.program.body.some(
        statement =>
          'source' in statement &&
          statement.source &&
          resolveImport(sources, other.file, statement.source.value) === source,
      ) ||
      other.loaded.some(from => resolveImport(sources, other.file, from) === source) ||
      (other === source && isUsedInside()),
  )

  function isOwnFunction(around: Node): boolean {
    return /^(Program|Export\w+Declaration|VariableDeclarator)$/.test(around.type)
  }

  /** Whether the module's own file draws the component as well, or hands it on. */
  function isUsedInside(): boolean {
    const holder = parents[at - 1]!
    const id = [parents[at]!, holder].flatMap(node => ('id' in node && node.id ? [node.id] : []))[0]
    const name = id && typeof id === 'object' && 'name' in id ? String(id.name) : ''
    return source.values.has(name) || source.places.some(({ tag }) => tag === name)
  }

  function drawsChildrenOnce(node: Node): boolean {
    if (node.type !== 'JSXElement') return true
    const { name } = node.openingElement
    if (name.type !== 'JSXIdentifier') return false
    if (/^[a-z]/.test(name.name)) return true
    const binding = findBinding(name.name, { node, parents, source })
    return binding?.kind === 'import' && binding.from === 'lattice'
  }
}

/** True when the style is written at the element and each of these is a literal in it, or absent. */
function isWrittenHere({ node }: SourcePlace, names: string[]): boolean {
  const { attributes } = node.openingElement
  if (attributes.some(attribute => attribute.type === 'JSXSpreadAttribute')) return false
  const style = styleOf(node)
  if (style === 'elsewhere') return false
  if (!style) return true
  return style.properties.every(property => {
    const name = property.type === 'ObjectProperty' ? keyOf(property) : undefined
    if (name === undefined) return false
    return !names.includes(name) || isLiteral((property as ObjectProperty).value)
  })
}

/** The object of the `style` attribute; undefined without one. */
export function styleOf(node: SourcePlace['node']): ObjectExpression | 'elsewhere' | undefined {
  for (const attribute of node.openingElement.attributes) {
    if (attribute.type !== 'JSXAttribute' || attribute.name.name !== 'style') continue
    let value: Node | null | undefined = attribute.value
    while (value && 'expression' in value && typeof value.expression === 'object')
      value = value.expression as Node
    return value?.type === 'ObjectExpression' ? value : 'elsewhere'
  }
}

function isLiteral(node: Node): boolean {
  if (node.type === 'UnaryExpression') return isLiteral(node.argument)
  if (node.type === 'TemplateLiteral') return !node.expressions.length
  return /^(String|Numeric)Literal$/.test(node.type)
}
