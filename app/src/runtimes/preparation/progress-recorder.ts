/** Puts the progress of a start's preparation on the start-up timeline and into the log. */
import type { StartupTimeline } from '../../startup/timeline'
import type { PreparationProgress } from './preparation-context'

const RESOURCE_PHASE_KEYS: Record<string, string> = { checking: '校验', extracting: '解压' }

interface ProgressRecorderOptions {
  timeline: Pick<StartupTimeline, 'markSpan'>
  loopMonitor: { setStage(stage: string): void }
}

export function createProgressRecorder({ timeline, loopMonitor }: ProgressRecorderOptions) {
  /** How to end the span of each archive in work. */
  const openSpans = new Map<string | null, () => void>()
  // Set by the first report, whatever its phase, so the total also covers the time before the
  // first archive.
  let endPreparation: ((outcome?: string) => void) | undefined

  return (report: PreparationProgress) => {
    const { phase, artifact, progress, errorCode } = report
    loopMonitor.setStage(`resources-${phase}`)
    recordResourcePhase(report)
    const state = `phase=${phase} artifact=${artifact ?? '-'} progress=${progress}`
    const line = `[main] resource preparation ${state}${errorCode ? ` errorCode=${errorCode}` : ''}`
    if (phase === 'error') console.error(line)
    else console.log(line)
  }

  function recordResourcePhase({ phase, artifact, errorCode }: PreparationProgress) {
    endPreparation ??= timeline.markSpan('资源准备总计')
    // An archive has one open span at most: its "extracting" report ends the "checking" span
    // before a new one begins. Other phases have no key and only end what was open.
    openSpans.get(artifact)?.()
    openSpans.delete(artifact)
    const key = RESOURCE_PHASE_KEYS[phase]
    if (key) openSpans.set(artifact, timeline.markSpan(`${key}-${artifact}`))
    if (phase !== 'complete' && phase !== 'error') return
    // A run that fails may leave archives in the middle of a phase, and their spans must not stay
    // open. The total ends last, with the error code as its outcome if there is one.
    for (const end of openSpans.values()) end()
    openSpans.clear()
    endPreparation(phase === 'error' ? errorCode || 'error' : undefined)
  }
}
