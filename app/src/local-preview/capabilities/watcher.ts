/** Follows a previewed file and reports, once it has settled, that it changed, was deleted or is there again. */
import fs, { type Stats } from 'node:fs'
import path from 'node:path'
import { foreignFiles } from '../../lib/foreign-files'

export interface FileReport {
  eventType: 'changed' | 'deleted' | 'recreated'
  stat?: Stats
}

interface WatcherOptions {
  initialStat: Stats
  /** The folder of the file's assets: any change below it counts as a change of the file. */
  watchRoot?: string
  /** Quiet time after the last notification. */
  debounceMs?: number
  /** The pause between two reads that must agree. */
  stabilityMs?: number
  pollIntervalMs?: number
}

/** Nothing here keeps the process alive. */
export function createLocalPreviewWatcher(
  file: string,
  report: (change: FileReport) => void,
  options: WatcherOptions,
) {
  const { watchRoot, debounceMs = 180, stabilityMs = 250, pollIntervalMs = 500 } = options
  const folderWatchers: fs.FSWatcher[] = []
  let reported = statSignature(options.initialStat)
  let isClosed = false
  /** Moves with every notification, and so discards the inspection that is under way. */
  let generation = 0
  /** Stays until a report is made, so that a later notification for the file alone does not drop an asset's change. */
  let isForced = false
  let timer: NodeJS.Timeout | undefined
  let polled = reported
  let isPolling = false

  watchFolders()
  // Network drives and linked files give no notifications. Node.js's own `watchFile` would hold a file thread for each
  // file on a server that hangs.
  const polling = setInterval(poll, pollIntervalMs).unref()

  return {
    close() {
      isClosed = true
      generation++
      clearTimeout(timer)
      clearInterval(polling)
      for (const watcher of folderWatchers.splice(0)) watcher.close()
    },
  }

  function watchFolders() {
    const folder = path.dirname(file)
    if (!watchRoot) {
      watchFolder(folder, false, name => (!name || name === path.basename(file)) && schedule(false))
    } else if (!watchFolder(watchRoot, true, () => schedule(true))) {
      for (const each of new Set([watchRoot, folder]))
        watchFolder(each, false, () => schedule(true))
    }
  }

  /** The polling remains when a folder can't be watched, now or later. */
  function watchFolder(folder: string, recursive: boolean, onName: (name: string | null) => void) {
    try {
      const watcher = fs.watch(folder, { recursive, persistent: false }, (_, name) => onName(name))
      folderWatchers.push(watcher.on('error', () => {}))
      return true
    } catch {
      return false
    }
  }

  async function poll() {
    if (isPolling) return
    isPolling = true
    const signature = statSignature(await lookUp())
    isPolling = false
    if (signature !== polled) schedule(false)
    polled = signature
  }

  /** What can't be read counts as missing. */
  function lookUp(): Promise<Stats | undefined> {
    return foreignFiles.stat(file).catch(() => undefined)
  }

  function schedule(force: boolean) {
    if (isClosed) return
    isForced ||= force
    generation++
    clearTimeout(timer)
    timer = setTimeout(inspect, debounceMs).unref()
  }

  async function inspect(previous?: string) {
    const started = generation
    const found = await lookUp()
    if (generation !== started) return
    const stat = found?.isFile() ? found : undefined
    const signature = statSignature(stat)
    if (signature === previous) settle(stat)
    else timer = setTimeout(inspect, stabilityMs, signature).unref()
  }

  function settle(stat: Stats | undefined) {
    const [existed, signature] = [reported !== '', statSignature(stat)]
    const isNews = signature !== reported || (isForced && existed)
    isForced = false
    reported = signature
    if (isNews) report({ eventType: !stat ? 'deleted' : existed ? 'changed' : 'recreated', stat })
  }
}

function statSignature(stat: Stats | undefined): string {
  return stat ? [stat.size, stat.mtimeMs, stat.ctimeMs, stat.ino].join(':') : ''
}
