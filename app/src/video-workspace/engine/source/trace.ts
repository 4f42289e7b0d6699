/**
 * Tells whether a value in a project's code stays the same for the whole film. Whatever comes out of a call or depends
 * on a condition may move with the frame, and a fixed value in its place would end that.
 */
import type { JSXElement, JSXOpeningElement, Node } from '@babel/types'
import {
  type Binding,
  findBinding,
  findExport,
  keyOf,
  type Located,
  resolveImport,
  type Sources,
} from './sources'

/** `elements`: other elements are drawn there. */
export type Origin = 'absent' | 'fixed' | 'elements' | 'computed'

export interface Code {
  sources: Sources
  /** The modules that draw scenes; their component gets `scene`, which is data. */
  sceneModules: Set<string>
}

const WORST: Origin[] = ['absent', 'fixed', 'elements', 'computed']
const MAX_DEPTH = 60

const worst = (origins: Origin[]): Origin =>
  WORST[Math.max(0, ...origins.map(origin => WORST.indexOf(origin)))]!

export function createTracer({ sources, sceneModules }: Code) {
  /** The value at the path inside what the node gives; "*" means any member. */
  function trace(at: Located, path: string[] = [], depth = 0): Origin {
    if (depth > MAX_DEPTH) return 'computed' // a component that draws itself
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
        return worst([
          'fixed',
          ...node.elements.map(part => (part ? go(part, path.slice(1)) : 'absent')),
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
      const file = resolveImport(sources, at.source.file, binding.from)
      const value = file && findExport(file, binding.name)
      return value ? trace(value, path, depth) : 'computed'
    }
    if (binding?.kind !== 'parameter') return 'computed'

    const { of, index, defaults } = binding
    const origins = defaults.map(node => trace({ ...of, node }, path, depth))
    return worst([argument(of, index, [...binding.path, ...path], depth), ...origins])
  }

  /** What a component gets as its properties, or the function of a list as its item. */
  function argument(of: Located, index: number, path: string[], depth: number): Origin {
    const caller = of.parents.at(-1)!
    if (caller.type === 'CallExpression') {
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
    const origins = uses.map(use => property(use, path, depth))
    const isScene =
      sceneModules.has(of.source.file) && findExport(of.source, 'default')?.node === of.node
    if (isScene) origins.push(path[0] === undefined || path[0] === 'scene' ? 'fixed' : 'absent')
    return worst(origins)
  }

  /** The elements that the component draws; undefined when it is used in a way that can't be followed. */
  function usesOf(component: Located): Located<JSXElement>[] | undefined {
    const uses: Located<JSXElement>[] = []
    for (const source of sources.values())
      for (const { node, parents, tag, isNative } of source.places) {
        if (isNative) continue
        const use = { node, parents, source }
        if (declarationOf(tag, use) === component.node) uses.push(use)
      }
    const { parents, node, source } = component
    const around = parents.at(-1)!
    const id = 'id' in node && node.id ? node.id : 'id' in around ? around.id : undefined
    const isTopLevel = parents.every(({ type }) =>
      /^(Program|Export\w+Declaration|VariableDeclar(ation|ator))$/.test(type),
    )
    const name = id && typeof id === 'object' && 'name' in id ? String(id.name) : ''
    if (isTopLevel && !source.values.has(name)) return uses
  }

  function declarationOf(tag: string, at: Located): Node | undefined {
    const binding = findBinding(tag, at)
    if (binding?.kind === 'function') return binding.value.node
    if (binding?.kind === 'value') return binding.value?.node
    if (binding?.kind !== 'import') return
    const file = resolveImport(sources, at.source.file, binding.from)
    return file && findExport(file, binding.name)?.node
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
