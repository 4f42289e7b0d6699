import { useState } from 'react'

/** Whether an overlay is open: as its owner says, else as the overlay was last asked. The owner hears of every request. */
export function useOpenState(open: boolean | undefined, onOpenChange?: (open: boolean) => void) {
  const [ownOpen, setOwnOpen] = useState(false)
  const request = (next: boolean) => {
    if (open === undefined) setOwnOpen(next)
    onOpenChange?.(next)
  }
  return [open ?? ownOpen, request] as const
}
