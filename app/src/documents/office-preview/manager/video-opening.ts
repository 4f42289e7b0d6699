/** Follows the steps in which a film's editor opens, to tell how long each has taken. */
import { PACKAGE_VERSION } from '../../../foundation/version'
import { steadyNow } from '../../../lib/clock'
import type { VideoOpenStage } from '../../../video-workspace/contracts'
import {
  type VideoOpenDiagnostic,
  videoOpenFailure,
} from '../../../video-workspace/engine/open-failure'

export type VideoOpening = ReturnType<typeof trackVideoOpening>

export function trackVideoOpening() {
  const durations: Partial<Record<VideoOpenStage, number>> = {}
  const openedAt = steadyNow()
  let current: VideoOpenStage = 'view'
  let since = openedAt

  return {
    enter,
    diagnose(diagnosticId: string, cause: unknown): VideoOpenDiagnostic {
      const elapsedMs = enter(current)
      const times = { elapsedMs, stageDurations: durations }
      const clientVersion = PACKAGE_VERSION
      return videoOpenFailure(cause, { stage: current, diagnosticId, clientVersion, ...times })
    },
  }

  /** Returns the time since the opening began. */
  function enter(next: VideoOpenStage): number {
    const now = steadyNow()
    durations[current] = (durations[current] ?? 0) + Math.max(0, now - since)
    current = next
    since = now
    return now - openedAt
  }
}
