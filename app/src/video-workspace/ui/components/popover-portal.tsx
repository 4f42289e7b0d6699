/**
 * The popup under every menu, popover and option list. It lies at the end of the document, follows its anchor, and asks
 * its owner to close it: on a press outside, on a scroll that moves the anchor, and on Escape. The owner renders it only
 * while it is open.
 */
import {
  type CSSProperties,
  createContext,
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
  type RefObject,
  type UIEvent,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../lib/cn'
import { isComposing } from '../lib/composition'
import { runSafely } from '../lib/run-safely'
import { useFocusBeyondDialog } from './dialog-focus'
import {
  GlobalModalLayerContext,
  isTopGlobalModalLayer,
  modalDelegatedEscapeEvents,
  useModalChildLayer,
} from './modal-layer'
import { observeMoves } from './observe-moves'
import {
  ancestorsOf,
  clippingAncestors,
  type PlacementOptions,
  type PopoverPlacement,
  placePopover,
} from './popover-placement'
import { focusWrappedTrigger } from './trigger'

export type PopoverRole = 'menu' | 'listbox' | 'dialog' | 'region' | 'group'

export interface PopoverPortalProps extends Partial<PlacementOptions> {
  anchorRef: RefObject<HTMLElement | null>
  /** Asks the owner to close the popup; one gesture may ask twice. */
  onClose: () => void
  /** One more element whose presses don't count as outside. */
  dismissBoundaryRef?: RefObject<HTMLElement | null>
  /** True: a backdrop over the page closes the popup. False: any press outside does. */
  modal?: boolean
  role?: PopoverRole
  ariaLabel?: string
  id?: string
  className?: string
  componentId?: string
  /** Focus moves into the popup, arrow keys move it there, and it returns to the anchor at the end. */
  manageFocus?: boolean
  /** The element inside the popup that gets the focus first; without one the popup itself does. */
  initialFocusSelector?: string
  closeOnExternalScroll?: boolean
  /** Closes when the anchor has left the page or has no size any more. */
  closeWhenAnchorInvalid?: boolean
  backdropLabel?: string
  onPointerEnter?: () => void
  onPointerLeave?: () => void
  children?: ReactNode
}

type RegisterDescendant = (popup: RefObject<HTMLElement | null>) => () => void

/** How a popup tells all popups around it that it is open. */
const PortalDescendants = createContext<RegisterDescendant | null>(null)

/** The open popups, oldest first, each with the test whether it may take an Escape press now. */
const escapeLayers = new Map<symbol, () => boolean>()

const hiddenPopoverStyle: CSSProperties = {
  position: 'fixed',
  top: 0,
  left: 0,
  visibility: 'hidden',
}

const POPUPS = '[data-lattice-popover-portal]'
const ITEMS = '[role=menuitem], [role=menuitemradio], [role=switch], button'
/** Controls that do something of their own with these keys. */
const TAKES_ARROWS =
  'textarea, select, [contenteditable], input:is([type=number], [type=range], [type=radio])'
const TAKES_HOME_AND_END = `${TAKES_ARROWS}, input:not([type=checkbox])`

export function PopoverPortal(props: PopoverPortalProps) {
  const { anchorRef, dismissBoundaryRef, modal = true, manageFocus = false } = props
  const { closeOnExternalScroll = true, closeWhenAnchorInvalid = false, children } = props
  const {
    placement = 'bottom',
    align = 'start',
    gap = 6,
    fallbackHeight = 0,
    constrainToAnchorSpace = false,
    collisionBoundary = 'viewport',
    matchAnchorWidth = false,
    resolveCssMinimum = false,
    snapToDevicePixels = false,
    flipOnOverflow = false,
  } = props
  const width = pixels(props.width)
  const minWidth = pixels(props.minWidth)
  const maxHeight = pixels(props.maxHeight)

  const popupRef = useRef<HTMLDivElement>(null)
  const childLayer = useModalChildLayer()
  const layerRef = useRef(childLayer)
  layerRef.current = childLayer
  const onCloseRef = useRef(props.onClose)
  onCloseRef.current = props.onClose
  const [descendants, registerDescendant] = useDescendants(popupRef)
  const [placed, setPlaced] = useState({ placement, style: hiddenPopoverStyle })
  const placedSize = useRef({ width: 0, height: 0 })
  const visible = placed.style.visibility === 'visible'

  const close = useCallback(() => runSafely(() => onCloseRef.current()), [])

  const updatePosition = useCallback(() => {
    const popup = popupRef.current
    if (!popup) return
    const anchor = anchorRef.current
    if (!anchor || (closeWhenAnchorInvalid && !hasBox(anchor))) {
      if (closeWhenAnchorInvalid) close()
      return
    }
    const next = placePopover(popup, anchor, {
      placement,
      align,
      gap,
      fallbackHeight,
      constrainToAnchorSpace,
      collisionBoundary,
      matchAnchorWidth,
      width,
      minWidth,
      maxHeight,
      resolveCssMinimum,
      snapToDevicePixels,
      flipOnOverflow,
    })
    placedSize.current = next
    setPlaced(current => (isSamePlace(current, next) ? current : next))
  }, [
    anchorRef,
    close,
    closeWhenAnchorInvalid,
    placement,
    align,
    gap,
    fallbackHeight,
    constrainToAnchorSpace,
    collisionBoundary,
    matchAnchorWidth,
    width,
    minWidth,
    maxHeight,
    resolveCssMinimum,
    snapToDevicePixels,
    flipOnOverflow,
  ])

  // biome-ignore lint/correctness/useExhaustiveDependencies: new content may have another size
  useLayoutEffect(updatePosition, [updatePosition, children])

  useEffect(() => {
    window.addEventListener('resize', updatePosition)
    // The first report is of the present sizes. Another placement by the same ones would only take time.
    let isFirst = true
    const observer = new ResizeObserver(() => {
      if (!isFirst || !hasSize(popupRef.current, placedSize.current)) updatePosition()
      isFirst = false
    })
    const anchor = anchorRef.current
    if (popupRef.current) observer.observe(popupRef.current)
    if (anchor) observer.observe(anchor)
    if (anchor && constrainToAnchorSpace && collisionBoundary === 'anchor-clipping')
      for (const ancestor of clippingAncestors(anchor)) observer.observe(ancestor)
    const stopFollowing = anchor && observeMoves(anchor, updatePosition)
    return () => {
      window.removeEventListener('resize', updatePosition)
      observer.disconnect()
      stopFollowing?.()
    }
  }, [anchorRef, updatePosition, constrainToAnchorSpace, collisionBoundary])

  useEscape(popupRef, layerRef, descendants, close)

  useEffect(() => {
    if (modal) return
    const onPress = ({ target }: Event) => {
      if (!(target instanceof Node)) return
      const inside = [popupRef, anchorRef, dismissBoundaryRef, ...descendants]
      if (!inside.some(ref => ref?.current?.contains(target))) close()
    }
    document.addEventListener('pointerdown', onPress, true)
    document.addEventListener('mousedown', onPress, true)
    return () => {
      document.removeEventListener('pointerdown', onPress, true)
      document.removeEventListener('mousedown', onPress, true)
    }
  }, [modal, anchorRef, dismissBoundaryRef, descendants, close])

  // biome-ignore lint/correctness/useExhaustiveDependencies: an owner that renders anew has seen the scrolls so far
  useEffect(() => {
    const positions = recordScrollPositions(anchorRef.current)
    const onScroll = (event: Event) => {
      const { target } = event
      if (event.composedPath().some(at => at instanceof Element && at.matches(POPUPS))) return
      const anchor = anchorRef.current
      const movesAnchor = !anchor || !(target instanceof Node) || target.contains(anchor)
      const before = target && positions.get(target)
      const isStale = before !== undefined && before === scrollPosition(target as Node)
      if (closeOnExternalScroll && movesAnchor && !isStale) close()
      else updatePosition()
    }
    window.addEventListener('scroll', onScroll, true)
    return () => window.removeEventListener('scroll', onScroll, true)
  }, [anchorRef, childLayer, closeOnExternalScroll, props.onClose, updatePosition, close])

  useFocusBeyondDialog(popupRef, childLayer !== null)
  useManagedFocus(manageFocus && visible, popupRef, anchorRef, props.initialFocusSelector)

  // The dialog around the popup would keep everything outside its own element from scrolling.
  const keepScroll = (event: UIEvent) => {
    if (childLayer) event.stopPropagation()
  }

  const role = props.role ?? (props.ariaLabel ? 'menu' : undefined)
  const showsResolvedPlacement =
    resolveCssMinimum ||
    width !== undefined ||
    minWidth !== undefined ||
    maxHeight !== undefined ||
    collisionBoundary === 'anchor-clipping'

  return createPortal(
    <>
      {modal && (
        <Backdrop label={props.backdropLabel} style={childLayer?.backdrop} onClose={close} />
      )}
      {/* biome-ignore lint/a11y: the role comes with the properties, and a name never without one */}
      <div
        ref={popupRef}
        id={props.id}
        role={role}
        aria-label={props.ariaLabel}
        tabIndex={manageFocus ? -1 : undefined}
        data-placement={showsResolvedPlacement ? placed.placement : placement}
        data-lattice-popover-portal=""
        data-lds-component={props.componentId}
        className={cn(
          'z-[61] overflow-hidden rounded-xl border border-border bg-bg-1 shadow-float',
          (!role || role === 'menu' || role === 'listbox') && 'lds-dropdown-surface',
          props.className,
        )}
        style={{
          ...placed.style,
          ...childLayer?.content,
          ...(childLayer && { pointerEvents: 'auto', overscrollBehaviorY: 'contain' }),
        }}
        onPointerEnter={props.onPointerEnter}
        onPointerMove={props.onPointerEnter}
        onPointerLeave={props.onPointerLeave}
        onKeyDown={event => {
          // Tab moves on from the menu's trigger, which has the focus again by then.
          if (role === 'menu' && event.key === 'Tab') close()
          else if (manageFocus) onMenuKeyDown(event)
        }}
        onWheel={event => {
          if (!event.ctrlKey) keepScroll(event)
        }}
        onTouchMove={keepScroll}
      >
        <GlobalModalLayerContext.Provider value={childLayer}>
          <PortalDescendants.Provider value={registerDescendant}>
            {children}
          </PortalDescendants.Provider>
        </GlobalModalLayerContext.Provider>
      </div>
    </>,
    document.body,
  )
}

function Backdrop(props: { label?: string; style?: CSSProperties; onClose: () => void }) {
  const attributes = {
    style: props.style,
    'data-testid': 'popover-backdrop',
    className: 'lds-popover-backdrop fixed inset-0 z-[60] cursor-default',
    onMouseDown: (event: { preventDefault: () => void }) => {
      event.preventDefault()
      props.onClose()
    },
  }
  return props.label ? (
    <button type="button" aria-label={props.label} {...attributes} />
  ) : (
    <div {...attributes} />
  )
}

/** The popups opened inside this one, however deep. */
function useDescendants(popupRef: RefObject<HTMLElement | null>) {
  const registerOutside = useContext(PortalDescendants)
  const [descendants] = useState(() => new Set<RefObject<HTMLElement | null>>())
  const register = useCallback<RegisterDescendant>(
    popup => {
      descendants.add(popup)
      const unregisterOutside = registerOutside?.(popup)
      return () => {
        descendants.delete(popup)
        unregisterOutside?.()
      }
    },
    [descendants, registerOutside],
  )
  useLayoutEffect(() => registerOutside?.(popupRef), [registerOutside, popupRef])
  return [descendants, register] as const
}

/** Of all open popups the newest that may do so takes the key, and only that one. */
function useEscape(
  popupRef: RefObject<HTMLElement | null>,
  layerRef: RefObject<ReturnType<typeof useModalChildLayer>>,
  descendants: Set<unknown>,
  close: () => void,
) {
  useLayoutEffect(() => {
    const token = Symbol()
    const isEligible = () =>
      popupRef.current?.isConnected === true &&
      descendants.size === 0 &&
      isTopGlobalModalLayer(layerRef.current)
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || isComposing(event)) return
      if (event.defaultPrevented && !modalDelegatedEscapeEvents.has(event)) return
      if (!ownsPopoverEscape(token)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      close()
    }
    escapeLayers.set(token, isEligible)
    window.addEventListener('keydown', onKeyDown)
    return () => {
      escapeLayers.delete(token)
      window.removeEventListener('keydown', onKeyDown)
    }
  }, [popupRef, layerRef, descendants, close])
}

function ownsPopoverEscape(token: symbol): boolean {
  const newest = [...escapeLayers].findLast(([, isEligible]) => isEligible())
  return newest?.[0] === token
}

function useManagedFocus(
  active: boolean,
  popupRef: RefObject<HTMLElement | null>,
  anchorRef: RefObject<HTMLElement | null>,
  selector: string | undefined,
) {
  useLayoutEffect(() => {
    const popup = popupRef.current
    if (!active || !popup) return
    const focusFirst = () => {
      const first = selector ? popup.querySelector<HTMLElement>(selector) : null
      ;(first ?? popup).focus()
    }
    focusFirst()
    // The press that opened the popup may still take the focus; a key pressed since then may have moved it on.
    const frame = requestAnimationFrame(() => {
      const focused = document.activeElement
      if (focused === popup || !popup.contains(focused)) focusFirst()
    })
    return () => {
      cancelAnimationFrame(frame)
      const anchor = anchorRef.current
      anchor?.focus({ preventScroll: true })
      if (popup.contains(document.activeElement)) focusWrappedTrigger(anchor)
    }
  }, [active, popupRef, anchorRef, selector])
}

function onMenuKeyDown(event: ReactKeyboardEvent<HTMLElement>) {
  const { key, currentTarget: popup } = event
  const target = event.target as Element
  const step = { ArrowDown: 1, ArrowUp: -1, Home: 0, End: 0 }[key]
  // Keys pressed in a popup that was opened inside this one arrive here too.
  if (step === undefined || event.defaultPrevented || !popup.contains(target)) return
  if (isComposing(event.nativeEvent) || target.matches(step ? TAKES_ARROWS : TAKES_HOME_AND_END))
    return
  const items = Array.from(popup.querySelectorAll<HTMLElement>(ITEMS)).filter(isEnabled)
  if (items.length === 0) return
  event.preventDefault()
  const current = items.indexOf(document.activeElement as HTMLElement)
  let next = current + step
  if (key === 'Home') next = 0
  if (key === 'End' || next < 0) next = items.length - 1
  items[next % items.length]!.focus()
}

function isEnabled(item: HTMLElement): boolean {
  return !item.matches(':disabled') && item.getAttribute('aria-disabled') !== 'true'
}

function hasSize(element: Element | null, size: { width: number; height: number }): boolean {
  const { width = 0, height = 0 } = element?.getBoundingClientRect() ?? {}
  return Math.abs(width - size.width) < 1 && Math.abs(height - size.height) < 1
}

function hasBox(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect()
  return element.isConnected && width > 0 && height > 0
}

/** A scroll event may tell of a scroll that ended before the popup opened: its target still stands where it stood. */
function recordScrollPositions(anchor: Element | null) {
  const nodes = anchor ? [anchor, ...ancestorsOf(anchor)] : []
  return new Map<EventTarget, string>(
    [...nodes, document].map(node => [node, scrollPosition(node)]),
  )
}

function scrollPosition(node: Node): string {
  const element =
    node instanceof Element ? node : (document.scrollingElement ?? document.documentElement)
  return `${element.scrollLeft} ${element.scrollTop}`
}

function pixels(value: number | undefined): number | undefined {
  return Number.isFinite(value) ? Math.max(0, value!) : undefined
}

function isSamePlace(
  a: { placement: PopoverPlacement; style: CSSProperties },
  b: { placement: PopoverPlacement; style: CSSProperties },
) {
  const keys = Object.keys({ ...a.style, ...b.style }) as (keyof CSSProperties)[]
  return a.placement === b.placement && keys.every(key => a.style[key] === b.style[key])
}
