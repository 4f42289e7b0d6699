/** What the steps of an update share. */
import { createBinaryUpdateManager } from './binary/binary-manager'
import { DEFAULT_DOWNLOAD_PROTOCOLS } from './offers'
import {
  createPendingStore,
  logUpdate,
  type PendingStoreOptions,
  updateStateDir,
} from './pending-store'
import type { DownloadProgress } from './protocol/download'
import { createUpdateReports } from './protocol/update-reports'
import { type EndpointOptions, resolveUpgradeEndpoint } from './protocol/upgrade-check'

export interface ResourceUpdateOptions extends PendingStoreOptions, EndpointOptions {
  clientVersion: string
  /** The device id. */
  mid?: string | null
  /**
   * Sent with the check request; `fetchOffer` does not pass them on to the download.
   */
  requestHeaders?: Record<string, string>
  /**
   * Written with the colon, as in `http:`.
   */
  allowedDownloadProtocols?: readonly string[]
  verbose?: boolean
  onProgress?: (progress: DownloadProgress & { artifact: string; version: string }) => void
}

export type UpdateContext = ReturnType<typeof createUpdateContext>

export function createUpdateContext(options: ResourceUpdateOptions) {
  const { platform = process.platform, arch = process.arch, log = logUpdate } = options
  const { stateDir = updateStateDir(), onProgress } = options
  // The variable counts only when the option is undefined, so an explicit `false` keeps the log
  // quiet even if it is set to `1`.
  const { verbose = process.env.ORVODESK_UPDATE_VERBOSE === '1' } = options
  const { clientVersion, mid, requestHeaders } = options
  // Created first, because the binary manager below takes its update root and must work in the
  // same folder.
  const store = createPendingStore(options)
  return {
    ...createUpdateReports(options),
    host: { platform, arch, stateDir },
    client: { clientVersion, mid, requestHeaders },
    endpoint: resolveUpgradeEndpoint(options),
    allowedDownloadProtocols: options.allowedDownloadProtocols ?? DEFAULT_DOWNLOAD_PROTOCOLS,
    store,
    binaryManager: createBinaryUpdateManager({ updateRoot: store.updateRoot, platform, arch, log }),
    onProgress,
    log,
    // Callers build the message even when it is dropped, so costly details don't belong in it.
    // `void` hides whatever `log` returns.
    logVerbose: (message: string) => void (verbose && log(message)),
  }
}
