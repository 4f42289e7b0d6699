/**
 * Input methods. Chromium writes what they compose into the page, and ProseMirror reads it from there. If the two put it
 * into different links, or see a different link, letters are left behind or the link is lost.
 */
import { DOMParser, DOMSerializer, type Mark, type MarkType } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { followAddressesIn } from './link-address.page'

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
      handleDOMEvents: {
        compositionstart: prepare,
        compositionend: view => followAddress(view, link),
      },
    },
  })
}

/** During a composition marks can't change, so the selection goes before it, and the marks are set. */
function prepare(view: EditorView) {
  // The input method may just have selected what it replaces. Chromium tells of that only later.
  document.dispatchEvent(new Event('selectionchange'))
  const { selection, tr } = view.state
  // With several ranges ProseMirror empties one of the selected cells.
  if (selection.empty || selection.ranges.length > 1) return
  // A typed letter replaces the selection, and is taken away again.
  const { $from } = tr.insertText('-').selection
  tr.delete($from.pos - 1, $from.pos).ensureMarks($from.marks())
  // A link that followed its words already now would clear the marks.
  view.dispatch(tr.setMeta('composition', 0))
}

/** A link that shows its address leads to the new one, once the marks can change again. */
function followAddress(view: EditorView, link: MarkType) {
  const start = view.state.selection.$from.start()
  setTimeout(() => {
    if (view.isDestroyed || view.composing) return // the next composition ends too
    const { doc, tr } = view.state
    const $start = doc.resolve(Math.min(start, doc.content.size))
    if (!$start.parent.isTextblock) return
    followAddressesIn($start.parent, $start.start(), tr, ({ type }) => type === link)
    // As a part of the composition it is undone with it.
    if (tr.docChanged) view.dispatch(tr.setMeta('appendedTransaction', tr))
  })
}
