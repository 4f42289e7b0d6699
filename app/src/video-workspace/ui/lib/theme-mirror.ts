/**
 * Rules inside a shadow root can't see the class on the document element: this copies the resolved theme to the host's
 * `data-theme`. The returned function ends it.
 */
export function mirrorDocumentTheme(host: HTMLElement): () => void {
  const root = document.documentElement
  const copy = () => {
    host.dataset.theme = root.classList.contains('dark') ? 'dark' : 'light'
  }
  copy()
  const observer = new MutationObserver(copy)
  observer.observe(root, { attributes: true, attributeFilter: ['class'] })
  return () => observer.disconnect()
}
