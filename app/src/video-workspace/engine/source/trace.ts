/**
 * Tells whether a value in a project's code stays the same for the whole film. Whatever comes out of a call or depends
 * on a condition may move with the frame, and a fixed value in its place would end that.
 */
import type { JSXElement, JSXOpeningElement, Node } from '@babel/types'
import { lazy } from '../../../lib/lazy'
import { groupBy } from '../../shared/groupBy'
import {
  type Binding,
  type Definition,
  definitionOf,
  filesBehind,
  findBinding,
  findExport,
  isWrapped,
  keyOf,
  type Located,
  namesExportedBy,
  resolveImport,
  type SourceFile,
  type Sources,
  topLevelNames,
  topOf,
} from './sources'

/** `elements`: other elements are drawn there. */
export type Origin = 'absent' | 'fixed' | 'elements' | 'computed'

export interface Code {
  sources: Sources
  /** The modules that draw scenes; their component gets `scene`, which is data. */
  sceneModules: Set<string>
}

/** Without files that neither a scene nor these others load, such as tests: they say nothing about the picture. */
export function codeOfFilm({ sources, sceneModules }: Code, others: string[] = []): Code {
  const files = filesBehind(sources, [...sceneModules, ...others])
  return { sources: new Map(Array.from(files, source => [source.file, source])), sceneModules }
}

/** The elements that draw a component; undefined when it is used in a way that can't be followed. */
type Uses = Located<JSXElement>[] | undefined

/** Each selection asks about the same sources. */
const usesIn = new WeakMap<Sources, Map<Node, Uses>>()

const WORST: Origin[] = ['absent', 'fixed', 'elements', 'computed']
const MAX_DEPTH = 200

const worst = (origins: Origin[]): Origin =>
  WORST[Math.max(0, ...origins.map(origin => WORST.indexOf(origin)))]!

/**
 * `onVisit` gets each expression that a traced value comes from, once. With `drawnBy`, components get only what these
 * elements give them, if any of these draws them.
 */
export function createTracer(
  { sources, sceneModules }: Code,
  onVisit?: (at: Located, path: string[]) => void,
  drawnBy?: ReadonlySet<Node>,
) {
  /** By path and node, so that nothing is looked at twice. */
  const known = new Map<string, Map<Node, Origin>>()
  const knownUses = usesIn.get(sources) ?? new Map<Node, Uses>()
  usesIn.set(sources, knownUses)

  /** Sought once for all components: a film may have hundreds. */
  const elementsByComponent = lazy(() => {
    const elements = [...sources.values()].flatMap(source =>
      source.places.filter(({ isNative }) => !isNative).map(place => ({ ...place, source })),
    )
    return groupBy(elements, element => {
      const [name, ...path] = element.tag.split('.')
      const binding = findBinding(name!, element)
      return componentOf(definitionOf(sources, element.file, binding, path))
    })
  })

  /** The value at the path inside what the node gives; "*" means any member. */
  function trace(at: Located, path: string[] = [], depth = 0): Origin {
    const key = path.join('\0')
    const origins = known.get(key) ?? new Map<Node, Origin>()
    known.set(key, origins)
    const before = origins.get(at.node)
    if (before) return before
    onVisit?.(at, path)
    origins.set(at.node, 'computed') // what depends on itself, such as a component that draws itself
    const origin = depth > MAX_DEPTH ? 'computed' : look(at, path, depth)
    origins.set(at.node, origin)
    return origin
  }

  function look(at: Located, path: string[], depth: number): Origin {
    const { node, parents, source } = at
    const below = [...parents, node]
    const go = (next: Node, rest = path) =>
      trace({ node: next, parents: below, source }, rest, depth + 1)

    switch (node.type) {
      case 'ParenthesizedExpression':
      case 'TSAsExpression':
      case 'TSSatisfiesExpression':
      case 'TSNonNullExpression':
      case 'JSXExpressionContainer':
        return go(node.expression)
      case 'JSXText':
      case 'StringLiteral':
      case 'NumericLiteral':
      case 'BooleanLiteral':
      case 'NullLiteral':
        return path.length ? 'absent' : 'fixed'
      case 'JSXEmptyExpression':
        return 'absent'
      case 'TemplateLiteral':
        return worst(['fixed', ...node.expressions.map(part => go(part, []))])
      case 'UnaryExpression':
        return go(node.argument, [])
      case 'BinaryExpression':
        return worst([go(node.left, []), go(node.right, [])])
      case 'ArrayExpression':
        // The length isn't one of the words, though it's as fixed as they are.
        return worst([
          'fixed',
          ...node.elements.map(part =>
            part ? go(part, path[0] === 'length' ? path : path.slice(1)) : 'absent',
          ),
        ])
      case 'SpreadElement':
        return go(node.argument, ['*', ...path])
      case 'ObjectExpression': {
        if (!path.length || path[0] === '*') {
          const parts = node.properties.map(part =>
            part.type === 'ObjectProperty' ? go(part.value, path.slice(1)) : 'computed',
          )
          return worst(['fixed', ...parts])
        }
        for (const part of node.properties.toReversed()) {
          if (part.type === 'SpreadElement') {
            const origin = go(part.argument)
            if (origin !== 'absent') return origin
          } else if (keyOf(part) === undefined) return 'computed'
          else if (keyOf(part) === path[0])
            return part.type === 'ObjectProperty' ? go(part.value, path.slice(1)) : 'computed'
        }
        return 'absent'
      }
      case 'OptionalMemberExpression':
      case 'MemberExpression': {
        const { property, computed, object } = node
        if (!computed && property.type === 'Identifier') return go(object, [property.name, ...path])
        if (property.type === 'StringLiteral' || property.type === 'NumericLiteral')
          return go(object, [String(property.value), ...path])
        return worst([go(property as Node, []), go(object, ['*', ...path])])
      }
      case 'JSXElement':
      case 'JSXFragment':
        return 'elements'
      case 'Identifier': {
        if (node.name === 'undefined') return 'absent'
        if (source.assigned.has(node.name)) return 'computed'
        return follow(findBinding(node.name, at), at, path, depth + 1)
      }
      default:
        return 'computed'
    }
  }

  function follow(
    binding: Binding | undefined,
    at: Located,
    path: string[],
    depth: number,
  ): Origin {
    if (binding?.kind === 'value') {
      const { value, defaults } = binding
      if (!value) return 'computed'
      const origins = defaults.map(node => trace({ ...value, node }, path, depth))
      return worst([trace(value, [...binding.path, ...path], depth), ...origins])
    }
    if (binding?.kind === 'import') {
      const found = definitionOf(sources, at.source.file, binding, path)
      return found ? trace(found.value, found.path, depth) : 'computed'
    }
    if (binding?.kind !== 'parameter') return 'computed'

    const { of, index, defaults } = binding
    const origins = defaults.map(node => trace({ ...of, node }, path, depth))
    return worst([argument(of, index, [...binding.path, ...path], depth), ...origins])
  }

  /** What a component gets as its properties, or the function of a list as its item. */
  function argument(of: Located, index: number, path: string[], depth: number): Origin {
    const caller = of.parents.at(-1)!
    if (caller.type === 'CallExpression' && !isWrapped(of)) {
      const { callee } = caller
      const isList =
        callee.type === 'MemberExpression' &&
        callee.property.type === 'Identifier' &&
        /^(map|flatMap)$/.test(callee.property.name)
      if (!isList || index > 1) return 'computed'
      if (index === 1) return 'fixed'
      const list = { node: callee.object, parents: of.parents.slice(0, -1), source: of.source }
      return trace(list, ['*', ...path], depth)
    }
    if (index > 0) return 'computed'
    const uses = usesOf(of)
    if (!uses) return 'computed'
    const isOfFilm = isScene(of.node)
    const own = uses.filter(({ node }) => drawnBy?.has(node))
    // An element may be handed on and drawn outside of its component: then any use may be the one.
    const isKnown = own.length || (drawnBy && isOfFilm)
    const origins = (isKnown ? own : uses).map(use => property(use, path, depth))
    if (isOfFilm) origins.push(path[0] === undefined || path[0] === 'scene' ? 'fixed' : 'absent')
    return worst(origins)
  }

  function isScene(component: Node): boolean {
    return [...sceneModules].some(file => {
      const source = sources.get(file)
      return source && componentOf(findExport(sources, source, 'default')) === component
    })
  }

  function usesOf({ node, parents, source }: Located): Uses {
    if (!knownUses.has(node)) {
      const isTopLevel = parents.every(
        ({ type }, at) =>
          /^(Program|Export\w+Declaration|VariableDeclar(ation|ator))$/.test(type) ||
          isWrapped({ node: parents[at + 1] ?? node, parents: parents.slice(0, at + 1), source }),
      )
      knownUses.set(node, isTopLevel ? findUses(node) : undefined)
    }
    return knownUses.get(node)
  }

  function findUses(component: Node): Uses {
    const all = [...sources.values()]
    if (all.some(source => handsOn(source, component))) return
    return elementsByComponent().get(component) ?? []
  }

  /** Whether the file may draw the component otherwise than by an element with its name. */
  function handsOn(source: SourceFile, component: Node): boolean {
    const exportsIt = (file: SourceFile | undefined) =>
      file !== undefined &&
      namesExportedBy(sources, file).some(
        name => componentOf(findExport(sources, file, name)) === component,
      )
    const { file, values, loaded } = source
    if (loaded.some(from => exportsIt(resolveImport(sources, file, from)))) return true
    return topLevelNames(source).some(name => {
      if (!values.has(name)) return false
      const binding = findBinding(name, topOf(source))
      return binding?.kind === 'import' && binding.name === '*'
        ? exportsIt(resolveImport(sources, file, binding.from))
        : componentOf(definitionOf(sources, file, binding)) === component
    })
  }

  /** The function that draws it, also inside `memo` and `forwardRef`. */
  function componentOf(definition: Definition | undefined): Node | undefined {
    if (!definition || definition.path.length) return
    const { node, parents, source } = definition.value
    const inner = node.type === 'CallExpression' ? node.arguments[0] : undefined
    const wrapped = inner && { node: inner, parents: [...parents, node], source }
    if (!wrapped || !isWrapped(wrapped)) return node
    if (inner.type !== 'Identifier') return componentOf({ value: wrapped, path: [] })
    const binding = findBinding(inner.name, wrapped)
    return componentOf(definitionOf(sources, source.file, binding))
  }

  /** A property that an element is given; the first step of the path is its name. */
  function property(at: Located<JSXElement>, path: string[], depth = 0): Origin {
    const { node, parents, source } = at
    const [name, ...rest] = path
    const opening: JSXOpeningElement = node.openingElement
    const inside = (next: Node) => ({ node: next, parents: [...parents, node], source })
    if (name === undefined || name === '*') return 'computed'
    if (name === 'children' && node.children.length)
      return worst(node.children.map(child => childOrigin(inside(child), depth)))
    for (const attribute of opening.attributes.toReversed()) {
      if (attribute.type === 'JSXSpreadAttribute') {
        const origin = trace(inside(attribute.argument), path.slice(0, 1), depth + 1)
        if (origin !== 'absent') return trace(inside(attribute.argument), path, depth + 1)
      } else if (attribute.name.name === name)
        return attribute.value ? trace(inside(attribute.value), rest, depth + 1) : 'fixed'
    }
    return 'absent'
  }

  /** A line break without attributes is part of a text. */
  function childOrigin(at: Located, depth: number): Origin {
    return isPlainBreak(at.node) ? 'fixed' : trace(at, [], depth + 1)
  }

  return { trace, property, usesOf }
}

export type Tracer = ReturnType<typeof createTracer>

export function isPlainBreak(node: Node): boolean {
  if (node.type !== 'JSXElement' || node.children.length) return false
  const { name, attributes } = node.openingElement
  return name.type === 'JSXIdentifier' && name.name === 'br' && !attributes.length
}

/** Whether it always holds more than text, so that no change of a text can be meant for it. */
export const holdsElements = ({ children }: JSXElement) =>
  children.some(
    part => part.type === 'JSXFragment' || (part.type === 'JSXElement' && !isPlainBreak(part)),
  )
