/** The client's check for newer components: once after the start, and whenever a page asks. */
import { codedError, errorMessage } from '../../lib/coded-error'
import type { CoreFolders } from '../deployment/resource-paths'
import { errorCode } from './protocol/update-error'
import type { ResourceUpdateResult } from './update-result'

/** After the core's start has settled. */
export const RESOURCE_CHECK_DELAY_MS = 120_000

interface ComponentCheckOptions {
  checkAndDownload: (binaries: CoreFolders) => Promise<ResourceUpdateResult[]>
  sourceBinaries: () => CoreFolders | null
  prepareBuiltinAssets: () => Promise<{ terminalOutcome?: string; requestStatus?: string }>
}

export function createComponentCheck(options: ComponentCheckOptions) {
  let resourceCheckPromise: Promise<ResourceUpdateResult[]> | undefined

  return { checkResourceUpdates, checkAndLog }

  /** Never rejects. */
  async function checkAndLog() {
    try {
      for (const { artifact, appName, state, error } of await checkResourceUpdates()) {
        const detail = error ? ` detail=${errorCode(error, errorMessage(error))}` : ''
        console.log(`[main] resource update ${artifact ?? appName} state=${state}${detail}`)
      }
    } catch (error) {
      console.error(`[main] resource update check failed: ${errorMessage(error)}`)
    }
  }

  /** Callers that come while a check runs share it. */
  function checkResourceUpdates(): Promise<ResourceUpdateResult[]> {
    // On macOS the components lie in the signed application bundle, and are only replaced with it.
    if (process.platform === 'darwin') return Promise.resolve([])
    resourceCheckPromise ??= check().finally(() => {
      resourceCheckPromise = undefined
    })
    return resourceCheckPromise
  }

  async function check() {
    const binaries = options.sourceBinaries()
    if (!binaries) throw codedError('BINARY_MISSING', 'no core is installed')
    const results = await options.checkAndDownload(binaries)
    if (results.some(result => result.activated)) await prepareBuiltinAssets()
    return results
  }

  /** The core also prepares them at its next start, so a failure here loses nothing. */
  async function prepareBuiltinAssets() {
    const subject = '[main] builtin assets preparation after update'
    try {
      const result = await options.prepareBuiltinAssets()
      const { terminalOutcome = 'unknown', requestStatus = 'unknown' } = result
      console.log(`${subject} outcome=${terminalOutcome} status=${requestStatus}`)
    } catch (error) {
      console.error(`${subject} failed: ${errorMessage(error)}`)
    }
  }
}
