/** Measures the cards for the main process: where the window paints, and where it takes the pointer. */
import type { CardsLayoutReport, PetCardsLayout } from '../../floating-ball/records'
import type { Rectangle } from '../../lib/rectangle'
import { type CardsView, LAYERS, SPACE } from './cards-view.page'

type Box = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>

/** A Windows window paints nothing outside its shape, so the shape has to hold the shadows. */
const SHADOW_GUTTERS = { side: 20, upper: 12, lower: 28 }
const TRANSITION_GUTTER = 6

export function measureCards(
  view: CardsView,
  layout: PetCardsLayout,
  platform: string,
): CardsLayoutReport {
  const { container, toolbar, collapse, list } = view
  container.style.width = `${layout.maxWidth}px`
  container.style.maxHeight = `${layout.maxHeight}px`
  const size = windowSize(view, layout)
  const [outer, listBox, toolbarBox] = [boxOf(container), boxOf(list), boxOf(toolbar)]
  const naturalHeight = list.scrollHeight + (toolbar.hidden ? 0 : toolbarBox.height + SPACE.toolbar)
  const { painted, clickable } = listBoxes(view, platform)
  const clipped = (boxes: Box[], clip: Box) => boxes.flatMap(box => rectangleIn(box, clip, size))

  return {
    revision: layout.revision,
    ...size,
    contentHeight: Math.ceil(Math.max(outer.height, naturalHeight)),
    // A hidden toolbar's boxes are empty, and are left out like everything that is scrolled away.
    hitRects: [...clipped([toolbarBox], outer), ...clipped(painted, listBox)],
    inputRects: [...clipped([boxOf(collapse)], outer), ...clipped(clickable, listBox)],
    transitioning: false,
  }
}

/** While the list moves it may paint anywhere in its column, and takes no input. */
export function measureTransition(
  view: CardsView,
  layout: PetCardsLayout,
  contentHeight: number,
): CardsLayoutReport {
  const size = windowSize(view, layout)
  const { left, right } = boxOf(view.list)
  const column = {
    left: left - TRANSITION_GUTTER,
    right: right + TRANSITION_GUTTER,
    top: 0,
    bottom: size.height,
  }
  return {
    revision: layout.revision,
    ...size,
    contentHeight: Math.ceil(contentHeight),
    hitRects: rectangleIn(column, column, size),
    inputRects: [],
    transitioning: true,
  }
}

function listBoxes({ container, stack, rows }: CardsView, platform: string) {
  const withShadow = platform === 'darwin' ? (box: Box) => box : growByShadow
  const stackBox = boxOf(stack)
  const cards = [...rows.values()]
    .filter(({ element }) => !element.hidden)
    .flatMap(({ element, close }) => [boxOf(element), boxOf(close)])
  const rearLayers = LAYERS.slice(1, Number(stack.dataset.depth) + 1).map(
    ({ top, inset, height = 0 }) => ({
      left: stackBox.left + inset,
      right: stackBox.right - inset,
      top: stackBox.top + top,
      bottom: stackBox.top + top + height,
    }),
  )
  // So that a scroll can begin between two cards.
  const column = container.dataset.mode === 'expanded' ? [stackBox] : []
  return {
    painted: [...cards.map(withShadow), ...column, ...rearLayers.map(withShadow)],
    clickable: [...cards, ...column],
  }
}

function growByShadow({ left, top, right, bottom }: Box): Box {
  const { side, upper, lower } = SHADOW_GUTTERS
  return { left: left - side, top: top - upper, right: right + side, bottom: bottom + lower }
}

function windowSize({ container }: CardsView, layout: PetCardsLayout) {
  return {
    width: Math.min(layout.maxWidth, Math.ceil(boxOf(container).width)),
    height: layout.viewportHeight || layout.maxHeight,
  }
}

/** In whole pixels; none when nothing of the box is left. */
function rectangleIn(box: Box, clip: Box, size: { width: number; height: number }): Rectangle[] {
  const x = Math.max(0, Math.floor(Math.max(box.left, clip.left)))
  const y = Math.max(0, Math.floor(Math.max(box.top, clip.top)))
  const width = Math.min(size.width, Math.ceil(Math.min(box.right, clip.right))) - x
  const height = Math.min(size.height, Math.ceil(Math.min(box.bottom, clip.bottom))) - y
  return width > 0 && height > 0 ? [{ x, y, width, height }] : []
}

function boxOf(element: HTMLElement) {
  return element.getBoundingClientRect()
}
