/**
 * Keeps the core's components current: asks the update service, downloads and verifies its offers,
 * and leaves them as pendings. A builtin package is put in place at once, a runtime by the next
 * preparation, the core's executable just before the core starts. Creating it does nothing yet.
 */
import { errorMessage } from '../../lib/coded-error'
import type { CoreFolders } from '../deployment/resource-paths'
import { activatePendingBinaries } from './binary/activation'
import { parseUpgradeResponse, type RemoteResource } from './offers'
import { errorCode, httpStatusOf } from './protocol/update-error'
import { logPairs } from './protocol/update-reports'
import {
  buildUpgradeCheckUrl,
  describeEntry,
  readEnvelope,
  requestJson,
} from './protocol/upgrade-check'
import { createResourceDownloader } from './resource-download'
import {
  createUpdateContext,
  type ResourceUpdateOptions,
  type UpdateContext,
} from './update-context'
import { type RunOptions, runUpdate } from './update-run'

export type ResourceUpdateService = ReturnType<typeof createResourceUpdateService>

export function createResourceUpdateService(options: ResourceUpdateOptions) {
  const context = createUpdateContext(options)
  // Keeps the raw records out of the service's own methods. A run still reaches them through
  // `context.store`.
  const { getPendingRecord: _, ...store } = context.store
  // Built once and used by both the public methods and the runs, so a direct `downloadResource`
  // call joins a download that a run has started.
  const steps = {
    check: (appName: string, currentVersion: string) => check(context, appName, currentVersion),
    downloadResource: createResourceDownloader(context),
  }

  return {
    ...store,
    ...steps,
    binaryManager: context.binaryManager,

    checkAndDownload: (binaries: CoreFolders, run?: RunOptions) =>
      runUpdate({ ...context, ...steps }, binaries, run),
    activatePendingBinaries: (binaries: CoreFolders) => activatePendingBinaries(context, binaries),
  }
}

async function check(
  context: UpdateContext,
  appName: string,
  currentVersion: string,
): Promise<RemoteResource[]> {
  const { allowedDownloadProtocols, client, count, endpoint, log } = context
  const { platform, arch } = context.host
  // An unsupported app name throws here, before anything is logged or counted.
  const url = buildUpgradeCheckUrl(endpoint, { ...client, currentVersion, platform, arch, appName })
  log(`checking app_name=${appName} ${logPairs({ currentVersion, platform, arch, url })}`)
  context.logVerbose(`request start app_name=${appName} url=${url}`)

  const fields = { app_name: appName, current_version: currentVersion }
  try {
    const payload = await ask(context, appName, url)
    // Logged before the offers are parsed, so the log also shows the entries of an answer that is
    // then refused.
    for (const entry of readEnvelope(payload).entries) {
      const described = logPairs({ exists: entry.exists, ...describeEntry(entry) })
      log(`response app_name=${appName} ${described}`)
    }
    const offers = parseUpgradeResponse(payload, {
      appName,
      platform,
      arch,
      allowedDownloadProtocols,
    })
    // Without offers `runRequest` has nothing to weigh and would count nothing, so the empty
    // answer is counted here. Otherwise `weighOffer` counts each offer.
    if (offers.length === 0) count('res_update_check', 'none', fields)
    return offers
  } catch (error) {
    // Covers failed requests and refused answers alike. The error is thrown on, and `runRequest`
    // makes a `check-failed` result of it.
    count('res_update_check', 'fail', { ...fields, error_code: errorCode(error) })
    throw error
  }
}

async function ask({ client, log, slsUpdate }: UpdateContext, appName: string, url: string) {
  try {
    // The `await` keeps a rejection inside this `try`, where it is logged and reported before it
    // goes on.
    return await requestJson(url, { headers: client.requestHeaders })
  } catch (error) {
    const [code, httpStatus, message] = [errorCode(error), httpStatusOf(error), errorMessage(error)]
    log(`check request failed app_name=${appName} ${logPairs({ url, code, httpStatus, message })}`)
    const extObj = { url, stage: 'check', statusCode: httpStatus, message }
    // Sent for failed requests only; an answer that `parseUpgradeResponse` refuses is just counted
    // by `check`.
    slsUpdate('res_update_check', 'fail', { ext1: appName, ext3: code, extObj })
    throw error
  }
}
