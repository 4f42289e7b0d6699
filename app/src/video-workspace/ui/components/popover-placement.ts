/** Where a popup stands beside its anchor, and how large it may be there. All figures are viewport pixels. */
import type { CSSProperties } from 'react'

export type PopoverPlacement = 'top' | 'bottom' | 'right'

export interface PlacementOptions {
  placement: PopoverPlacement
  align: 'start' | 'center' | 'end'
  gap: number
  /** The height assumed while the popup measures none. */
  fallbackHeight: number
  /** Keeps the popup on one side of the anchor: it changes sides or shrinks where there is too little room. */
  constrainToAnchorSpace: boolean
  /** With `anchor-clipping` the popup also stays inside what clips its anchor. */
  collisionBoundary: 'viewport' | 'anchor-clipping'
  matchAnchorWidth: boolean
  width: number | undefined
  minWidth: number | undefined
  maxHeight: number | undefined
  /** Lets the minimum width of the popup's style rules count before the position is computed. */
  resolveCssMinimum: boolean
  snapToDevicePixels: boolean
  /** To the right of the anchor only: opens on the left where the right has no room. */
  flipOnOverflow: boolean
}

interface Bounds {
  top: number
  right: number
  bottom: number
  left: number
}

const VIEWPORT_INSET = 8
const CLIPS = /auto|scroll|hidden|clip/

export function placePopover(popup: HTMLElement, anchor: Element, options: PlacementOptions) {
  const { align, gap, maxHeight = Infinity, constrainToAnchorSpace: constrained } = options
  const rect = anchor.getBoundingClientRect()
  const bounds = boundsFor(anchor, options)
  const boundaryWidth = Math.max(0, bounds.right - bounds.left)
  const measured = measure(popup, boundaryWidth, options)

  const ownWidth = options.matchAnchorWidth ? rect.width : measured.width
  const preferredWidth = resolvesMinimum(options)
    ? Math.max(options.width ?? ownWidth, measured.requestedMinimum ?? 0, measured.cssMinimum)
    : ownWidth
  const width = constrained ? Math.min(preferredWidth, boundaryWidth) : preferredWidth

  const measuredHeight = measured.height || options.fallbackHeight
  const side = chooseSide(rect, bounds, Math.min(measuredHeight, maxHeight), options)
  const available = Math.min(side.room, maxHeight)
  const height = Math.min(measuredHeight, available)

  let top = rect.bottom + gap
  if (side.placement === 'top') top = rect.top - height - gap
  if (side.placement === 'right') top = align === 'end' ? rect.bottom - height : rect.top

  let left = rect.left
  if (side.placement === 'right') {
    left = rect.right + gap
    const otherSide = rect.left - gap - width
    if (options.flipOnOverflow && left + width > bounds.right && otherSide >= bounds.left)
      left = otherSide
  } else if (align === 'end') left = rect.right - width
  else if (align === 'center') left = rect.left + (rect.width - width) / 2

  const snap = options.snapToDevicePixels ? toDevicePixel : (value: number) => value
  const scrolls = !constrained || options.resolveCssMinimum || options.maxHeight !== undefined
  const hasWidth =
    options.matchAnchorWidth || options.width !== undefined || options.minWidth !== undefined
  const style: CSSProperties = {
    position: 'fixed',
    top: snap(clamp(top, bounds.top, bounds.bottom - height)),
    left: snap(clamp(left, bounds.left, bounds.right - width)),
    maxHeight: available,
    maxWidth: constrained ? boundaryWidth : undefined,
    overflowY: measuredHeight > available && scrolls ? 'auto' : undefined,
    width: hasWidth ? width : undefined,
    minWidth:
      measured.appliedMinimum ??
      (options.matchAnchorWidth && !resolvesMinimum(options) ? width : undefined),
    visibility: 'visible',
  }
  return { placement: side.placement, style, width, height }
}

/** The ancestors whose size decides how much of the anchor can be seen. */
export function clippingAncestors(anchor: Element): Element[] {
  return ancestorsOf(anchor).filter(element => {
    const { overflow, overflowX, overflowY } = getComputedStyle(element)
    return CLIPS.test(`${overflow} ${overflowX} ${overflowY}`)
  })
}

export function ancestorsOf(element: Element): Element[] {
  const ancestors = []
  for (let at = element.parentElement; at; at = at.parentElement) ancestors.push(at)
  return ancestors
}

function boundsFor(anchor: Element, options: PlacementOptions): Bounds {
  const bounds = {
    top: VIEWPORT_INSET,
    right: window.innerWidth - VIEWPORT_INSET,
    bottom: window.innerHeight - VIEWPORT_INSET,
    left: VIEWPORT_INSET,
  }
  if (!options.constrainToAnchorSpace || options.collisionBoundary !== 'anchor-clipping')
    return bounds
  for (const ancestor of ancestorsOf(anchor)) {
    const rect = ancestor.getBoundingClientRect()
    const { overflowX, overflowY } = getComputedStyle(ancestor)
    if (rect.height > 0 && CLIPS.test(overflowY)) {
      bounds.top = Math.max(bounds.top, rect.top)
      bounds.bottom = Math.min(bounds.bottom, rect.bottom)
    }
    if (rect.width > 0 && CLIPS.test(overflowX)) {
      bounds.left = Math.max(bounds.left, rect.left)
      bounds.right = Math.min(bounds.right, rect.right)
    }
  }
  return bounds
}

function resolvesMinimum(options: PlacementOptions): boolean {
  return (
    options.resolveCssMinimum ||
    options.width !== undefined ||
    options.minWidth !== undefined ||
    options.collisionBoundary === 'anchor-clipping'
  )
}

/** The popup's size without the limits of an earlier placement. Leaves its styles and scroll offset as they were. */
function measure(popup: HTMLElement, boundaryWidth: number, options: PlacementOptions) {
  const { style, scrollTop } = popup
  const { left, maxHeight, width, minWidth, maxWidth } = style
  const constrained = options.constrainToAnchorSpace
  const resolves = resolvesMinimum(options)
  const requestedMinimum =
    constrained && options.minWidth !== undefined
      ? Math.min(options.minWidth, boundaryWidth)
      : options.minWidth

  // Near the right edge a box gets narrower; an old height limit would hide that the content needs a scroll bar.
  style.left = '0px'
  style.maxHeight = 'none'
  if (constrained && resolves) style.maxWidth = `${boundaryWidth}px`
  if (options.width !== undefined) style.width = `${options.width}px`
  else if (options.minWidth !== undefined && !options.matchAnchorWidth) style.width = ''
  if (requestedMinimum !== undefined) style.minWidth = `${requestedMinimum}px`
  else if (resolves) style.minWidth = ''
  const cssMinimum = Number.parseFloat(getComputedStyle(popup).minWidth) || 0
  const appliedMinimum =
    constrained && resolves ? Math.min(cssMinimum, boundaryWidth) : requestedMinimum
  if (appliedMinimum !== undefined) style.minWidth = `${appliedMinimum}px`
  const size = popup.getBoundingClientRect()

  Object.assign(style, { left, maxHeight, width, minWidth, maxWidth })
  if (scrollTop) popup.scrollTop = scrollTop
  return { width: size.width, height: size.height, requestedMinimum, cssMinimum, appliedMinimum }
}

function chooseSide(rect: DOMRect, bounds: Bounds, height: number, options: PlacementOptions) {
  const { placement, gap } = options
  const available = Math.max(0, bounds.bottom - bounds.top)
  if (!options.constrainToAnchorSpace || placement === 'right')
    return { placement, room: available }
  const above = clamp(rect.top - gap - bounds.top, 0, available)
  const below = clamp(bounds.bottom - rect.bottom - gap, 0, available)
  const [room, otherRoom] = placement === 'top' ? [above, below] : [below, above]
  if (height <= room || otherRoom <= room) return { placement, room }
  return { placement: placement === 'top' ? 'bottom' : 'top', room: otherRoom } as const
}

/** The lower bound wins where the two cross. */
function clamp(value: number, low: number, high: number): number {
  return Math.max(low, Math.min(value, high))
}

function toDevicePixel(value: number): number {
  const ratio = window.devicePixelRatio || 1
  return Math.round(value * ratio) / ratio
}
