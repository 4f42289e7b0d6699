/** One Escape closes one thing: a popup first, then the newest of the editor's own panels and toolbars. */
import { type RefObject, useEffect, useRef } from 'react'
import { isComposing } from '../../lib/composition'

const POPUPS = '[data-lattice-popover-portal]'

/** The open panels and toolbars, oldest first. */
const layers: symbol[] = []

export function useEscape(
  ref: RefObject<HTMLElement>,
  onEscape: (event: KeyboardEvent) => void,
): void {
  const latest = useRef(onEscape)
  latest.current = onEscape
  useEffect(() => {
    const layer = Symbol()
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return
      const isUnderPopup = hasOpenPopup(ref.current) || isPopupOpen()
      if (isUnderPopup || layers.at(-1) !== layer) return
      event.preventDefault()
      latest.current(event)
    }
    layers.push(layer)
    document.addEventListener('keydown', onKeyDown)
    return () => {
      layers.splice(layers.indexOf(layer), 1)
      document.removeEventListener('keydown', onKeyDown)
    }
  }, [ref])
}

/** Menus, option lists and popovers, wherever the focus is. */
export const isPopupOpen = () => document.querySelector(POPUPS) !== null

/** The target lies in a popup that was opened from this element. */
export const isInOwnPopup = (element: HTMLElement | null, target: Element) =>
  hasOpenPopup(element) && target.closest(POPUPS) !== null

const hasOpenPopup = (element: HTMLElement | null) =>
  Boolean(element?.querySelector('[aria-haspopup][aria-expanded="true"]'))
