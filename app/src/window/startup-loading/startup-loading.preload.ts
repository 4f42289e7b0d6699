/** Lets the loading page hear the progress, ask for a repair or go on, and do nothing else. */
import { contextBridge } from 'electron'
import { ask, subscribe } from '../../lib/messages.preload'
import {
  STARTUP_CONTINUE_CHANNEL,
  STARTUP_PROGRESS_CHANNEL,
  STARTUP_REPAIR_CHANNEL,
  STARTUP_WINDOW_GEOMETRY,
  type StartupLoadingBridge,
  type StartupProgress,
} from './startup-loading-messages'

type Listener = (progress: StartupProgress) => void

const listeners = new Set<Listener>()
let latest: StartupProgress | undefined

subscribe(STARTUP_PROGRESS_CHANNEL, progress => {
  latest = progress
  for (const listener of listeners) listener(progress)
})

const startupLoading: StartupLoadingBridge = {
  onProgress(listener) {
    if (typeof listener !== 'function') return () => {}
    listeners.add(listener)
    if (latest) listener(latest)
    return () => {
      listeners.delete(listener)
    }
  },
  retryRepair: () => ask(STARTUP_REPAIR_CHANNEL),
  continueToApp: () => ask(STARTUP_CONTINUE_CHANNEL),
}

contextBridge.exposeInMainWorld('startupLoading', startupLoading)

// The style sheet gives the card its margin where the system draws no shadow.
addEventListener('DOMContentLoaded', () => {
  const { dataset, style } = document.documentElement
  dataset.platform = process.platform
  style.setProperty('--shadow-inset', `${STARTUP_WINDOW_GEOMETRY.macShadowInset}px`)
})
