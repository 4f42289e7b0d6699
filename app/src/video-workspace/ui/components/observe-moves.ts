const EVERY_PERCENT = Array.from({ length: 101 }, (_, percent) => percent / 100)

/**
 * Tells when an element has moved, whatever moved it. The observer's frame is drawn closely around the element, so that
 * each move changes how much of it lies inside. Returns how to stop.
 */
export function observeMoves(element: Element, onMove: () => void): () => void {
  let observer: IntersectionObserver | undefined
  const watch = () => {
    observer?.disconnect()
    const { left, top, right, bottom } = element.getBoundingClientRect()
    const insets = [top, window.innerWidth - right, window.innerHeight - bottom, left]
    observer = new IntersectionObserver(
      entries => {
        const now = entries.at(-1)!.boundingClientRect
        // The observer may round to whole pixels.
        if (Math.abs(now.left - left) < 1 && Math.abs(now.top - top) < 1) return
        onMove()
        watch()
      },
      {
        rootMargin: insets.map(inset => `${-Math.floor(inset)}px`).join(' '),
        threshold: EVERY_PERCENT,
      },
    )
    observer.observe(element)
  }
  watch()
  return () => observer?.disconnect()
}
