/** The quick toolbar above the selected text. It follows its anchor, which moves while the user drags it. */
import {
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
  type RefObject,
  useCallback,
  useLayoutEffect,
  useRef,
} from 'react'
import { useEscape } from './escape'
import { keepInside, usePlace } from './placement'

/**
 * The least distance from the edges of the parent; `GAP` is the distance from the anchor.
 */
const MARGIN = 8
const GAP = 10

export interface VideoTextToolbarProps {
  label: string
  children: ReactNode
  anchorRef: RefObject<HTMLElement>
  onClose: () => void
}

export function VideoTextToolbar({ label, children, anchorRef, onClose }: VideoTextToolbarProps) {
  const ref = useRef<HTMLDivElement>(null)
  // The rectangles are measured against the viewport, so the parent's own left and top are taken
  // off. The callback stays the same while `anchorRef` does.
  const place = useCallback(
    (parent: DOMRect, toolbar: DOMRect) => {
      const anchor = anchorRef.current?.getBoundingClientRect()
      if (!anchor) return
      // An anchor 200 wide at 300, in a parent at 100, with a toolbar of 100: 200 + 50 = 250.
      const centred = anchor.left - parent.left + (anchor.width - toolbar.width) / 2
      const above = anchor.top - parent.top - toolbar.height - GAP
      const below = anchor.bottom - parent.top + GAP
      // A toolbar 40 high over an anchor at 60 gets 60 - 40 - 10 = 10 and stays above. With the
      // anchor at 57 it gets 7, less than the margin, and goes below.
      const top = above >= MARGIN ? above : below
      return {
        left: keepInside(centred, toolbar.width, parent.width, MARGIN),
        top: keepInside(top, toolbar.height, parent.height, MARGIN),
      }
    },
    [anchorRef],
  )
  const [position, update] = usePlace(ref, MARGIN, place)
  useLayoutEffect(() => {
    update()
    const sizes = new ResizeObserver(update)
    const moves = new MutationObserver(update)
    for (const element of [ref.current, ref.current?.offsetParent, anchorRef.current])
      if (element) sizes.observe(element)
    // A drag changes where the anchor is but not its size, which a ResizeObserver doesn't notice.
    // Its style attribute is watched for that.
    if (anchorRef.current)
      moves.observe(anchorRef.current, { attributes: true, attributeFilter: ['style'] })
    window.addEventListener('resize', update)
    // Scroll events of inner elements don't bubble, so they are caught in the capture phase. The
    // removal needs the same flag.
    document.addEventListener('scroll', update, true)
    return () => {
      sizes.disconnect()
      moves.disconnect()
      window.removeEventListener('resize', update)
      document.removeEventListener('scroll', update, true)
    }
  }, [anchorRef, update])

  useEscape(ref, () => onClose())

  return (
    <div
      ref={ref}
      role="toolbar"
      aria-label={label}
      className="lds-video-text-toolbar"
      style={position}
      onKeyDown={moveFocus}
    >
      {children}
    </div>
  )
}

function moveFocus(event: ReactKeyboardEvent<HTMLElement>) {
  const { currentTarget: toolbar, target, key } = event
  const button = (target as Element).closest('button')
  // React also brings up the keys of popups that were opened from here.
  if (!button || !toolbar.contains(button)) return
  // Disabled buttons can't take the focus, so they are left out before counting.
  const buttons = [...toolbar.querySelectorAll<HTMLElement>('button:enabled')]
  const now = buttons.indexOf(button)
  // `at` counts negative numbers from the end: left from the first gives -1, the last button.
  // Going right wraps by the remainder. Other keys give undefined and keep their usual effect.
  const next = { Home: 0, End: -1, ArrowRight: (now + 1) % buttons.length, ArrowLeft: now - 1 }[key]
  if (next === undefined) return
  event.preventDefault()
  buttons.at(next)?.focus()
}
