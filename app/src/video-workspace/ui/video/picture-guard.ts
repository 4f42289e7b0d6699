/**
 * Receives what the frames with the film send. The film's own code runs there too, and its window messages could be so
 * large that reading one takes seconds. So none is read: the preview sends a port before that code runs, and keeps the
 * other end from it. Through it come the preview's reports, and what the user really does there.
 */

import { parseJson } from '../../../lib/values'
import type { VideoUserAct } from '../../shared/videoPreviewMessages'
import type { Workspace } from './session'
import { isEditingLocked } from './state'

export function createPictureGuard(workspace: Workspace) {
  const { elements } = workspace
  const known = new WeakSet<object>()
  /** How often the user has done each thing in the picture, less the reports that have already used it up. */
  const acts = new Map<VideoUserAct, number>()
  /** The element of the editor's own page that has got the focus since the user's last press in the picture. */
  let chosen: HTMLElement | undefined
  /** True while the frame has the focus although the user hasn't pressed in it. */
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

  /** Sends the report on as a message of the frame. Of a message that the film itself has sent, the data is dropped. */
  const passOn = (source: MessageEventSource, data?: unknown) =>
    dispatchEvent(Object.assign(new Event('message'), { source, data }))

  function takeAct(act: VideoUserAct) {
    acts.set(act, (acts.get(act) ?? 0) + 1)
    if (act === 'release') acts.delete('press')
    if (act === 'press') chosen = undefined
    if (act === 'press' || act === 'focus') isTaken = act === 'focus'
    takeBack()
  }

  /** Gives the focus back. The frame's report about it can come before or after the page itself loses the focus. */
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
      // A closing panel would return the focus to the picture, but only a press may bring the user there.
      frame.focus = () => {}
    },

    /** Whether the user has really done this. Each act counts for one report. */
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
          addEventListener('message', receive, { signal, capture: true }) // before the listeners that read messages
          addEventListener('focusin', enter, { signal })
          addEventListener('blur', () => setTimeout(takeBack), { signal }) // the frame gets the focus after this
          return () => stop.abort()
        },
      )
    },
  }
}
