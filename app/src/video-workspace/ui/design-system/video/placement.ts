/** Where a floating panel or toolbar lies inside its positioned parent. */
import { type RefObject, useCallback, useState } from 'react'

export interface Position {
  left: number
  top: number
}

/** The element's place, and how to compute it anew; an unchanged place renders nothing. */
export function usePlace(
  ref: RefObject<HTMLElement>,
  start: number,
  place: (parent: DOMRect, box: DOMRect) => Position | undefined,
): [Position, () => void] {
  const [position, setPosition] = useState({ left: start, top: start })
  const update = useCallback(() => {
    const element = ref.current
    const parent = element?.offsetParent
    if (!element || !parent) return
    const next = place(parent.getBoundingClientRect(), element.getBoundingClientRect())
    if (!next) return
    setPosition(now => (now.left === next.left && now.top === next.top ? now : next))
  }, [ref, place])
  return [position, update]
}

/** The nearest place that keeps `size` inside `room` with a margin; what is too large starts at the margin. */
export const keepInside = (at: number, size: number, room: number, margin: number) =>
  Math.max(margin, Math.min(room - size - margin, at))
