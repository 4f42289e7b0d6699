/**
 * A press or a key allows a page, for some seconds, to take the focus whenever it likes. A previewed page could use that
 * after the user has gone on to type beside it, so the time ends as soon as the page has handled the key, and a moment
 * after a press, as many pages open a file chooser or a full screen only then: by passing on a capability that the page
 * doesn't have. That ends it for all frames, so it must not wait until the user is elsewhere, where his next press may need
 * it. The function reaches the page's own world as text, so it uses nothing from outside.
 */
export function installLocalPreviewFocusGuard() {
  /** Nobody gets to a place beside the preview and presses there in this time. */
  const MOMENT_MS = 250
  // Kept for calls that the page can't intercept. Unlike a timer, such a signal can't be cleared.
  const post = window.postMessage.bind(window)
  const { call } = Function.prototype
  const keyOf = call.bind(Object.getOwnPropertyDescriptor(KeyboardEvent.prototype, 'key')!.get!)
  const pointerOf = call.bind(
    Object.getOwnPropertyDescriptor(PointerEvent.prototype, 'pointerType')!.get!,
  )
  const dataOf = call.bind(Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data')!.get!)
  const stop = call.bind(Event.prototype.stopImmediatePropagation)
  const signalAfter = AbortSignal.timeout.bind(AbortSignal)
  const listen = call.bind(EventTarget.prototype.addEventListener)
  /** Passing it on takes a message, which the page's own listeners must not get: many expect another kind of data. */
  const word = `${Math.random()}`
  addEventListener('message', event => dataOf(event) === word && stop(event), { capture: true })
  const end = () => {
    try {
      // Without a prototype, to which the page could add options that make the call fail.
      post(word, { __proto__: null, targetOrigin: '/', delegate: 'display-capture' } as object)
    } catch {
      // The time was over already.
    }
  }
  // A press becomes a click when it ends, on a touchscreen a moment later. Enter and the space bar click only after `keydown`.
  const isClickToCome = (event: Event) =>
    event.type === 'pointerdown' ||
    (event.type === 'pointerup'
      ? pointerOf(event) !== 'mouse'
      : event.type === 'keydown' && [' ', 'Enter'].includes(keyOf(event) as string))
  /** Of the last press or key. An earlier one would end what the second press of a double click allows. */
  let due: AbortSignal | undefined
  const types = ['pointerdown', 'pointerup', 'pointercancel', 'click', 'drop', 'keydown', 'keyup']
  for (const type of types) {
    const delay = type.startsWith('key') ? 0 : MOMENT_MS
    const endSoon = (event: Event) => {
      if (!event.isTrusted) return
      const signal = isClickToCome(event) ? undefined : signalAfter(delay)
      due = signal
      if (signal) listen(signal, 'abort', () => signal === due && end())
    }
    addEventListener(type, endSoon, { capture: true })
  }
}
