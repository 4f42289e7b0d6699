/** The outlines of the common preset shapes. */
import { ARROWS } from './arrows'
import { BASIC } from './basic'
import { DIAGRAMS } from './diagrams'
import type { Outline } from './pen'

export const PRESETS = new Map(Object.entries({ ...BASIC, ...ARROWS, ...DIAGRAMS }))

/** `handles` are the file's adjust values by name. Nothing for a shape that has no outline here. */
export function presetOutline(
  name: string,
  w: number,
  h: number,
  handles: Record<string, number> = {},
): Outline | undefined {
  const handle = (index: number) =>
    handles[`adj${index}`] ?? (index === 1 ? handles.adj : undefined)
  return PRESETS.get(name)?.({
    w,
    h,
    s: Math.min(w, h) || 0.01,
    adj(index, usual, most) {
      const value = (handle(index) ?? usual * 100_000) / 100_000
      return most === undefined ? value : Math.min(Math.max(value, 0), most)
    },
    angle: (index, usual) => (handle(index) ?? usual * 60_000) / 60_000,
  })
}
