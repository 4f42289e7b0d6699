/**
 * Receives what the frames with the film send. The film's own code runs there too, and its window messages could be so
 * large that reading one takes seconds. So none is read: the preview sends a port before that code runs, and keeps the
 * other end from it. Through it come the preview's reports, and what the user really does there.
 */

import { parseJson } from '../../../lib/values'
import { VIDEO_USER_ACTS, type VideoUserAct } from '../../shared/videoPreviewMessages'
import { isAnswerDue } from './inline-text'
import type { Workspace } from './session'
import { isEditingLocked } from './state'

/** A report counts only this long after what the user did for it. */
const ACT_MS = 2000
/** The film is stopped when it takes the focus more often within this time. */
const MOST_TAKINGS = 5
const TAKINGS_MS = 5000
/** While the user types in the editor, each may cost him a letter. */
const MOST_WHILE_TYPING = 2
const TYPING_MS = 2000
const GRASPING = '视频画面不停地抢占键盘输入，预览已停止。请让 Agent 修改视频，改好后会自动显示'

export function createPictureGuard(workspace: Workspace) {
  const { elements } = workspace
  const known = new WeakSet<object>()
  /** What the user has done in the picture lately, without that which a report has already used up. */
  let acts: { act: VideoUserAct; time: number }[] = []
  /**
   * The preview tells what is typed only after the editor has found out whether the text can be changed. Acts don't age
   * meanwhile.
   */
  let waitingSince: number | undefined
  let waitedMs = 0
  /** The element of the editor's own page that has got the focus since the user's last press in the picture. */
  let chosen: HTMLElement | undefined
  /** True while the frame has the focus although the user hasn't pressed in it. */
  let isTaken = false
  /** When the film has lately taken the focus from the user. */
  let takings: number[] = []
  let takingsWhileTyping = 0
  let lastKey = Number.NEGATIVE_INFINITY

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
        if (data.startsWith('{')) passOn(source, parseJson(data))
        else if (VIDEO_USER_ACTS.includes(data)) takeAct(data)
        else passOn(source)
      }
    }
    ;(source as Window).postMessage(word, '*') // its origin is opaque
  }

  /** Sends the report on as a message of the frame. Of a message that the film itself has sent, the data is dropped. */
  const passOn = (source: MessageEventSource, data?: unknown) =>
    dispatchEvent(Object.assign(new Event('message'), { source, data }))

  function takeAct(act: VideoUserAct) {
    acts = acts.filter(done => isRecent(done) && !(act === 'release' && done.act === 'press'))
    acts.push({ act, time: clock() })
    if (act === 'press') chosen = undefined
    if (act === 'press' || act === 'focus') isTaken = act === 'focus'
    takeBack()
  }

  const clock = () => (waitingSince ?? performance.now()) - waitedMs

  /** A press lasts until the release: a drag can begin late. */
  const isRecent = ({ act, time }: (typeof acts)[number]) =>
    act === 'press' || clock() - time < ACT_MS

  /** The user does something in the editor itself. What he has typed in the picture may still be on its way. */
  function leavePicture({ key }: Partial<KeyboardEvent>) {
    // With Tab it is the user who moves the focus into the picture.
    if (key === 'Tab') takings = []
    else if (key) lastKey = performance.now()
    if (waitingSince === undefined) acts = acts.filter(({ act }) => act === 'key')
  }

  /** Gives the focus back. The frame's report about it can come before or after the page itself loses the focus. */
  function takeBack() {
    const frame = elements.frame.current
    if (!isTaken || document.activeElement !== frame) return
    isTaken = false
    if (chosen?.isConnected) chosen.focus({ preventScroll: true })
    else frame?.blur()
    const now = performance.now()
    takings = [...takings.filter(time => now - time < TAKINGS_MS), now]
    if (now - lastKey < TYPING_MS) takingsWhileTyping++
    if (takings.length > MOST_TAKINGS || takingsWhileTyping > MOST_WHILE_TYPING) {
      takingsWhileTyping = 0
      workspace.stopFilm(GRASPING)
    }
  }

  function enter({ target }: Event) {
    if (target instanceof HTMLElement && target !== elements.frame.current) chosen = target
  }

  return {
    guardPicture() {
      const frame = elements.frame.current
      if (!frame) return
      frame.inert = isEditingLocked(workspace.now)
      // A closing panel would return the focus to the picture, but only a press may bring the user there.
      frame.focus = () => {}
    },

    /** Whether the user has really done this. Each act counts for one report. */
    hasActed(act: VideoUserAct): boolean {
      const at = acts.findIndex(done => done.act === act && isRecent(done))
      if (at >= 0) acts.splice(at, 1)
      return at >= 0
    },

    watchPicture() {
      workspace.effect(
        () => [],
        () => {
          const stop = new AbortController()
          const { signal } = stop
          addEventListener('message', receive, { signal, capture: true }) // before the listeners that read messages
          addEventListener('focusin', enter, { signal })
          addEventListener('pointerdown', leavePicture, { signal, capture: true })
          addEventListener('keydown', leavePicture, { signal, capture: true })
          addEventListener('blur', () => setTimeout(takeBack), { signal }) // the frame gets the focus after this
          return () => stop.abort()
        },
      )
      workspace.effect(
        now => [isAnswerDue(now)],
        () => {
          if (!isAnswerDue(workspace.now)) return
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
