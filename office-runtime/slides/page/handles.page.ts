/** The frames around the selected shapes, with the handles that size them. */
import { html } from '../../page/dom.page'
import { editable } from '../../page/setting.page'
import type { Frame, Shape } from '../model'
import { place } from './draw/slide.page'
import { type Point, turned } from './shapes'

const HANDLES = [-1, 0, 1].flatMap(y => [-1, 0, 1].map(x => ({ x, y })))
const RADIUS = 5
const CURSORS = ['ew', 'nwse', 'ns', 'nesw']

export function drawSelection(overlay: Element, shapes: Shape[], frames?: Map<string, Frame>) {
  const drawn = shapes.map(({ id, can, frame: own }) => {
    const frame = frames?.get(id) ?? own
    const element = html('div', { className: 'selection' })
    element.dataset.shape = id
    if (editable && can.move) element.append(html('i', { className: 'edge' }))
    if (editable && can.resize && shapes.length === 1) element.append(...drawHandles(own))
    return place(element, { ...frame, flipH: false, flipV: false })
  })
  // Frames that haven't changed stay: if an element is removed while the mouse is pressed on it, its click is lost.
  const isSame = drawn.every((element, index) =>
    element.isEqualNode(overlay.children[index] ?? null),
  )
  if (!isSame || drawn.length !== overlay.children.length) overlay.replaceChildren(...drawn)
}

export function handleAt(target: Element): Point | undefined {
  const [x, y] = target.getAttribute('data-handle')?.split(' ').map(Number) ?? []
  return x === undefined || y === undefined ? undefined : { x, y }
}

/** They lie outside the frame, or they would cover a small text. A level or upright line has handles at its two ends only. */
function drawHandles({ width, height, rotation }: Frame) {
  const usable = HANDLES.filter(({ x, y }) => (x || y) && (width || !x) && (height || !y))
  return usable.map(handle => {
    const { x, y } = turned(handle, rotation)
    const cursor = CURSORS[(Math.round(Math.atan2(y, x) / (Math.PI / 4)) + 4) % 4]
    const along = (side: number) => `calc(${50 + side * 50}% + ${side * RADIUS} * var(--pixel))`
    const style = `left: ${along(handle.x)}; top: ${along(handle.y)}; cursor: ${cursor}-resize`
    const element = html('i', { className: 'handle', style })
    element.dataset.handle = `${handle.x} ${handle.y}`
    return element
  })
}
