/** Follows the small file into which the driver writes the id of the window that it operated last. */
import fs from 'node:fs'
import path from 'node:path'

const MAX_WINDOW_ID = 2n ** 64n - 1n

/** Calls back after each read that found an id, with a stamp that changes whenever the file is written. */
export function watchTargetFile(
  file: string,
  onRead: (windowId: string, stamp: string | undefined) => void,
) {
  let isReading = false
  let isOwed = false
  let isClosed = false
  // With a short form of the folder's path, Windows can name the folder in place of the file.
  const folder =
    process.platform === 'win32' ? fs.realpathSync.native(path.dirname(file)) : path.dirname(file)
  const watcher = fs.watch(folder, (_event, name) => name === path.basename(file) && refresh())
  watcher.on('error', () => {}) // the file is also read once a second

  return {
    refresh,
    close() {
      isClosed = true
      watcher.close()
    },
  }

  async function refresh() {
    isOwed = true
    if (isReading) return
    isReading = true
    while (isOwed && !isClosed) {
      isOwed = false
      await read().catch(() => {}) // the preview never disturbs the agent
    }
    isReading = false
  }

  /** An empty or missing file says nothing about the window: the driver truncates it before it writes. */
  async function read() {
    const stamp = await targetFileVersion(file)
    const windowId = parseWindowId(await fs.promises.readFile(file, 'utf8'))
    if (stamp !== (await targetFileVersion(file))) isOwed = true
    else if (windowId && !isClosed) onRead(windowId, stamp)
  }
}

export function parseWindowId(text: string): string | null {
  const id = text.trim()
  return /^[1-9]\d{0,19}$/.test(id) && BigInt(id) <= MAX_WINDOW_ID ? id : null
}

async function targetFileVersion(file: string): Promise<string | undefined> {
  const stats = await fs.promises.stat(file, { bigint: true }).catch(() => undefined)
  return stats && [stats.dev, stats.ino, stats.size, stats.mtimeNs, stats.ctimeNs].join(':')
}
