/** The file that tells the native hook which drags to report, kept in step with the cloud's configuration. */
import fs from 'node:fs/promises'
import path from 'node:path'
import type { WindowsTarnEntryConfig } from '../../../foundation/cloud-config'
import { errorMessage } from '../../../lib/coded-error'
import { FILE_DROP_CONFIG_FILENAME } from './contract'

const FILE_DROP_CONFIG_TTL_MS = 86_400_000
const RENEWAL_MS = FILE_DROP_CONFIG_TTL_MS / 2
const FIRST_RETRY_MS = 5000
const MAX_RETRY_MS = 30_000

export interface NativeConfigOptions {
  nativeRoot: string
  resolveConfig: () => Promise<WindowsTarnEntryConfig | null>
  /** Runs a task later, unless the client quits first. */
  schedule: (task: () => void, delayMs: number) => void
  isQuitting: () => boolean
}

export function createNativeConfig(options: NativeConfigOptions) {
  const { nativeRoot, isQuitting, schedule } = options
  let current: WindowsTarnEntryConfig | undefined

  return {
    /** Nothing until the cloud has answered. */
    current: () => current,
    refreshFileDropConfig,

    /** To be called at every start, so that the list of an earlier run is never used. */
    async disable() {
      await writeNativeFileDropConfig(nativeRoot).catch(error =>
        console.error(`[file-drop] write disabled native config failed: ${errorMessage(error)}`),
      )
    },
  }

  /** Goes on by itself: again after a failure, and again long before the file runs out. */
  async function refreshFileDropConfig(retryMs = FIRST_RETRY_MS) {
    try {
      if (isQuitting()) return
      const config = await options.resolveConfig()
      if (isQuitting()) return
      if (!config) throw new Error('FILE_DROP_CLOUD_CONFIG_UNAVAILABLE')
      const { enabled } = await writeNativeFileDropConfig(nativeRoot, config)
      if (isQuitting()) return
      current = config
      const counts = `extensions=${config.allowedExtensions.length} quickIssues=${config.quickIssues.length}`
      const route = config.speedBallTrigger || 'main_window'
      console.log(`[file-drop] cloud config enabled=${enabled} ${counts} route=${route}`)
      schedule(() => refreshFileDropConfig(), RENEWAL_MS)
    } catch (error) {
      if (isQuitting()) return
      console.error(`[file-drop] refresh native config failed: ${errorMessage(error)}`)
      console.log(`[file-drop] cloud config retry scheduled delayMs=${retryMs}`)
      schedule(() => refreshFileDropConfig(Math.min(retryMs * 2, MAX_RETRY_MS)), retryMs)
    }
  }
}

async function writeNativeFileDropConfig(nativeRoot: string, cloudConfig?: WindowsTarnEntryConfig) {
  if (!path.isAbsolute(nativeRoot)) throw new TypeError('nativeRoot must be an absolute path')
  const config = buildNativeFileDropConfig(cloudConfig)
  const draft = path.join(
    nativeRoot,
    `.${FILE_DROP_CONFIG_FILENAME}.${process.pid}.${Date.now()}.tmp`,
  )
  await fs.mkdir(nativeRoot, { recursive: true })
  try {
    await fs.writeFile(draft, `${JSON.stringify(config)}\n`, { mode: 0o600 })
    await fs.rename(draft, path.join(nativeRoot, FILE_DROP_CONFIG_FILENAME))
  } finally {
    await fs.rm(draft, { force: true }).catch(() => {})
  }
  return config
}

/** A limit of 0 is none: the page's upload applies its own. */
function buildNativeFileDropConfig(cloudConfig?: WindowsTarnEntryConfig) {
  const allowedExtensions = cloudConfig?.enabled ? cloudConfig.allowedExtensions : []
  const enabled = allowedExtensions.length > 0
  const now = Date.now()
  return {
    schemaVersion: 1,
    enabled,
    protocolVersion: 1,
    allowedExtensions,
    maxFileCount: 0,
    maxTotalBytes: 0,
    configUpdatedAt: now,
    configExpiresAt: now + (enabled ? FILE_DROP_CONFIG_TTL_MS : 0),
  }
}
