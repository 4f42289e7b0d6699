/** Keeps the markers' positions up to date with every change, and puts them back with undo and redo. */
import { isHistoryTransaction, undoDepth } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { Plugin, type Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'
import { child } from '../../package/xml'
import type { Marker, Story } from '../model'
import { fieldStep } from '../read/reader'
import { annotationsAmong, annotationsDeletedBy } from './annotations'
import { findHomes, type Home, homesLeftBy } from './moved-text'

export type Markers = ReturnType<typeof trackMarkers>

interface Place {
  position: number
  /** It went with the text around it. */
  isGone?: boolean
  /** As `Marker.side`, once the text at the marker's place has been edited. */
  side?: Marker['side']
  /** Where it goes once its text is put in again. */
  home?: Home
}

export function trackMarkers({ markers, positions: first }: Story) {
  const opened: readonly Place[] = first.map(position => ({ position }))
  const byDocument = new WeakMap<Node, readonly Place[]>()
  const placesIn = (doc: Node) => byDocument.get(doc) ?? opened
  const annotations = annotationsAmong(markers)
  const formFields = formFieldsAmong(markers)
  const movable = [...annotations.map(({ indexes }) => indexes), ...bookmarksAmong(markers)].filter(
    group => group.every(index => markers[index]!.wrapper === null),
  )
  const positionsOf = (places: readonly Place[]) =>
    places.map(({ position, isGone }) => (isGone ? null : position))

  return {
    positionsIn: (doc: Node) => positionsOf(placesIn(doc)),
    positionsAfter: (change: Transaction) => positionsOf(placesAfter(change)),
    sideIn,

    /** Its state is the places at each depth of the history, whose plug-in must come first and forget nothing. */
    plugin: new Plugin<(readonly Place[])[]>({
      state: {
        init: () => [opened],
        apply(change, byDepth, _before, after) {
          if (!change.docChanged) return byDepth
          const depth = undoDepth(after)
          const next = isHistoryTransaction(change)
            ? byDepth
            : [...byDepth.slice(0, depth), placesAfter(change)]
          byDocument.set(change.doc, next[depth]!)
          return next
        },
      },
    }),
  }

  /** No marker ever passes the one before it, so every pair stays in order. Only moved text takes its own along. */
  function placesAfter(change: Transaction): Place[] {
    const { before, doc, mapping } = change
    const typed = typingOf(change)
    const places = placesIn(before)
    const positions = places.map(({ position }) => position)
    const deleted = annotationsDeletedBy(change, positions, annotations)
    const homes = homesLeftBy(change, positions, movable, deleted)
    const findHome = findHomes(change)
    const event = change.getMeta('uiEvent')
    // What can't follow its moved text stays in the file, where that text was.
    const isGone = (index: number) =>
      places[index]!.isGone ||
      (deleted.has(index) && event !== 'drop' && (event !== 'cut' || homes.has(index)))
    const after: Place[] = []
    let least = 0
    for (const index of inOrder(positions)) {
      const place = places[index]!
      const staysWithText = formFields.has(index) || isEndOfText(markers[index]!)
      const side = typed && staysWithText ? sideBeside(typed, index) : place.side
      const moved = mapping.map(place.position, typed && side ? side : markers[index]!.side)
      const home = homes.get(index) ?? place.home
      const newPosition = findHome(home)
      if (newPosition !== undefined) {
        after[index] = { position: newPosition }
      } else if (isGone(index)) {
        after[index] = { position: moved, home, isGone: true }
      } else {
        // Those in a replaced document go into the last paragraph of the new one, not behind it.
        const isBehindAll = place.position === before.content.size
        least = Math.max(least, isBehindAll ? moved : Math.min(moved, doc.content.size - 1))
        after[index] = { position: least, side, home }
      }
    }
    return after

    /** What is typed goes on where text was written or deleted, so that no word is torn. */
    function sideBeside({ from, to }: ReplaceStep, index: number): Place['side'] {
      const { position, side } = places[index]!
      if (position !== from && position !== to) return side
      if (from === to) return sideIn(before, index)
      return position === to ? 1 : -1
    }
  }

  /** 1 when the marker moves behind what is typed at its position, such as the end of a word before struck ones. */
  function sideIn(doc: Node, index: number): Marker['side'] {
    const { position, side } = placesIn(doc)[index]!
    const { node, side: own } = markers[index]!
    const end = formFields.get(index) ?? index
    // What is typed before a form's field is its label, unless the field has just been emptied.
    if (own > 0 && placesIn(doc)[end]!.position > position) return own
    if (side || !/^w:(del|moveFrom)$/.test(node.name)) return side ?? own
    const { nodeBefore, nodeAfter } = doc.resolve(position)
    const endsWord = /[\p{L}\p{N}]$/u.test(nodeBefore?.text ?? '')
    return endsWord && !/^[\p{L}\p{N}]/u.test(nodeAfter?.text ?? '') ? 1 : own
  }
}

/** The indexes of the markers as they stand in the document. */
const inOrder = (positions: number[]) =>
  [...positions.keys()].sort((a, b) => positions[a]! - positions[b]! || a - b)

function bookmarksAmong(markers: Marker[]): number[][] {
  const byId = new Map<string | undefined, number[]>()
  markers.forEach(({ node }, index) => {
    const id = node.attributes['w:id']
    if (/^w:bookmark(Start|End)$/.test(node.name)) byId.set(id, [...(byId.get(id) ?? []), index])
  })
  return [...byId.values()].filter(({ length }) => length === 2)
}

/** The step of a change that only writes or deletes within the text, as a key does. */
function typingOf({ steps: [step, second] }: Transaction): ReplaceStep | undefined {
  const isTyping =
    step instanceof ReplaceStep && !second && step.slice.content.firstChild?.isInline !== false
  return isTyping ? step : undefined
}

/** Not the beginning of a range, nor a field, which would replace the new words when it is updated. */
const isEndOfText = ({ side, node }: Marker) => side < 0 && node.name !== 'w:fldChar'

/** The indexes of all markers in a form's text fields, where people write, with that of the field's end. */
function formFieldsAmong(markers: Marker[]): Map<number, number> {
  const fields = new Map<number, number>()
  const open: number[] = []
  markers.forEach(({ node }, index) => {
    const step = fieldStep(node)
    if (step > 0) open.push(index)
    const start = step < 0 ? open.pop() : undefined
    if (start === undefined || !child(markers[start]!.node, 'w:ffData', 'w:textInput')) return
    for (let inner = start; inner <= index; inner++) fields.set(inner, index)
  })
  return fields
}
