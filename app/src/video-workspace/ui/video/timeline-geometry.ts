/** Converts between times of the film and places on the timeline's track. */

/** Blank on both sides of the film. */
export const TIMELINE_PAD = 12
export const TILE = 100
export const HIGHEST_SCALE = 400
export const LOWEST_SCALE = 0.01
export const LEAST_HEIGHT = 160
export const MOST_HEIGHT = 540

const STEPS = [0.1, 0.2, 0.5, 1, 2, 5, 10, 20, 30, 60, 120]
const LEAST_STEP_PIXELS = 64

export const clamp = (value: number, least: number, most: number) =>
  Math.min(most, Math.max(least, value))

/** `pps` is pixels a second. */
export function timelineGeometry(
  viewportWidth: number,
  duration: number,
  scale: number,
  isFitted: boolean,
) {
  const pad = 2 * TIMELINE_PAD
  if (isFitted) return { pps: Math.max(1, viewportWidth - pad) / duration, width: viewportWidth }
  return { pps: scale, width: Math.max(viewportWidth, pad + duration * scale) }
}

export const zoomFloor = (viewportWidth: number, duration: number) =>
  Math.min(4, Math.max(LOWEST_SCALE, (viewportWidth - 2 * TIMELINE_PAD) / duration))

export const timelineStep = (pps: number) =>
  STEPS.find(step => step * pps >= LEAST_STEP_PIXELS) ?? 300

export interface TimelineTick {
  time: number
  align: 'start' | 'center' | 'end'
}

/** The first tick, the last one, and those between them that are in view. */
export function timelineTicks(
  duration: number,
  pps: number,
  viewportLeft: number,
  viewportWidth: number,
  step: number,
): TimelineTick[] {
  const first = Math.max(1, Math.floor((viewportLeft - TIMELINE_PAD) / pps / step))
  const last = Math.min(
    Math.floor(duration / step),
    Math.ceil((viewportLeft + viewportWidth) / pps / step),
  )
  const ticks: TimelineTick[] = [{ time: 0, align: 'start' }]
  for (let index = first; index <= last; index++) {
    const time = index * step
    const isClear = Math.min(time, duration - time) * pps >= LEAST_STEP_PIXELS
    if (isClear) ticks.push({ time, align: 'center' })
  }
  return [...ticks, { time: duration, align: 'end' }]
}

/** The scale at a position of the slider. Equal steps of the slider multiply the scale by equal factors. */
export const scaleAt = (position: number, floor: number) =>
  floor * (HIGHEST_SCALE / floor) ** (position / 1000)

export const positionOf = (pps: number, floor: number) =>
  Math.round(
    (Math.log(clamp(pps, floor, HIGHEST_SCALE) / floor) / Math.log(HIGHEST_SCALE / floor)) * 1000,
  )
