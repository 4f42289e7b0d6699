/** The heights at which a pet may be drawn. */

export const SIZE = Object.freeze({ sizePx: 144, minSizePx: 80, maxSizePx: 240, sizeStepPx: 8 })

export function validSize(value: unknown): value is number {
  const { minSizePx, maxSizePx, sizeStepPx } = SIZE
  if (typeof value !== 'number') return false
  return value >= minSizePx && value <= maxSizePx && (value - minSizePx) % sizeStepPx === 0
}
