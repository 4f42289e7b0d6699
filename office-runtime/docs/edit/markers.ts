/** Keeps the markers' positions up to date with every change, and puts them back with undo and redo. */
import { isHistoryTransaction, undoDepth } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { Plugin, type Transaction } from '@tiptap/pm/state'
import type { Story } from '../model'

export type Markers = ReturnType<typeof trackMarkers>

export function trackMarkers({ markers, positions: opened }: Story) {
  const byDocument = new WeakMap<Node, readonly number[]>()
  const positionsIn = (doc: Node) => byDocument.get(doc) ?? opened

  return {
    positionsIn,
    positionsAfter,

    /** Its state is the positions at each depth of the history, whose plug-in must come first and forget nothing. */
    plugin: new Plugin<(readonly number[])[]>({
      state: {
        init: () => [opened],
        apply(change, byDepth, _before, after) {
          if (!change.docChanged) return byDepth
          const depth = undoDepth(after)
          const next = isHistoryTransaction(change)
            ? byDepth
            : [...byDepth.slice(0, depth), positionsAfter(change)]
          byDocument.set(change.doc, next[depth]!)
          return next
        },
      },
    }),
  }

  /** No marker ever passes the one before it, so every pair stays in order. */
  function positionsAfter({ before, doc, mapping }: Transaction): number[] {
    let least = 0
    return positionsIn(before).map((position, index) => {
      const moved = mapping.map(position, markers[index]!.side)
      // Those in a replaced document go into the last paragraph of the new one, not behind it.
      const isBehindAll = position === before.content.size
      least = Math.max(least, isBehindAll ? moved : Math.min(moved, doc.content.size - 1))
      return least
    })
  }
}
