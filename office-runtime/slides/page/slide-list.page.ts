/** The small pictures of all slides. Each is drawn when it comes into view, and can be dragged to another place. */
import { html } from '../../page/dom.page'
import type { DeckCopy } from './deck.page'
import { followDrag } from './drag.page'
import { arrange, createSlideView } from './draw/slide.page'
import { LABELS } from './labels.page'
import type { Stage } from './stage.page'

const THUMBNAIL_SIDE = 128
const SCROLL_EDGE = 24
const SCROLL_STEP = 12
/** A slide that is dropped further inside the stage than this stays where it is. */
const CANCEL_DEPTH = 60

interface ListOptions {
  deck: DeckCopy
  stage: Stage
  moveSlide(id: string, to: number): void
}

export function createSlideList({ deck, stage, moveSlide }: ListOptions) {
  const element = html('div', {
    className: 'slide-list',
    role: 'listbox',
    ariaLabel: LABELS.slides,
    tabIndex: 0,
  })
  // Items near or inside the visible part of the list. `refresh` redraws these pictures alone, and
  // the observer's 150px margin lets one be drawn shortly before it scrolls into sight.
  const inView = new Set<Element>()
  const watcher = new IntersectionObserver(noteInView, { root: element, rootMargin: '150px' })
  // Built once and kept by slide id, so a move reorders existing elements and keeps their
  // pictures. `createItem` uses `watcher`, which therefore has to be set up first.
  const items = new Map(deck.slides().map(({ id }) => [id, createItem(id)]))
  let revealed = ''

  return { element, refresh }

  function refresh() {
    const slides = deck.slides()
    arrange(
      element,
      slides.map(({ id }) => items.get(id)!.item),
    )
    slides.forEach((slide, position) => {
      const { item, number, view } = items.get(slide.id)!
      if (number.textContent !== String(position + 1)) number.textContent = String(position + 1)
      item.ariaLabel = LABELS.slide(position + 1)
      item.ariaSelected = String(slide.id === stage.slideId())
      item.title = slide.isHidden ? LABELS.hidden : ''
      item.classList.toggle('is-hidden', slide.isHidden)
      if (inView.has(item)) view.show(slide)
    })
    // The key holds both id and position, so the list scrolls when another slide is shown or the
    // current one has moved. Other refreshes, such as those from `noteInView`, leave the user's
    // scrolling alone.
    const current = `${stage.slideId()}:${deck.positionOf(stage.slideId())}`
    if (current !== revealed) items.get(stage.slideId())?.item.scrollIntoView({ block: 'nearest' })
    revealed = current
  }

  function noteInView(entries: IntersectionObserverEntry[]) {
    for (const { target, isIntersecting } of entries)
      inView[isIntersecting ? 'add' : 'delete'](target)
    refresh()
  }

  function createItem(id: string) {
    const view = createSlideView(deck)
    view.fit(THUMBNAIL_SIDE, THUMBNAIL_SIDE)
    const number = html('span', { className: 'number' })
    const item = html('div', { className: 'slide-item', role: 'option' }, number, view.element)
    item.onpointerdown = event => {
      if (event.button !== 0) return
      // `visit` does nothing to the selection if this slide is already on the stage, so it is
      // cleared here first.
      stage.select([])
      stage.visit(id)
      if (deck.isEditable) drag(event, id, item)
    }
    watcher.observe(item)
    return { item, number, view }
  }

  /** The dragged slide takes the place of the one that is nearest to the mouse. */
  function drag(press: PointerEvent, id: string, item: Element) {
    let to = deck.positionOf(id)
    // The last known mouse event, kept because `scroll` runs on a timer and needs a position even
    // while the mouse rests.
    let pointer = press
    let scrolling: ReturnType<typeof setInterval> | undefined
    followDrag(press, {
      slack: SCROLL_EDGE, // or a click beside the edge would scroll, and move the slide
      move(_, event) {
        pointer = event
        // The first move starts the timer and later ones reuse it. It runs until `clear`, on drop
        // or cancel.
        scrolling ??= setInterval(scroll, 16)
        item.classList.add('is-dragged')
        aim()
      },
      drop() {
        clear()
        moveSlide(id, to)
      },
      cancel: clear,
    })

    function aim() {
      const distances = [...element.children].map(other => {
        const { x, y, width, height } = other.getBoundingClientRect()
        return Math.hypot(x + width / 2 - pointer.clientX, y + height / 2 - pointer.clientY)
      })
      const from = deck.positionOf(id)
      const { left, right, top, bottom } = stage.element.getBoundingClientRect()
      const { clientX: x, clientY: y } = pointer
      // The distance to the stage's closest side, negative outside it. On a stage of 800 by 600 at
      // 0,0 a mouse at 100,300 gives 100 and cancels, while 40,300 gives 40 and doesn't.
      const isCancelled = Math.min(x - left, right - x, y - top, bottom - y) > CANCEL_DEPTH
      to = isCancelled ? from : distances.indexOf(Math.min(...distances))
      element.querySelector('[data-drop]')?.removeAttribute('data-drop')
      // Going from 1 to 3, the slide ends up behind the one now at 3, so the mark goes after it;
      // going up, before it.
      if (to !== from)
        element.children[to]!.setAttribute('data-drop', to < from ? 'before' : 'after')
    }

    function scroll() {
      const { top, bottom } = element.getBoundingClientRect()
      const y = pointer.clientY
      // 1 near or below the bottom edge, -1 near or above the top, otherwise 0. With a bottom of
      // 500, a mouse at 490 is past 476 and scrolls down.
      const direction = Number(y > bottom - SCROLL_EDGE) - Number(y < top + SCROLL_EDGE)
      element.scrollTop += direction * SCROLL_STEP
      // The items have shifted under a resting mouse, so another may be nearest now.
      if (direction) aim()
    }

    function clear() {
      clearInterval(scrolling)
      item.classList.remove('is-dragged')
      element.querySelector('[data-drop]')?.removeAttribute('data-drop')
    }
  }
}
