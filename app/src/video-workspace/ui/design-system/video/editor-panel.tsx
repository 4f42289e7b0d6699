/** The editor's floating panel. It lies beside its anchor, or in the parent's corner, and closes on a press outside. */
import {
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
} from 'react'
import { isInOwnPopup, useEscape } from './escape'
import { keepInside, usePlace } from './placement'

const MARGIN = 12

/** Presses on these never close a panel: they open one, or take along what is written in it. */
const NEVER_OUTSIDE = '[data-video-panel-trigger]'

export interface VideoEditorPanelProps {
  label: string
  children: ReactNode
  anchorRef?: RefObject<HTMLElement>
  initialFocusRef?: RefObject<HTMLElement>
  /** With another number the open panel takes the focus again. */
  version?: number
  width?: 'edit' | 'contents' | 'queue'
  kind?: 'text' | 'annotation' | 'queue'
  /** Escape and a press outside call it. */
  onClose: () => void
}

export function VideoEditorPanel(props: VideoEditorPanelProps) {
  const {
    label,
    children,
    anchorRef,
    initialFocusRef,
    version,
    width = 'edit',
    kind,
    onClose,
  } = props
  const ref = useRef<HTMLDivElement>(null)
  const place = useCallback(
    (parent: DOMRect, panel: DOMRect) => {
      const anchor = anchorRef?.current?.getBoundingClientRect()
      const left = anchor ? anchor.right - parent.left + MARGIN : parent.width
      const top = anchor ? anchor.top - parent.top + 16 : MARGIN
      return {
        left: keepInside(left, panel.width, parent.width, MARGIN),
        top: keepInside(top, panel.height, parent.height, MARGIN),
      }
    },
    [anchorRef],
  )
  const [position, update] = usePlace(ref, MARGIN, place)
  // The anchor may have moved in any render.
  useLayoutEffect(update)
  useEffect(() => {
    const panel = ref.current
    const observer = new ResizeObserver(update)
    if (panel) observer.observe(panel)
    if (panel?.offsetParent) observer.observe(panel.offsetParent)
    return () => observer.disconnect()
  }, [update])
  useFocusInside(ref, anchorRef, initialFocusRef, version)
  useOutsidePress(ref, anchorRef, onClose)
  useEscape(ref, event => {
    event.stopPropagation()
    onClose()
  })
  return (
    <div
      ref={ref}
      role="dialog"
      aria-label={label}
      className="lds-video-panel"
      data-kind={kind}
      data-width={width}
      style={position}
    >
      {children}
    </div>
  )
}

/** Focus moves into the panel as it appears, and back to where it was when the panel goes. */
function useFocusInside(
  panelRef: RefObject<HTMLElement>,
  anchorRef: RefObject<HTMLElement> | undefined,
  initialFocusRef: RefObject<HTMLElement> | undefined,
  version: number | undefined,
) {
  const before = useRef<Element | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a panel at another anchor begins anew
  useLayoutEffect(() => {
    const panel = panelRef.current
    if (!panel?.contains(document.activeElement)) before.current = document.activeElement
    const first =
      initialFocusRef?.current ??
      panel?.querySelector<HTMLElement>('textarea, input') ??
      panel?.querySelector('button')
    first?.focus({ preventScroll: true })
    if (first instanceof HTMLTextAreaElement) first.selectionStart = first.value.length
  }, [panelRef, anchorRef, initialFocusRef, version])
  useEffect(
    () => () => {
      const { current } = before
      if (document.activeElement?.closest('.lds-video-panel')) return // that has opened in its place
      if (current instanceof HTMLElement && current.isConnected)
        current.focus({ preventScroll: true })
    },
    [],
  )
}

function useOutsidePress(
  panelRef: RefObject<HTMLElement>,
  anchorRef: RefObject<HTMLElement> | undefined,
  onPress: () => void,
) {
  const pressRef = useRef(onPress)
  pressRef.current = onPress
  useEffect(() => {
    const onPointerDown = ({ target }: PointerEvent) => {
      if (!(target instanceof Element)) return
      if (panelRef.current?.contains(target) || anchorRef?.current?.contains(target)) return
      if (target.closest(NEVER_OUTSIDE) || isInOwnPopup(panelRef.current, target)) return
      pressRef.current()
    }
    document.addEventListener('pointerdown', onPointerDown)
    return () => document.removeEventListener('pointerdown', onPointerDown)
  }, [panelRef, anchorRef])
}
