/** A menu at the pointer, opened by a secondary click. */
import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { useFocusBeyondDialog } from './dialog-focus'
import { MenuContext, MenuItem } from './menu'
import { useModalChildLayer } from './modal-layer'

export interface ContextMenuItem {
  /** Also tells the item from the others of its menu. */
  label: string
  onSelect: () => void
  disabled?: boolean
  destructive?: boolean
}

export interface ContextMenuProps {
  label: string
  items: readonly ContextMenuItem[]
  children: ReactNode
}

/**
 * `point` is both the switch and the position: null means closed. The menu is mounted only while a
 * point is set, so its effects begin on opening and are undone on closing.
 */
export function ContextMenu({ label, items, children }: ContextMenuProps) {
  const [point, setPoint] = useState<{ left: number; top: number } | null>(null)
  const focusedBefore = useRef<Element | null>(null)
  // Made once, so that `onClose` stays the same function and the listeners in `MenuAtPoint` aren't
  // replaced on each render. That works because it uses only a state setter and a ref.
  const menu = useMemo(
    () => ({
      close: () => {
        setPoint(null)
        if (focusedBefore.current instanceof HTMLElement)
          focusedBefore.current.focus({ preventScroll: true })
      },
    }),
    [],
  )
  const openAtPointer = (event: MouseEvent) => {
    event.preventDefault()
    // Recorded only when the menu was closed: while it is open, the focus lies on one of its rows,
    // which disappears on closing.
    if (!point) focusedBefore.current = document.activeElement
    // Measured from the window's corner: a click at 120, 80 becomes left 120 and top 80 in the
    // menu's style.
    setPoint({ left: event.clientX, top: event.clientY })
  }
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the children are what the menu is for */}
      <div className="lds-context-target" onContextMenu={openAtPointer}>
        {children}
      </div>
      {point && (
        <MenuContext.Provider value={menu}>
          <MenuAtPoint label={label} point={point} onClose={menu.close}>
            {items.map(item => (
              <MenuItem
                key={item.label}
                onSelect={item.onSelect}
                disabled={item.disabled}
                destructive={item.destructive}
              >
                {item.label}
              </MenuItem>
            ))}
          </MenuAtPoint>
        </MenuContext.Provider>
      )}
    </>
  )
}

interface MenuAtPointProps {
  label: string
  point: { left: number; top: number }
  onClose: () => void
  children: ReactNode
}

function MenuAtPoint({ label, point, onClose, children }: MenuAtPointProps) {
  const menuRef = useRef<HTMLDivElement>(null)
  const layer = useModalChildLayer()
  // Must come before the next effect: layout effects run in order, and the dialog must already be
  // kept from hearing when the focus moves to the first row.
  useFocusBeyondDialog(menuRef, layer !== null)
  useLayoutEffect(() => enabledRows(menuRef)[0]?.focus(), [])
  useEffect(() => {
    // Heard in the capture phase, so that an element which stops the event can't keep the menu
    // open. A press inside is left for the row's own click.
    const onPress = (event: PointerEvent) => {
      if (!menuRef.current?.contains(event.target as Node)) onClose()
    }
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      if (event.key === 'Escape') onClose()
    }
    document.addEventListener('pointerdown', onPress, true)
    window.addEventListener('keydown', onKeyDown)
    return () => {
      // The capture flag has to match the one used for adding, or the listener would stay.
      document.removeEventListener('pointerdown', onPress, true)
      window.removeEventListener('keydown', onKeyDown)
    }
  }, [onClose])

  const moveFocus = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    const rows = enabledRows(menuRef)
    const current = rows.indexOf(document.activeElement as HTMLElement)
    // Other keys have no step, and a focus outside the enabled rows gives no place to count from.
    if (!step || current < 0) return
    event.preventDefault()
    // Wraps at both ends. With three rows, down from the last gives 3 % 3 = 0, the first; up from
    // the first gives -1, which `at` reads as the last.
    rows.at((current + step) % rows.length)!.focus()
  }
  return createPortal(
    <div
      ref={menuRef}
      role="menu"
      aria-label={label}
      data-lds-component="context-menu"
      className="lds-popover lds-menu lds-context-menu"
      style={{ ...point, ...layer?.content, ...(layer && { pointerEvents: 'auto' }) }}
      onKeyDown={moveFocus}
    >
      {children}
    </div>,
    document.body,
  )
}

/**
 * Reads the rows from the page in document order at each call, so a row that has since been
 * disabled is skipped. Gives an empty list when the menu isn't mounted.
 */
function enabledRows(menuRef: RefObject<HTMLElement>): HTMLElement[] {
  const rows = menuRef.current?.querySelectorAll<HTMLElement>('[role=menuitem]:not(:disabled)')
  return Array.from(rows ?? [])
}
