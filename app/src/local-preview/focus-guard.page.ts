/**
 * A press or a key allows a page, for some seconds, to take the focus whenever it likes. A previewed page could use that
 * after the user has gone on to type beside it, so the time ends as soon as the page has handled the press or the key: by
 * passing on a capability that the page doesn't have. That ends it for all frames, so it must not wait until the user is
 * elsewhere, where his next press may need it. The function reaches the page's own world as text, so it uses nothing from
 * outside.
 */
export function installLocalPreviewFocusGuard() {
  // Kept for calls that the page can't intercept.
  const post = window.postMessage.bind(window)
  const { call } = Function.prototype
  const keyOf = call.bind(Object.getOwnPropertyDescriptor(KeyboardEvent.prototype, 'key')!.get!)
  const pointerOf = call.bind(
    Object.getOwnPropertyDescriptor(PointerEvent.prototype, 'pointerType')!.get!,
  )
  const { port1, port2 } = new MessageChannel()
  const endAfterHandlers = port2.postMessage.bind(port2)
  port1.onmessage = () => {
    try {
      post(undefined, { targetOrigin: '/', delegate: 'display-capture' } as object)
    } catch {
      // The time was over already.
    }
  }
  // A press becomes a click when it ends, on a touchscreen a moment later. Enter and the space bar click only after `keydown`.
  const isClickToCome = (event: Event) =>
    event.type === 'pointerup'
      ? pointerOf(event) !== 'mouse'
      : event.type === 'keydown' && [' ', 'Enter'].includes(keyOf(event) as string)
  for (const type of ['pointerup', 'pointercancel', 'click', 'drop', 'keydown', 'keyup']) {
    const end = (event: Event) => {
      if (event.isTrusted && !isClickToCome(event)) endAfterHandlers(undefined)
    }
    addEventListener(type, end, { capture: true })
  }
}
