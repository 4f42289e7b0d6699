/**
 * The field in which an input method composes, if any. It has the focus: one that has lost it, because it was taken out
 * of the page, never tells that its composition has ended.
 */
export function watchComposition(options: { signal?: AbortSignal } = {}) {
  let field: EventTarget | null = null
  const listen = (type: string, note: (event: Event) => void) =>
    addEventListener(type, note, { ...options, capture: true })
  listen('compositionstart', ({ target }) => (field = target))
  listen('compositionend', () => (field = null))
  return () => (field === document.activeElement ? (field as HTMLElement | null) : null)
}
