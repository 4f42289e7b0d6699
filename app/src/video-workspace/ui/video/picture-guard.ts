/**
 * The film's own code runs in the preview frame. There it can take the focus and report what nobody has done, but it
 * can't move the pointer: where that is tells what the user means.
 */
import type { Workspace } from './session'
import { isEditingLocked } from './state'

const FIELDS = 'input, textarea, [contenteditable]'

export function createPictureGuard(workspace: Workspace) {
  const { elements } = workspace
  /** The frame took the focus while the pointer was over it. */
  let hasUsersFocus = false
  /** The user has entered a field of the editor, or typed into it, and not moved the pointer since. */
  let isTyping = false
  /** The field that is losing the focus just now. */
  let leftField: HTMLElement | undefined
  /** The film has taken the focus by itself. */
  let isTaken = false

  /** The pointer passes through an inert frame to the canvas. */
  const isOver = () =>
    [elements.frame, elements.canvas].some(({ current }) => current?.matches(':hover') === true)
  const isField = (target: unknown): target is HTMLElement =>
    target instanceof HTMLElement && target.matches(FIELDS)
  const isElsewhere = () => isTyping || !isOver()

  /** What is typed into a field of the editor must not reach a film that takes the focus again and again. */
  function guardPicture() {
    const frame = elements.frame.current
    if (!frame) return
    const isGuarded = isField(document.activeElement) && isElsewhere()
    frame.inert = isEditingLocked(workspace.now) || isGuarded
  }

  /** A frame that is inert until the pointer moves misses a click of a pointer that has stood over it. */
  function forwardClick({ target, clientX, clientY }: MouseEvent) {
    const canvas = elements.canvas.current
    if (!canvas || target !== canvas) return
    const { left, top, width, height } = canvas.getBoundingClientRect()
    elements.frame.current?.focus()
    const place = { x: (clientX - left) / width, y: (clientY - top) / height }
    workspace.post({ type: 'probe-select', ...place })
  }

  const listeners: { [Name in keyof WindowEventMap]?: (event: WindowEventMap[Name]) => void } = {
    focusin: enter,
    focusout({ target }) {
      leftField = isField(target) ? target : undefined
      setTimeout(settle)
    },
    blur() {
      if (document.activeElement !== elements.frame.current) return
      hasUsersFocus = isOver()
      isTaken = isElsewhere()
    },
    keydown: enter,
    pointermove: release,
    pointerdown: release,
    click: forwardClick,
  }

  /** The frame hears that it is inert a little later than a film can take the focus. */
  function settle() {
    if (isTaken && leftField?.isConnected) leftField.focus({ preventScroll: true })
    isTaken = false
    leftField = undefined
    guardPicture()
  }

  function enter({ target }: Event) {
    isTyping = isField(target)
    guardPicture()
  }

  function release() {
    isTyping = false
    guardPicture()
  }

  return {
    guardPicture,

    isUserInPicture: () =>
      navigator.userActivation.isActive &&
      (isOver() || (hasUsersFocus && document.activeElement === elements.frame.current)),

    watchPictureFocus() {
      workspace.effect(
        () => [],
        () => {
          const stop = new AbortController()
          const options = { capture: true, signal: stop.signal }
          for (const [name, listener] of Object.entries(listeners))
            addEventListener(name, listener as EventListener, options)
          return () => stop.abort()
        },
      )
    },
  }
}
