/** Carries a move along the canvas axes into the space in which a node's own translate is applied. */

/** The linear part a, b, c, d of the inverse of all transforms around a node. */
export type VideoMoveBasis = readonly [a: number, b: number, c: number, d: number]

/** A node's translate, in CSS pixels. */
export interface VideoTranslation {
  x: number
  y: number
}

/** Returns undefined for a basis that allows no move. */
export function parseVideoMoveBasis(value: unknown): VideoMoveBasis | undefined {
  if (!Array.isArray(value) || value.length !== 4 || ![...value].every(Number.isFinite)) return
  const [a, b, c, d] = value as unknown as VideoMoveBasis
  return a * d === b * c ? undefined : [a, b, c, d]
}

export function parseVideoTranslation(value: unknown): VideoTranslation | undefined {
  const { x, y } = (value ?? {}) as Record<string, unknown>
  if (Number.isFinite(x) && Number.isFinite(y)) return { x: x as number, y: y as number }
}

export function localVideoMove([a, b, c, d]: VideoMoveBasis, dx: number, dy: number) {
  return { dx: a * dx + c * dy, dy: b * dx + d * dy }
}
