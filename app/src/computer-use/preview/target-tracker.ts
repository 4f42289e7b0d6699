/**
 * Turns the driver's publications into the preview's target: a new window is shown once it is proven present, and is
 * retired when it dies. The same window published again changes nothing on the page.
 */
import { quietly } from '../../lib/quietly'
import type { PreviewSources } from '../broker'
import { DEFAULT_NAME, SOURCE } from './channels'
import { createComputerUsePreviewLifecycle } from './liveness'
import { createPictures, type PicturesOptions, type PreviewTarget } from './pictures'
import type { PreviewView } from './preview-view'
import { watchTargetFile } from './target-file'

const REFRESH_INTERVAL_MS = 1000

export interface TargetTrackerOptions extends Pick<PicturesOptions, 'electron'> {
  sources: PreviewSources
  /** Records hold ids and codes only: no name, title, path or picture. */
  onDiagnostic: (record: object) => void
}

/** `retired` holds the windows that have died, and outlives a lease. */
export function createTargetTracker(
  { electron, sources, onDiagnostic }: TargetTrackerOptions,
  view: PreviewView,
  retired: Set<string>,
) {
  const reported = new Set<string>()
  let target: PreviewTarget | undefined
  let lastStamp: string | undefined
  let stopFollowing = () => {}
  const isCurrent = (noted: PreviewTarget) => noted === target && noted.state === 'bound'
  const pictures = createPictures({ electron, view, isCurrent, report })
  const { getConnection, getLease, isAvailable } = sources
  const observer = createComputerUsePreviewLifecycle({
    getConnection,
    getLease,
    isAvailable,
    onChange,
    onDiagnostic: code => report('lifecycle', code),
  })

  return {
    target: () => target,
    isCurrent,
    report,

    start() {
      const file = watchTargetFile(sources.getWindowTargetPath(), onRead)
      const timer = setInterval(() => {
        view.update()
        void file.refresh()
        if (target) pictures.refresh(target)
      }, REFRESH_INTERVAL_MS)
      stopFollowing = () => {
        file.close()
        clearInterval(timer)
      }
      void file.refresh()
    },

    stop() {
      target = undefined
      stopFollowing()
      observer.stop()
      remember()
    },
  }

  function onRead(windowId: string, stamp: string | undefined) {
    const isSameWindow = windowId === target?.windowId
    if (!isSameWindow || stamp !== lastStamp) {
      lastStamp = stamp
      if (isSameWindow && target?.state !== 'closed') report('target', 'same_target_preserved')
      else selectTarget(windowId)
      observer.select(windowId, stamp, { requirePresent: target?.state === 'closed' })
      void observer.observe()
    }
    if (target) pictures.lookUp(target)
  }

  function selectTarget(windowId: string) {
    const { revision } = advance(windowId, retired.has(windowId) ? 'closed' : 'unproven')
    reported.clear()
    report('target', retired.has(windowId) ? 'retired_target_reselected' : 'target_selected')
    view.send(SOURCE, {
      id: `pending:${windowId}`,
      name: DEFAULT_NAME,
      icon: null,
      capture: false,
      revision,
    })
  }

  function onChange(windowId: string, change: 'present' | 'closed') {
    if (windowId !== target?.windowId) return
    if (change === 'present' && target.state !== 'bound') {
      retired.delete(windowId)
      const bound = advance(windowId, 'bound')
      report('lifecycle', 'target_bound')
      remember(bound)
      view.send(SOURCE, { id: `pending:${windowId}`, capture: false, revision: bound.revision })
      pictures.lookUp(bound)
    } else if (change === 'closed' && target.state !== 'closed') {
      retired.add(windowId)
      const { revision } = advance(windowId, 'closed')
      report('lifecycle', 'target_closed')
      view.send(SOURCE, { id: null, capture: false, revision })
    }
  }

  /** Makes everything stale that began for the last revision, a press on the view included. */
  function advance(windowId: string, state: PreviewTarget['state']): PreviewTarget {
    target = { windowId, state, revision: (target?.revision ?? 0) + 1 }
    remember()
    view.endDrag()
    view.update()
    return target
  }

  /** Tells activation which window is shown, or that none is. When that fails a click finds out by itself. */
  function remember(bound?: PreviewTarget) {
    sources.rememberTarget(bound?.windowId, bound && (() => isCurrent(bound))).catch(() => {})
  }

  function report(phase: string, code: string, elapsedMs?: number) {
    const { windowId, revision } = target ?? {}
    const key = `${revision} ${phase} ${code}`
    if (reported.has(key)) return
    reported.add(key)
    quietly(() =>
      onDiagnostic({
        kind: 'state',
        phase,
        code,
        windowId,
        revision,
        elapsedMs,
        source: 'desktop-preview',
        platform: process.platform,
      }),
    )
  }
}

export type TargetTracker = ReturnType<typeof createTargetTracker>
