/** Connects the ordered quit to Electron. A quit during the start works as well: it releases what exists by then. */
import { app, dialog, globalShortcut } from 'electron'
import type { DraftGuards } from '../src/documents/office-preview/page/draft-guards'
import type { Statistic } from '../src/foundation/telemetry/statistics'
import { createOrderedQuit } from '../src/quit/ordered-quit'
import type { QuitGate } from '../src/quit/quit-gate'
import type { createReleases } from '../src/quit/releases'

export interface QuitOptions {
  quitGate: QuitGate
  releases: ReturnType<typeof createReleases>
  statistic: Pick<Statistic, 'report'>
  stopTimers: () => void
}

export function wireQuit({ quitGate, releases, statistic, stopTimers }: QuitOptions) {
  let drafts: DraftGuards | undefined
  const quit = createOrderedQuit({
    cloudEdits: {
      resourceIds: () => drafts?.cloudResourceIds() ?? [],
      save: async () => drafts?.saveCloudEdits() ?? true,
    },
    closeDocuments: async () => drafts?.closeDocuments() ?? true,
    app,
    dialog,
    gate: quitGate,
    stopTimers,
    releaseAll: releases.releaseAll,
  })
  releases.add('statistics', () => void statistic.report('app_close'))
  releases.add('shortcuts', () => globalShortcut.unregisterAll())
  quitGate.onBeforeQuit(quit.onBeforeQuit)
  // A page that refused to go now would keep alive a client without tray and services.
  app.on('web-contents-created', (_event, contents) => {
    contents.on('will-prevent-unload', event => {
      if (quit.isCleaningUp()) event.preventDefault()
    })
  })
  // Without this listener Electron quits by itself; closing the last window must not end the client.
  app.on('window-all-closed', () => {})
  return {
    ...quit,
    /** Documents exist only once the desktop is open. */
    guardDrafts(guards: DraftGuards) {
      drafts = guards
    },
  }
}
