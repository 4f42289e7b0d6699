/**
 * Front matter, HTML, formulas, footnotes and definitions, shown as their source text. The text is their content, so
 * that agents and the selection toolbar read it, but the caret never enters them.
 */
import { Node } from '@tiptap/core'
import { Fragment, type Node as ModelNode, type Schema } from '@tiptap/pm/model'
import { carried } from './attributes.page'

const textOf = (element: { textContent: string | null }, schema: Schema) =>
  Fragment.from(element.textContent ? schema.text(element.textContent) : null)

export const SourceBlock = Node.create({
  name: 'sourceBlock',
  group: 'block',
  content: 'sourceText',
  atom: true,
  isolating: true,
  addAttributes: () => carried('kind'),
  parseHTML: () => [
    {
      tag: 'pre.source[data-kind]',
      priority: 60,
      getContent: (element, schema) =>
        Fragment.from(schema.node('sourceText', null, textOf(element, schema))),
    },
  ],
  renderHTML: ({ node, HTMLAttributes }) => [
    'pre',
    { ...HTMLAttributes, class: 'source' },
    node.textContent,
  ],
})

/** A level of its own, which keeps commands such as `setHeading` from taking the source for a paragraph. */
export const SourceText = Node.create({
  name: 'sourceText',
  content: 'text*',
  marks: '',
  code: true,
  renderHTML: () => ['pre', 0],
})

export const SourceInline = Node.create({
  name: 'sourceInline',
  group: 'inline',
  inline: true,
  content: 'text*',
  marks: '',
  atom: true,
  addAttributes: () => carried('kind'),
  parseHTML: () => [{ tag: 'span.source[data-kind]', getContent: textOf }],
  renderHTML: ({ node, HTMLAttributes }) => [
    'span',
    { ...HTMLAttributes, class: 'source' },
    node.textContent,
  ],
})

/** Source text that is pasted from another file arrives as code, unless the file can hold it. */
export function withoutForeignSource(
  content: Fragment,
  canHold: (node: ModelNode) => boolean,
): Fragment {
  const nodes = content.content.flatMap(node => {
    if (node.isLeaf) return node
    if (!('kind' in node.attrs)) return node.copy(withoutForeignSource(node.content, canHold))
    if (canHold(node)) return node
    const { schema } = node.type
    if (node.isBlock) return schema.node('codeBlock', null, textOf(node, schema))
    return node.textContent ? schema.text(node.textContent, [schema.mark('code')]) : []
  })
  return Fragment.fromArray(nodes)
}

const DEFINED_NOTE = /^\[\^([^\]]+)\]:/
const NOTE = /\[\^([^\]]+)\]/g

/** Footnotes from another file get new names where this file has other notes of their names. */
export function withOwnNotes(content: Fragment, doc: ModelNode): Fragment {
  const [own, pasted] = [notesIn(doc.content), notesIn(content)]
  const names = new Map<string, string>()
  let number = 0
  for (const [name, text] of pasted) {
    if ((own.get(name) ?? text) === text) continue
    do number++
    while (own.has(String(number)) || pasted.has(String(number)))
    names.set(name, String(number))
  }
  return names.size ? rename(content) : content

  function rename(nodes: Fragment): Fragment {
    const renamed = nodes.content.map(node => {
      if (node.attrs.kind !== 'footnote')
        return node.isText ? node : node.copy(rename(node.content))
      const text = node.textContent.replace(NOTE, (all, name) =>
        names.has(name.toLowerCase()) ? `[^${names.get(name.toLowerCase())}]` : all,
      )
      const holder = node.isBlock ? node.firstChild! : node
      const changed = holder.copy(textOf({ textContent: text }, node.type.schema))
      return node.isBlock ? node.copy(Fragment.from(changed)) : changed
    })
    return Fragment.fromArray(renamed)
  }
}

function notesIn(content: Fragment): Map<string, string> {
  const notes = new Map<string, string>()
  content.descendants(node => {
    const name = node.type.name === 'sourceBlock' && DEFINED_NOTE.exec(node.textContent)?.[1]
    if (name) notes.set(name.toLowerCase(), node.textContent)
    return !node.isTextblock
  })
  return notes
}
