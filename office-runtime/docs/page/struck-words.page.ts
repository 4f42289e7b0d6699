/**
 * Tracked deletions show in the text, but are no part of it. After a click on one, Backspace and Delete would take the letters
 * beside it, and so do nothing here.
 */
import { Plugin, type Selection } from '@tiptap/pm/state'

export function spareTextBesideStruck(): Plugin {
  let press: MouseEvent | undefined
  /** Which of the two keys do nothing, as long as the caret stays where the click has set it. */
  let spared: { selection: Selection; keys: string[] } | undefined
  return new Plugin({
    props: {
      handleDOMEvents: {
        mousedown(_, event) {
          press = event
          // ProseMirror would select the word beside them.
          if (event.detail === 2 && (event.target as Element).matches('del')) event.preventDefault()
        },
        click({ state: { selection } }, release) {
          const sides = [press ?? release, release].flatMap(sideInStruck)
          const keys = []
          if (sides.some(side => side >= 0)) keys.push('Backspace')
          if (sides.some(side => side <= 0)) keys.push('Delete')
          spared = selection.empty ? { selection, keys } : undefined
        },
      },
      handleKeyDown({ state: { selection } }, { key }) {
        if (/^(Arrow|Home|End|Page)/.test(key)) spared = undefined // the caret may stay where it is
        if (selection !== spared?.selection || !spared.keys.includes(key)) return false
        // A line without other words can go, also with a blank left in it.
        const { parent } = selection.$from
        return /\S/.test(parent.textBetween(0, parent.content.size, '', '*'))
      },
    },
  })
}

/** On struck words the mouse is before their first letter (-1), within them (0) or behind them (1). */
function sideInStruck({ x, y }: MouseEvent): number[] {
  const words = document.elementFromPoint(x, y)?.closest('del')
  const place = words && document.caretPositionFromPoint(x, y)
  if (!place) return []
  const range = document.createRange()
  range.selectNodeContents(words)
  return [range.comparePoint(place.offsetNode, place.offset)]
}
