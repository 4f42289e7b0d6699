/** The slide show. While `.slideshow` is in the page, the client lets the view fill the whole window. */
import { html } from '../../page/dom.page'
import { host } from '../../page/setting.page'
import type { DeckCopy } from './deck.page'
import { createSlideView } from './draw/slide.page'
import { LABELS } from './labels.page'

const STEPS: Record<string, number> = {
  ArrowRight: 1,
  ArrowDown: 1,
  PageDown: 1,
  ' ': 1,
  Enter: 1,
  ArrowLeft: -1,
  ArrowUp: -1,
  PageUp: -1,
  Backspace: -1,
}

/** `onEnd` gets the slide that was shown last, and whether the user has paged. */
export function createSlideShow(
  deck: DeckCopy,
  onEnd: (slideId: string | undefined, hasPaged: boolean) => void,
) {
  const view = createSlideView(deck)
  const element = html('dialog', { className: 'slideshow' })
  const shown = () => deck.slides().filter(slide => !slide.isHidden)
  /** The position among the visible slides. After the last comes the closing screen. */
  let position = 0
  let hasPaged = false

  element.onkeydown = takeKey
  element.onclick = () => goTo(position + 1)
  element.oncancel = end
  new ResizeObserver(fit).observe(element)
  deck.onChange(() => element.open && draw())

  return {
    start(fromId?: string) {
      if (element.open) return
      const skipped = deck.slides().slice(0, fromId ? deck.positionOf(fromId) : 0)
      position = skipped.filter(slide => !slide.isHidden).length
      hasPaged = false
      document.body.append(element)
      element.showModal()
      getSelection()?.empty() // so that no key cuts text that isn't in sight
      host.reportSlideShow()
      fit()
      draw()
    },
  }

  function fit() {
    view.fit(element.clientWidth, element.clientHeight)
  }

  function takeKey(event: KeyboardEvent) {
    event.stopPropagation()
    if (event.ctrlKey || event.metaKey || event.altKey) return
    event.preventDefault()
    if (event.key === 'Escape') end()
    else if (event.key === 'Home') goTo(0)
    else if (event.key === 'End') goTo(shown().length - 1)
    else goTo(position + (STEPS[event.key] ?? 0))
  }

  function goTo(next: number) {
    if (next > shown().length) return end()
    const before = position
    position = Math.max(next, 0)
    hasPaged ||= position !== before
    draw()
  }

  function draw() {
    const slide = shown()[position]
    if (slide) view.show(slide)
    element.replaceChildren(slide ? view.element : LABELS.showEnded)
  }

  function end() {
    element.close()
    element.remove()
    const last = shown()[position] ?? shown().at(-1)
    onEnd(last?.id, hasPaged)
  }
}
