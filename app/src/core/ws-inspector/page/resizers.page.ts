/** Lets the user change the table's column widths and the detail pane's height, by pointer or by arrow keys. */
import { byId, element } from './elements.page'

/**
 * Widths in pixels, one for each heading in the table's order. The second is the message column,
 * which takes up the remaining space.
 */
const START_WIDTHS = [52, 400, 70, 110]
const MESSAGE_COLUMN = 1
const MIN_COLUMN = 48
const MAX_COLUMN = 800
const MIN_FITTED_MESSAGE_COLUMN = 240
const START_DETAIL_SHARE = 0.34
const MIN_DETAIL = 150
const MIN_TABLE = 100

interface Direction {
  /** Names the page's cursor during a drag. */
  name: string
  /** The pointer's place, as a number that grows when the size should. */
  position(event: PointerEvent): number
  keySteps: Record<string, number>
}

const RIGHTWARDS: Direction = {
  name: 'column',
  position: event => event.clientX,
  keySteps: { ArrowLeft: -10, ArrowRight: 10 },
}
const UPWARDS: Direction = {
  name: 'row',
  // `clientY` grows downwards while the pane grows upwards, hence the minus sign.
  position: event => -event.clientY,
  keySteps: { ArrowDown: -20, ArrowUp: 20 },
}

export function offerColumnResizing() {
  const container = byId('table-scroll')
  const table = byId('messages')
  const widths = [...START_WIDTHS]
  const columns = Array.from(table.querySelectorAll('th'), (heading, index) => {
    const handle = element('span', {
      className: 'column-handle',
      role: 'separator',
      tabIndex: 0,
      title: '拖动调整列宽；左右方向键微调',
      ariaLabel: `调整${heading.textContent}列宽`,
      ariaOrientation: 'vertical',
    })
    heading.append(handle)
    makeResizer(handle, RIGHTWARDS, {
      // Read at the moment of use, since fitting or an earlier drag may have changed the width.
      get: () => widths[index]!,
      set: width => setWidth(index, clamp(width, MIN_COLUMN, maxWidth(index))),
    })
    return { heading, handle }
  })
  let fittedTo = 0
  // The container also narrows when a scroll bar appears in it.
  new ResizeObserver(fit).observe(container)
  // The first fit has to wait until `columns` and `fittedTo` exist, because `fit` and `setWidth`
  // use them.
  fit()

  function fit() {
    // A change of height alone, by the divider or a horizontal scroll bar, must not undo the user's width.
    if (container.clientWidth === fittedTo) return
    fittedTo = container.clientWidth
    // At the start the other columns take 52 + 70 + 110 = 232. A container 1000 wide leaves 768
    // for messages; one 400 wide would leave 168, so the column gets 240 and the table scrolls
    // sideways.
    const others = sum(widths) - widths[MESSAGE_COLUMN]!
    setWidth(MESSAGE_COLUMN, Math.max(MIN_FITTED_MESSAGE_COLUMN, container.clientWidth - others))
  }

  function maxWidth(index: number) {
    // The message column may fill a container wider than 800, so fitting it doesn't exceed the
    // limit reported for it.
    return index === MESSAGE_COLUMN ? Math.max(MAX_COLUMN, container.clientWidth) : MAX_COLUMN
  }

  // The table's width is set to the sum, so changing one column doesn't squeeze the others. All
  // ranges are reported again, because the message column's maximum depends on the container.
  function setWidth(changed: number, width: number) {
    widths[changed] = width
    table.style.width = `${sum(widths)}px`
    columns.forEach(({ heading, handle }, index) => {
      heading.style.width = `${widths[index]}px`
      reportRange(handle, widths[index]!, MIN_COLUMN, maxWidth(index))
    })
  }
}

export function offerDetailResizing() {
  const column = byId('traffic')
  const divider = byId('divider')
  let height = 0
  setHeight(column.clientHeight * START_DETAIL_SHARE)
  makeResizer(divider, UPWARDS, { get: () => height, set: setHeight })
  // Setting the same height again fits it to the new limits when the window has shrunk.
  addEventListener('resize', () => setHeight(height))

  function setHeight(wanted: number) {
    // In a column 600 high with a divider of 6, the pane can reach 494, which leaves 100 for the
    // table. At 200 only 94 would remain, so the maximum is raised to 150 and never falls below
    // the minimum.
    const max = Math.max(MIN_DETAIL, column.clientHeight - divider.offsetHeight - MIN_TABLE)
    height = clamp(wanted, MIN_DETAIL, max)
    byId('detail').style.height = `${height}px`
    reportRange(divider, height, MIN_DETAIL, max)
    divider.ariaValueText = `详情高度 ${height} 像素`
  }
}

function makeResizer(
  handle: HTMLElement,
  { name, position, keySteps }: Direction,
  size: { get(): number; set(size: number): void },
) {
  /** The size less the pointer's position when the drag began. */
  let offset: number | undefined

  handle.addEventListener('pointerdown', event => {
    if (event.button !== 0) return
    // A column 400 wide gripped at x = 500 gives an offset of -100, so moving to 530 makes it 430.
    // Working from the start of the drag, not from step to step, keeps the edge under the pointer
    // after a limit was hit.
    offset = size.get() - position(event)
    // With capture the handle goes on receiving moves when the pointer leaves its narrow area.
    handle.setPointerCapture(event.pointerId)
    document.body.dataset.resizing = name
  })
  handle.addEventListener('pointermove', event => {
    if (offset !== undefined) size.set(offset + position(event))
  })
  // One drag can fire several of these. Ending it twice changes nothing.
  for (const ending of ['pointerup', 'pointercancel', 'lostpointercapture']) {
    handle.addEventListener(ending, () => {
      offset = undefined
      delete document.body.dataset.resizing
    })
  }
  handle.addEventListener('keydown', event => {
    const step = keySteps[event.key]
    // Keys without a step, Tab among them, keep their usual effect.
    if (!step) return
    event.preventDefault()
    size.set(size.get() + step)
  })
}

function reportRange(handle: HTMLElement, now: number, min: number, max: number) {
  handle.ariaValueNow = String(now)
  handle.ariaValueMin = String(min)
  handle.ariaValueMax = String(max)
}

function clamp(value: number, min: number, max: number): number {
  return Math.round(Math.min(Math.max(value, min), max))
}

function sum(values: number[]): number {
  // Without a starting value `reduce` throws on an empty array; the widths always hold four
  // entries.
  return values.reduce((total, value) => total + value)
}
