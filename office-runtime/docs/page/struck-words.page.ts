/** Tracked deletions show in the text, but are no part of it: after a click there Backspace and Delete would reach over them. */
import { Plugin, type Selection } from '@tiptap/pm/state'

export function spareTextBehindStruck(): Plugin {
  let press: MouseEvent | undefined
  /** By the caret that a click has set: whether the mouse was before (-1), on (0) or behind (1) the struck words there. */
  const sides = new WeakMap<Selection, number[]>()
  return new Plugin({
    props: {
      handleDOMEvents: {
        mousedown(_, event) {
          press = event
          // ProseMirror would select the word beside them.
          if (event.detail === 2 && (event.target as Element).matches('del')) event.preventDefault()
        },
        click(view, release) {
          const { empty, from } = view.state.selection
          const range = document.createRange()
          const found = [...view.dom.querySelectorAll('del')].flatMap(words => {
            if (!empty || view.posAtDOM(words, 0) !== from) return []
            range.selectNodeContents(words)
            return [press ?? release, release].map(({ x, y }) => {
              const place = document.caretPositionFromPoint(x, y)
              return place ? range.comparePoint(place.offsetNode, place.offset) : 0
            })
          })
          sides.set(view.state.selection, found)
        },
      },
      handleKeyDown({ state: { selection } }, { key }) {
        if (/^(Arrow|Home|End|Page)/.test(key)) sides.delete(selection) // it may stay where it is
        const found = sides.get(selection) ?? []
        if (key === 'Delete') return Math.min(...found) <= 0
        return key === 'Backspace' && Math.max(...found) >= 0
      },
    },
  })
}
