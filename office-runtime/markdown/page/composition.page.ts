/**
 * Input methods. Chromium writes what they compose into the page, and ProseMirror reads it from there. If the two put it
 * into different links, or see a different link, letters are left behind or the link is lost.
 */
import { DOMParser, DOMSerializer, type Mark, type MarkType } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

export function composeAroundLinks(link: MarkType): Plugin {
  const drawn = new WeakMap<Node, Mark>()
  const asDrawn = {
    tag: 'a',
    mark: link.name,
    getAttrs: (element: HTMLElement) => drawn.get(element)?.attrs ?? false,
  }
  return new Plugin({
    props: {
      markViews: {
        [link.name](mark) {
          const { dom } = DOMSerializer.renderSpec(document, link.spec.toDOM!(mark, true))
          const element = dom as HTMLElement
          // Chromium moves what is written at either end of an element with an address out of it.
          element.removeAttribute('href')
          element.role = 'link'
          drawn.set(element, mark)
          return { dom: element }
        },
      },
      domParser: new DOMParser(link.schema, [asDrawn, ...DOMParser.fromSchema(link.schema).rules]),
      handleDOMEvents: { compositionstart: view => prepare(view, link) },
    },
  })
}

/** During a composition marks can't change, so the selection goes before it, and the marks are set. */
function prepare(view: EditorView, link: MarkType) {
  const { selection, storedMarks, tr } = view.state
  if (selection.ranges.length > 1) return // ProseMirror empties one of the selected cells
  if (!selection.empty) {
    // A typed letter replaces the selection, and is taken away again.
    const { $from } = tr.insertText('-').selection
    view.dispatch(tr.delete($from.pos - 1, $from.pos).ensureMarks($from.marks()))
  } else if (storedMarks && !link.isInSet(selection.$from.nodeAfter?.marks ?? [])) {
    // The words behind an address that was typed anew are no part of it.
    view.dispatch(tr.removeStoredMark(link))
  }
}
