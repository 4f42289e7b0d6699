/**
 * Typing into a text where it stands. A double click begins it at once, while the editor still asks what may be changed:
 * what is typed meanwhile is told once the editor has agreed, and what the user does next is told after it.
 */
import type { Designs } from './designs'
import { send } from './host'
import { beginVideoInlineText, readWrittenText, type VideoInlineText } from './inline-text'
import type { View } from './view'

interface Edit {
  id: string
  node: Element
  /** The field in the picture, while the user types. */
  field?: VideoInlineText
  /** What was typed last; undefined as long as nothing was. */
  words?: string
  isAnswered: boolean
  answer: PromiseWithResolvers<void>
}

export type Typing = ReturnType<typeof createTyping>

export function createTyping(
  view: View,
  designs: Designs,
  callbacks: { onChange(node: Element): void; onFinish(): void },
) {
  /** Each edit stays here until the editor has left it. */
  let edits: Edit[] = []

  const findOpen = () => edits.find(({ field }) => field)
  const isUntold = ({ words, isAnswered }: Edit) => words !== undefined && !isAnswered

  /** False for a node that holds more than text. */
  function begin(node: Element, id: string, isAnswered = false): boolean {
    const surface = view.currentSurface()
    if (!surface) return false
    // What was typed here a moment ago may still be missing in the editor's list.
    const isNewer = (edit: Edit) => edit.node === node && edit.words !== undefined
    designs.replayLocalDesigns(edits.filter(edit => isNewer(edit) || isUntold(edit)))
    const { frame } = view.player
    const initial = readWrittenText(node)
    const edit: Edit = { id, node, isAnswered, answer: Promise.withResolvers() }
    const { promise, resolve } = edit.answer
    if (isAnswered) resolve()
    edit.field = beginVideoInlineText(surface, node, {
      onChange(text, history) {
        if (text !== (edit.words ?? initial)) edit.words = text
        promise.then(() => send('inline-text', { text, history, requestId: id, frame }))
        callbacks.onChange(node)
      },
      onFinish(isDrawing) {
        edit.field = undefined
        promise.then(() => send('inline-end', { requestId: id, frame }))
        if (!isDrawing) callbacks.onFinish()
      },
      // A panel that opens for the preceding click may take the focus for a moment.
      outlastsWindow: () => !edit.isAnswered,
    })
    if (edit.field) edits.push(edit)
    return edit.field !== undefined
  }

  /** Ends the open edit without a report. */
  function cancel() {
    const open = findOpen()
    open?.field?.cancel()
    if (open) open.field = undefined
  }

  /** Forgets one edit, or all of them. */
  function forget(id?: string) {
    const isMeant = (edit: Edit) => id === undefined || edit.id === id
    for (const edit of edits.filter(isMeant)) {
      // The text may still be open in the editor: then it gets the last words that it hasn't been told.
      if (isUntold(edit)) edit.field?.finish()
      else if (edit.field) cancel()
      edit.answer.resolve()
    }
    edits = edits.filter(edit => !isMeant(edit))
  }

  return {
    cancel,
    forget,

    get node() {
      return findOpen()?.node
    },

    /** What was typed and the editor doesn't know yet. */
    untold: () => edits.filter(isUntold),

    /** Waits until the editor has been told all that was typed so far. */
    told() {
      findOpen()?.field?.tell()
      return edits.findLast(isUntold)?.answer.promise ?? Promise.resolve()
    },

    /** The user wants to type. Returns the name of the edit. */
    start(node: Element): string | undefined {
      const id = crypto.randomUUID()
      return begin(node, id) ? id : undefined
    },

    /** The editor agrees to what the user has started. False when there is no such edit. */
    accept(id: string): boolean {
      const edit = edits.find(edit => edit.id === id && !edit.isAnswered)
      if (!edit) return false
      edit.isAnswered = true
      edit.answer.resolve()
      if (!document.hasFocus()) edit.field?.finish()
      return true
    },

    /** Begins an edit that the editor has asked for. */
    startFor(id: string, node: Element): boolean {
      forget()
      return begin(node, id, true)
    },
  }
}
