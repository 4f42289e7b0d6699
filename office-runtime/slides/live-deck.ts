/** The deck that the user and agents edit together: its history, and what its page has yet to hear of. */
import { codedError } from '../../app/src/lib/coded-error'
import type { Fields } from '../../app/src/lib/values'
import { createHistory } from './history'
import type { Change, ModelState } from './model'
import { applyOperations, copyFrom, type Memory } from './operations'
import type { Presentation } from './read/presentation'
import type { SlideState } from './read/slide'

const LOCKS: Record<NonNullable<Presentation['lock']>, string> = {
  password: 'the presentation has a password to modify',
  signed: 'a change would break the digital signature',
}

export type LiveDeck = ReturnType<typeof createLiveDeck>

export function createLiveDeck(
  { slides: opened, lock, linkTargets }: Presentation,
  editable: boolean,
) {
  const history = createHistory({ slides: opened, slideId: '' }, (content, before) =>
    newLetters(content.slides, before.slides),
  )
  const slides = () => history.current().content.slides
  /** The revisions in which each slide, and the order, last changed. */
  const changedIn = new Map<string, number>()
  let reorderedIn = 0
  let revision = 0
  /** The last revision that didn't come from the page's own edits, such as an agent's. */
  let surprise = 0
  const memory: Memory = {}
  let lastBurst: string | undefined

  return {
    editable,
    slides,
    state,
    since,
    /** The slide and the shapes that the user has selected. */
    selection: { slide: 0, shapes: [] as string[], isComposing: false },
    keep: history.keep,

    copyText(message: Fields) {
      memory.copy = copyFrom(slides(), message)
    },

    editForPage(seen: unknown, ops: unknown, burst: string | undefined): Change {
      requireEditable()
      if (typeof seen !== 'number' || !(seen >= surprise && seen <= revision))
        throw codedError('stale')
      const before = slides()
      if (burst !== lastBurst) memory.look = undefined // he has done something else since
      lastBurst = burst
      try {
        const next = applyOperations(before, ops, memory)
        if (next.slides.some((slide, at) => slide !== before[at])) history.push(next, burst)
      } catch (error) {
        // The page has sent its next edits in the belief that this one would succeed, so these must be refused too.
        surprise = ++revision
        throw error
      }
      return announce(before)
    },

    /** Makes a step even if nothing changes. Otherwise the agent's undo would undo a step of the user. */
    editForAgent(ops: unknown): Change {
      requireEditable()
      const before = slides()
      const next = applyOperations(before, ops)
      history.push(next)
      return announce(before, next.slideId)
    },

    /** Undoes with -1 and redoes with 1. Nothing when there is no such step. */
    travel(by: -1 | 1): Change | undefined {
      if (!history.canMove(by)) return undefined
      const left = history.current().content
      history.move(by)
      memory.look = undefined
      if (!history.current().version) linkTargets.forget()
      return announce(left.slides, (by < 0 ? left : history.current().content).slideId)
    },
  }

  function state(): ModelState {
    const { version } = history.current()
    return { revision, version, canUndo: history.canMove(-1), canRedo: history.canMove(1) }
  }

  function since(seen: unknown): Change {
    const isNews = (when = 0) => when > (typeof seen === 'number' ? seen : 0)
    const views = slides().map(slide => slide.view)
    return {
      state: state(),
      slides: views.filter(view => isNews(changedIn.get(view.id))),
      ...(isNews(reorderedIn) && { order: views.map(view => view.id) }),
    }
  }

  /** `reveal` comes with every change but the page's own edits. */
  function announce(before: SlideState[], reveal?: string): Change {
    revision++
    if (reveal) surprise = revision
    const old = new Map(before.map(slide => [slide.view.id, slide]))
    for (const [at, { view, pieces }] of slides().entries()) {
      if (pieces !== old.get(view.id)!.pieces) changedIn.set(view.id, revision)
      if (view.id !== before[at]!.view.id) reorderedIn = revision
    }
    return { ...since(revision - 1), ...(reveal && { reveal }) }
  }

  function requireEditable() {
    if (!editable) throw codedError('readOnly', 'the deck is open as a preview')
    if (lock) throw codedError('readOnly', LOCKS[lock])
  }
}

/** Of the shapes that an edit has parsed again. */
function newLetters(slides: SlideState[], before: SlideState[]): number {
  const old = new Map(before.map(({ view, pieces }) => [view.id, pieces]))
  let letters = 0
  for (const { view, pieces } of slides) {
    const known = old.get(view.id)!
    if (pieces === known) continue
    for (const [at, { node }] of pieces.entries())
      if (node && node !== known[at]!.node) letters += node.source.length
  }
  return letters
}
