/** Lets the loading page hear the progress, ask for a repair or go on, and do nothing else. */
import { contextBridge, ipcRenderer } from 'electron'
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

ipcRenderer.on(STARTUP_PROGRESS_CHANNEL.name, (_event, progress: StartupProgress) => {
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
  retryRepair: () => ipcRenderer.invoke(STARTUP_REPAIR_CHANNEL.name),
  continueToApp: () => ipcRenderer.invoke(STARTUP_CONTINUE_CHANNEL.name),
}

contextBridge.exposeInMainWorld('startupLoading', startupLoading)

// The style sheet gives the card its margin where the system draws no shadow.
addEventListener('DOMContentLoaded', () => {
  const { dataset, style } = document.documentElement
  dataset.platform = process.platform
  style.setProperty('--shadow-inset', `${STARTUP_WINDOW_GEOMETRY.macShadowInset}px`)
})
