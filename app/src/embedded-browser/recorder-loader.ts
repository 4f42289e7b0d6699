/**
 * Loads the recorder extension that a plug-in in the state directory brings, and offers its background page to
 * agents. The plug-in may be installed and the page may die at any time, so the loader keeps looking.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Extension, Extensions, WebContents } from 'electron'
import { errorMessage } from '../lib/coded-error'
import { type Fields, fieldsOf, textOf } from '../lib/values'
import type { EmbeddedBrowserManager } from './tabs/manager'

const PLUGIN_NAME = 'orvo-browser-use'
const EXTENSION_DIR = 'embedded_browser_extension'
const EXTENSION_NAME = '欧沃 Desk 浏览器辅助组件'
/** One plain folder name, so the extension always lies inside the plug-in. */
const VERSION_PATTERN = /^[A-Za-z0-9][A-Za-z0-9.+-]{0,63}$/
const BACKGROUND_KINDS = ['backgroundPage', 'serviceWorker']
const RETRY_MS = 1000
const BACKGROUND_TIMEOUT_MS = 10_000
const LOOK_EVERY_MS = 50

interface RecorderLoaderOptions {
  stateDir: string
  /** The extensions of the tabs' session. */
  extensions: Pick<Extensions, 'loadExtension' | 'removeExtension'>
  getAllWebContents: () => WebContents[]
  manager: Pick<EmbeddedBrowserManager, 'recorderCapability' | 'setRecorderHost'>
  log: (line: string) => void
  retryMs?: number
  backgroundTimeoutMs?: number
}

export function createEmbeddedBrowserRecorderExtension(options: RecorderLoaderOptions) {
  const { stateDir, extensions, getAllWebContents, manager, log } = options
  const { retryMs = RETRY_MS, backgroundTimeoutMs = BACKGROUND_TIMEOUT_MS } = options
  let loaded: Extension | undefined
  let timer: NodeJS.Timeout | undefined
  let isAttempting = false
  let isStopped = false

  return {
    start: () => void attempt(),
    stop() {
      isStopped = true
      clearTimeout(timer)
    },
  }

  async function attempt() {
    if (isStopped || isAttempting) return
    isAttempting = true
    clearTimeout(timer)
    try {
      const folder = !manager.recorderCapability().ready && resolveRecorderExtensionPath(stateDir)
      if (folder) await register(folder)
    } catch (error) {
      log(`recorder extension unavailable: ${errorMessage(error)}`)
    }
    isAttempting = false
    if (!isStopped) timer = setTimeout(attempt, retryMs).unref()
  }

  async function register(folder: string) {
    loaded ??= await extensions.loadExtension(folder, { allowFileAccess: false })
    const { id, url } = loaded
    const webContents = await waitForBackgroundPage(url)
    if (isStopped) return
    if (!webContents) {
      loaded = undefined
      extensions.removeExtension(id)
    }
    if (!webContents || !manager.setRecorderHost({ extensionId: id, webContents }))
      throw new Error('recorder background page unavailable')
    log(`recorder extension ready id=${id}`)
  }

  async function waitForBackgroundPage(baseUrl: string): Promise<WebContents | undefined> {
    const deadline = performance.now() + backgroundTimeoutMs
    while (!isStopped && performance.now() < deadline) {
      const found = getAllWebContents().find(page => isBackgroundPage(page, baseUrl))
      if (found) return found
      await pause(LOOK_EVERY_MS, undefined, { ref: false })
    }
  }
}

/** The folder of the plug-in's current extension; undefined when there is none, or it is not the recorder. */
export function resolveRecorderExtensionPath(stateDir: string): string | undefined {
  const root = path.resolve(stateDir, 'runtime-plugins', PLUGIN_NAME)
  const current = readFields(path.join(root, 'current.json'))
  const version = textOf(current.version)
  if (current.name !== PLUGIN_NAME || !VERSION_PATTERN.test(version)) return
  const folder = path.join(root, 'versions', version, EXTENSION_DIR)
  const manifest = readFields(path.join(folder, 'manifest.json'))
  return manifest.manifest_version === 2 && manifest.name === EXTENSION_NAME ? folder : undefined
}

function isBackgroundPage(page: WebContents, baseUrl: string): boolean {
  if (page.isDestroyed() || page.isCrashed()) return false
  return BACKGROUND_KINDS.includes(page.getType()) && page.getURL().startsWith(baseUrl)
}

function readFields(file: string): Fields {
  try {
    return fieldsOf(JSON.parse(fs.readFileSync(file, 'utf8')))
  } catch {
    return {} // not installed, or being installed just now
  }
}
