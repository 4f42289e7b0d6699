import { type RefObject, useLayoutEffect } from 'react'

/**
 * A dialog takes the focus back as soon as it leaves the dialog's element. A popup opened inside the dialog lies
 * elsewhere in the document: this keeps the dialog from hearing that the focus went there.
 */
export function useFocusBeyondDialog(popupRef: RefObject<HTMLElement>, isInDialog: boolean) {
  useLayoutEffect(() => {
    if (!isInDialog) return
    const keepFromDialog = (event: FocusEvent) => {
      const receiver = event.type === 'focusin' ? event.target : event.relatedTarget
      if (popupRef.current?.contains(receiver as Node | null)) event.stopPropagation()
    }
    // The dialog listens on the document.
    document.body.addEventListener('focusin', keepFromDialog)
    document.body.addEventListener('focusout', keepFromDialog)
    return () => {
      document.body.removeEventListener('focusin', keepFromDialog)
      document.body.removeEventListener('focusout', keepFromDialog)
    }
  }, [popupRef, isInDialog])
}
