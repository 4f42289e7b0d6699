import { useEffect, useRef } from 'react'
import { isComposing } from '../lib/composition'
import { runSafely } from '../lib/run-safely'
import {
  type GlobalModalLayer,
  isTopGlobalModalLayer,
  modalDelegatedEscapeEvents,
} from './modal-layer'

type EscapeCallback = (event: KeyboardEvent) => void

/**
 * One press of Escape closes only the topmost overlay. A dialog hears the key before anything else on the page, and
 * takes it unless a popup lies above. Radix would then close the dialog all the same, which only cancelling the key
 * prevents: such a key is marked, so that the popup still takes it. Returns the handler for Radix.
 */
export function useDialogEscape(
  open: boolean,
  layer: GlobalModalLayer,
  dismiss: () => void,
  onEscapeKeyDown?: EscapeCallback,
): EscapeCallback {
  const latest = useRef({ layer, dismiss, onEscapeKeyDown })
  latest.current = { layer, dismiss, onEscapeKeyDown }

  useEffect(() => {
    if (!open) return
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || isComposing(event) || event.defaultPrevented) return
      if (!isOnTop(latest.current.layer)) return
      runSafely(() => latest.current.onEscapeKeyDown?.(event))
      if (event.defaultPrevented) return
      event.stopImmediatePropagation()
      event.preventDefault()
      latest.current.dismiss()
    }
    window.addEventListener('keydown', onKeyDown, true)
    return () => window.removeEventListener('keydown', onKeyDown, true)
  }, [open])

  return event => {
    if (event.defaultPrevented) return
    if (isComposing(event)) event.preventDefault()
    else if (isOnTop(latest.current.layer)) latest.current.onEscapeKeyDown?.(event)
    else {
      modalDelegatedEscapeEvents.add(event)
      event.preventDefault()
    }
  }
}

function isOnTop(layer: GlobalModalLayer): boolean {
  return isTopGlobalModalLayer(layer) && !hasChildPopover(layer)
}

function hasChildPopover(layer: GlobalModalLayer): boolean {
  const popups = document.querySelectorAll<HTMLElement>('[data-lattice-popover-portal]')
  return Array.from(popups).some(
    ({ style }) => style.visibility !== 'hidden' && Number(style.zIndex) > layer.content.zIndex,
  )
}
