/** The schema together with how its nodes and marks are drawn. */
import { Extension } from '@tiptap/core'
import { DOMSerializer, type Mark } from '@tiptap/pm/model'
import { MARKS, NODES } from '../schema'
import type { Drawing } from './drawing.page'

export function drawnSchema({ nodes, marks, nameOf }: Drawing) {
  // While an input method composes, ProseMirror parses the run's element again. If that gave no mark, it would replace
  // the whole run, and the caret and the bookmarks in it would move to its end.
  const drawn = new WeakMap<Node, Mark>()
  return [
    // For an agent whose edit would delete the object.
    Extension.create({ name: 'names', extendNodeSchema: () => ({ nameOf }) }),
    ...NODES.map(type =>
      nodes[type.name] ? type.extend({ renderHTML: ({ node }) => nodes[type.name]!(node) }) : type,
    ),
    ...MARKS.map(type =>
      type.extend({
        renderHTML({ mark }) {
          const { dom } = DOMSerializer.renderSpec(document, marks[type.name]!(mark))
          drawn.set(dom, mark)
          return dom
        },
        parseHTML: () => [
          {
            tag: 'span',
            getAttrs(element) {
              const mark = drawn.get(element)
              return mark?.type.name === type.name && mark.attrs
            },
          },
        ],
      }),
    ),
  ]
}
