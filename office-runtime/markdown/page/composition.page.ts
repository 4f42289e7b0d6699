/**
 * Input methods. Chromium writes what they compose into the page, and ProseMirror reads it from there. If the two put it
 * into different links, or see a different link, letters are left behind or the link is lost.
 */
import { DOMParser, DOMSerializer, type Mark, type MarkType } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { changeTargetsIn } from './link-address.page'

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
        compositionstart: view => prepare(view, link),
        compositionend: view => followAddress(view, link),
      },
    },
  })
}

/** During a composition marks can't change, so the selection goes before it, and the marks are set. */
function prepare(view: EditorView, link: MarkType) {
  // The input method may just have selected what it replaces. Chromium tells of that only later.
  document.dispatchEvent(new Event('selectionchange'))
  const { selection, storedMarks, tr } = view.state
  if (selection.ranges.length > 1) return // ProseMirror empties one of the selected cells
  if (!selection.empty) {
    // A typed letter replaces the selection, and is taken away again.
    const { $from } = tr.insertText('-').selection
    tr.delete($from.pos - 1, $from.pos).ensureMarks($from.marks())
    // What is left of an address is none yet.
    view.dispatch(tr.setMeta('composition', 0))
  } else if (storedMarks && !link.isInSet(selection.$from.nodeAfter?.marks ?? [])) {
    // The words behind an address that was typed anew are no part of it.
    view.dispatch(tr.removeStoredMark(link))
  }
}

/** A link that shows its address leads to the new one, once the marks can change again. */
function followAddress(view: EditorView, link: MarkType) {
  const start = view.state.selection.$from.start()
  setTimeout(() => {
    if (view.isDestroyed || view.composing) return // the next composition ends too
    const { doc, tr } = view.state
    const $start = doc.resolve(Math.min(start, doc.content.size))
    if (!$start.parent.isTextblock) return
    const how = { hasNewWords: true, isTyped: true }
    changeTargetsIn($start.parent, $start.start(), how, tr, ({ type }) => type === link)
    // As a part of the composition it is undone with it.
    if (tr.docChanged) view.dispatch(tr.setMeta('appendedTransaction', tr))
  })
}
