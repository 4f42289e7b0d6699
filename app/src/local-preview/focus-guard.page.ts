/**
 * A press or a key allows a page, for some seconds, to take the focus whenever it likes. A previewed page could use that
 * after the user has gone on to type beside it, so the time ends as soon as the page loses the focus: by passing on a
 * capability that the page doesn't have. The function reaches the page's own world as text, so it uses nothing from outside.
 */
export function installLocalPreviewFocusGuard() {
  // Kept for calls that the page can't intercept.
  const post = window.postMessage.bind(window)
  const { call } = Function.prototype
  const targetOf = call.bind(Object.getOwnPropertyDescriptor(Event.prototype, 'target')!.get!)
  const leave = (event: FocusEvent) => {
    if (!event.isTrusted || targetOf(event) !== window) return
    try {
      post(undefined, { targetOrigin: '/', delegate: 'display-capture' } as object)
    } catch {
      // The time was over already.
    }
  }
  addEventListener('blur', leave, { capture: true })
}
