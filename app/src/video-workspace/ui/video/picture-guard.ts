/**
 * What comes out of the frames that show the film. Its own code runs there and can send window messages of any size, which
 * would take seconds to read. So none is read: the page in the frame hands over a port before that code runs, and keeps the
 * other end from it. Through the port come the frame's reports, and what the user really does there.
 */

import { parseJson } from '../../../lib/values'
import type { VideoUserAct } from '../../shared/videoPreviewMessages'
import type { Workspace } from './session'
import { isEditingLocked } from './state'

export function createPictureGuard(workspace: Workspace) {
  const { elements } = workspace
  const known = new WeakSet<object>()
  /** What the user has done in the picture, less what has been reported of it. */
  const acts = new Map<VideoUserAct, number>()
  /** What the user has chosen in the editor's own page since he was in the picture. */
  let chosen: HTMLElement | undefined
  /** The frame has the focus without a press in it. */
  let isTaken = false

  function receive(event: MessageEvent) {
    const { source, ports } = event
    const isPassedOn = !ports
    const frames = [elements.frame, elements.indexFrame]
    if (isPassedOn || !source) return
    if (!frames.some(({ current }) => current?.contentWindow === source)) return
    event.stopImmediatePropagation()
    if (known.has(source)) return passOn(source)
    known.add(source)
    if (source === elements.frame.current?.contentWindow) acts.clear()
    ports[0]!.onmessage = ({ data }) => {
      if (data.startsWith('{')) passOn(source, parseJson(data))
      else takeAct(data)
    }
  }

  /** As a message of the frame; one that the film has sent by itself comes without its data. */
  const passOn = (source: MessageEventSource, data?: unknown) =>
    dispatchEvent(Object.assign(new Event('message'), { source, data }))

  function takeAct(act: VideoUserAct) {
    acts.set(act, (acts.get(act) ?? 0) + 1)
    if (act === 'release') acts.delete('press')
    if (act === 'press') chosen = undefined
    if (act === 'press' || act === 'focus') isTaken = act === 'focus'
    takeBack()
  }

  /** The frame tells of the focus sooner or later than the page loses it. */
  function takeBack() {
    const frame = elements.frame.current
    if (!isTaken || document.activeElement !== frame) return
    isTaken = false
    if (chosen?.isConnected) chosen.focus({ preventScroll: true })
    else frame?.blur()
  }

  function enter({ target }: Event) {
    if (target instanceof HTMLElement && target !== elements.frame.current) chosen = target
  }

  return {
    guardPicture() {
      const frame = elements.frame.current
      if (!frame) return
      frame.inert = isEditingLocked(workspace.now)
      // A panel that closes gives the focus back to where it was, but only a press brings the user into the picture.
      frame.focus = () => {}
    },

    /** Each time it is asked, the user must have done it once more. */
    hasActed(act: VideoUserAct): boolean {
      const count = acts.get(act) ?? 0
      if (count) acts.set(act, count - 1)
      return count > 0
    },

    watchPicture() {
      workspace.effect(
        () => [],
        () => {
          const stop = new AbortController()
          const { signal } = stop
          addEventListener('message', receive, { signal, capture: true }) // before those that read
          addEventListener('focusin', enter, { signal })
          addEventListener('blur', () => setTimeout(takeBack), { signal }) // first the frame has to have it
          return () => stop.abort()
        },
      )
    },
  }
}
