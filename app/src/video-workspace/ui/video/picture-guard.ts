/**
 * Receives what the frames with the film send. The film's own code runs there too, and its window messages could be so
 * large that reading one takes seconds. So none is read: the preview sends a port before that code runs, and keeps the
 * other end from it. Through it come the preview's reports, and what the user really does there.
 */

import { parseJson } from '../../../lib/values'
import { VIDEO_USER_ACTS, type VideoUserAct } from '../../shared/videoPreviewMessages'
import type { Session } from './session'
import { isAnswerDue, isEditingLocked, isNoteOpen } from './state'

/** A report counts only this long after what the user did for it. */
const ACT_MS = 2000
/** What the user types is told once the editor has agreed to the edit, which takes long on a busy machine. */
const INPUT_MS = 60_000
/** Who hasn't typed for this long has paused. */
const PAUSE_MS = 2000

interface Act {
  act: VideoUserAct
  /** What the user has put in. */
  text: string
  time: number
}

export type PictureGuard = ReturnType<typeof createPictureGuard>

export function createPictureGuard(session: Session) {
  const { elements } = session
  const known = new WeakSet<object>()
  /** What the user has done in the picture lately, without that which a report has already used up. */
  let acts: Act[] = []
  let lastKeyAt = 0
  /** When the user has last typed into a field of the editor itself, or begun to type in the picture. */
  let lastInputAt = 0
  /**
   * The preview tells what is typed only after the editor has found out whether the text can be changed. Acts don't age
   * meanwhile.
   */
  let waitingSince: number | undefined
  let waitedMs = 0

  function receive(event: MessageEvent) {
    const { source, ports } = event
    const isPassedOn = !ports
    const frames = [elements.frame, elements.indexFrame]
    if (isPassedOn || !source) return
    if (!frames.some(({ current }) => current?.contentWindow === source)) return
    event.stopImmediatePropagation()
    if (known.has(source)) passOn(source)
    known.add(source)
    const [port, proof] = ports
    if (!port || !proof) return
    // The film can send ports too, and load its page anew. Only the guard of the page that is there now gets this word.
    const word = crypto.randomUUID()
    proof.onmessage = ({ data }) => {
      if (data !== word) return passOn(source)
      if (source === elements.frame.current?.contentWindow) acts = []
      port.onmessage = ({ data }) => {
        if (data.startsWith('{')) return passOn(source, parseJson(data))
        const act = VIDEO_USER_ACTS.find(act => data.startsWith(`${act} `))
        if (act) takeAct(act, data.slice(act.length + 1))
        else passOn(source)
      }
    }
    ;(source as Window).postMessage(word, '*') // its origin is opaque
  }

  /** Sends the report on as a message of the frame. Of a message that the film itself has sent, the data is dropped. */
  const passOn = (source: MessageEventSource, data?: unknown) =>
    dispatchEvent(Object.assign(new Event('message'), { source, data }))

  function takeAct(act: VideoUserAct, text: string) {
    acts = acts.filter(done => isRecent(done) && !(act === 'release' && done.act === 'press'))
    acts.push({ act, text, time: clock() })
    if (act === 'key') lastKeyAt = Date.now()
    if (act === 'dblclick') lastInputAt = Date.now()
  }

  const clock = () => (waitingSince ?? performance.now()) - waitedMs

  /** A press lasts until the release: a drag can begin late. */
  const isRecent = ({ act, time }: Act) =>
    act === 'press' || clock() - time < (act === 'key' ? INPUT_MS : ACT_MS)

  /** Whether the user has double-clicked the picture, which has not reported yet what he has opened. */
  const isOpeningText = () => acts.some(done => done.act === 'dblclick' && isRecent(done))

  /** The user does something in the editor itself. What he has typed in the picture may still be on its way. */
  function leavePicture() {
    if (waitingSince === undefined) acts = acts.filter(({ act }) => act === 'key')
  }

  const focusNote = () => session.set({ selectionVersion: session.now.selectionVersion + 1 })

  return {
    focusNote,

    guardPicture() {
      const frame = elements.frame.current
      if (!frame) return
      frame.inert = isEditingLocked(session.now)
      // A closing panel would return the focus to the picture, but only a press may bring the user there.
      frame.focus = () => {}
    },

    /** Whether the user has really done this. Each act counts for one report. */
    hasActed(act: VideoUserAct): boolean {
      const at = acts.findIndex(done => done.act === act && isRecent(done))
      if (at < 0) return false
      acts.splice(at, 1)
      // On a slow machine the reports of several keys come long after the last one, each after the one before is handled.
      for (const more of acts) if (more.act === act) more.time = clock()
      return true
    },

    isOpeningText,

    /** When the user has last typed in the picture. */
    lastKeyAt: () => lastKeyAt,

    /** Whether the user types, in the picture or in a field of the editor. */
    isTyping: () => Date.now() - Math.max(lastKeyAt, lastInputAt) < PAUSE_MS,

    /** Whether the user has just begun to type in the picture, or typed there, and nothing has come of it yet. */
    mayBeTyping: () => isOpeningText() || acts.some(done => done.act === 'key' && isRecent(done)),

    /** Whether the user has put in what `fits`. Of his inputs, the first ones that suffice count for no other report. */
    hasPutIn(fits: (text: string) => boolean): boolean {
      const inputs = acts.filter(done => done.act === 'key' && isRecent(done))
      const areEnough = (count: number) =>
        count > 0 && fits(inputs.slice(0, count).reduce((all, { text }) => all + text, ''))
      if (!areEnough(inputs.length)) return false
      let [least, most] = [1, inputs.length]
      while (least < most) {
        const middle = Math.floor((least + most) / 2)
        if (areEnough(middle)) most = middle
        else least = middle + 1
      }
      const used = inputs.slice(0, least)
      acts = acts.filter(done => !used.includes(done))
      return true
    },

    watchPicture() {
      session.effect(
        () => [],
        () => {
          const stop = new AbortController()
          const { signal } = stop
          addEventListener('message', receive, { signal, capture: true }) // before the listeners that read messages
          addEventListener('pointerdown', leavePicture, { signal, capture: true })
          addEventListener('keydown', leavePicture, { signal, capture: true })
          const takeInput = () => {
            lastInputAt = Date.now()
          }
          addEventListener('input', takeInput, { signal, capture: true })
          return () => stop.abort()
        },
      )
      // A click moves the focus to the picture, and the field of the note that it opens takes it from there. But the picture
      // runs in another process: this page may hear of the click first, and the field would lose the focus again.
      session.effect(
        ({ selectionVersion }) => [selectionVersion],
        () => {
          if (!isNoteOpen(session.now) || document.activeElement === elements.frame.current) return
          // Taken back at once, the keyboard would stay there: Chromium is still moving it.
          const takeBack = () => void setTimeout(focusNote)
          addEventListener('blur', takeBack, { once: true })
          return () => removeEventListener('blur', takeBack)
        },
      )
      session.effect(
        now => [isAnswerDue(now)],
        () => {
          if (!isAnswerDue(session.now)) return
          const since = performance.now()
          waitingSince = since
          return () => {
            waitedMs += performance.now() - since
            waitingSince = undefined
          }
        },
      )
    },
  }
}
