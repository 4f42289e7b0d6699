/** How agents reach the open editors, by opaque id, and how a page learns that an agent has changed one. */
import type { Sender } from '../../../lib/message-handlers'
import type { SelectionCheck } from '../channels'
import { saveBesideUser } from './guards'
import type { RuntimeLoader } from './office-runtime'
import type { Stage, View } from './stage'

export function createAgentAccess(stage: Stage, runtime: Pick<RuntimeLoader, 'ifLoaded'>) {
  function editorRecord(viewId: string): View | null {
    const view = stage.mounted.get(viewId)
    return view && isSeen(view) && !view.page.isDestroyed() ? view : null
  }

  return {
    editorRecord,

    listEditors: () =>
      stage
        .views()
        .filter(view => view.kind !== 'pdf' && isSeen(view))
        .map(({ viewId, fileName, kind, mode, state }) => ({
          fileId: viewId,
          fileName,
          kind,
          mode,
          ready: state === 'ready',
        })),

    async saveEditor(viewId: string): Promise<boolean> {
      const view = editorRecord(viewId)
      return !!view && saveBesideUser(stage, view)
    },

    editorSlidesAgent(viewId: string): unknown {
      const view = editorRecord(viewId)
      return (view?.kind === 'pptx' && runtime.ifLoaded()?.orvoSlidesAgent?.(view.page)) || null
    },

    markAgentWrite(viewId: string) {
      const view = stage.mounted.get(viewId)
      if (view) view.changedAt = performance.now()
    },

    /** Whether a selection that the page queued at the time `since` can still be trusted. */
    checkSelection(viewId: string, owner: Sender, since: number): SelectionCheck {
      const stale = { succ: true, fresh: false } as const
      const view = editorRecord(viewId)
      if (!view) return { ...stale, reason: 'closed' }
      if (!stage.owned(viewId, owner)) return { ...stale, reason: 'not_owner' }
      const queuedAt = performance.now() - Math.max(0, Date.now() - since)
      if ((view.changedAt ?? -Infinity) > queuedAt) return { ...stale, reason: 'changed' }
      return { succ: true, fresh: true }
    },
  }
}

/** False for an editor that is closing, or was closed and could not be saved: nobody would see an agent's change. */
function isSeen({ life }: View): boolean {
  return life !== 'leaving' && life !== 'kept'
}
