/** Asks the update service whether a chain has a newer installer. A failed check changes no file. */
import { errorMessage } from '../../lib/coded-error'
import type { Fields } from '../../lib/values'
import { compareVersions } from '../../lib/versions'
import { RESOURCE_VERSION_PATTERN } from '../../runtimes/registry'
import { errorCode, httpStatusOf } from '../../runtimes/updates/protocol/update-error'
import { logPairs, type UpdateReports } from '../../runtimes/updates/protocol/update-reports'
import {
  buildUpgradeCheckUrl,
  readEnvelope,
  requestJson,
  resolveUpgradeEndpoint,
} from '../../runtimes/updates/protocol/upgrade-check'
import type { Chain } from '../chains'
import { fieldsOfUpdate, reportStatistic } from '../statistics'
import { AppUpdateError } from '../update-error'
import {
  type AppUpdateRemote,
  describeAppUpdateResource,
  findCandidate,
  parseAppUpdateResponse,
  sanitizeUrlForLog,
} from './offer'

const CHECK = 'app_update_check'

export interface CheckOptions {
  chain: Chain
  reports: UpdateReports
  allowedDownloadProtocols: readonly string[]
  baseUrl?: string
  mid?: string | null
  requestHeaders?: Record<string, string>
}

export function createCheck(options: CheckOptions) {
  const { allowedDownloadProtocols, baseUrl, chain, mid, reports } = options
  const { appName, platform, arch } = chain

  return async function check(currentVersion: string): Promise<AppUpdateRemote | null> {
    const count = (result: string, fields?: Fields) =>
      reportStatistic(reports, chain, CHECK, result, { current_version: currentVersion, ...fields })
    const { url, remote } = await ask(currentVersion).catch(error => {
      count('fail', { error_code: errorCode(error) })
      throw error
    })
    if (!remote) {
      log('response ignored', { reason: 'no-candidate', currentVersion })
      count('none')
      return null
    }
    const { version: targetVersion, force } = remote
    const update = fieldsOfUpdate({ fromVersion: currentVersion, targetVersion, force })
    if (compareVersions(targetVersion, currentVersion) <= 0) {
      log('response ignored', { reason: 'version-not-newer', currentVersion, targetVersion })
      count('none', update)
      return null
    }
    reports.slsUpdate(CHECK, 'found', {
      ext1: targetVersion,
      ext2: currentVersion,
      extObj: { url },
    })
    count('found', update)
    return remote
  }

  async function ask(currentVersion: string) {
    if (!RESOURCE_VERSION_PATTERN.test(currentVersion)) {
      const message = `current app version ${currentVersion} is invalid`
      throw new AppUpdateError('APP_UPDATE_CURRENT_VERSION_INVALID', message)
    }
    const query = { currentVersion, clientVersion: currentVersion, platform, arch, appName, mid }
    const url = buildUpgradeCheckUrl(resolveUpgradeEndpoint({ baseUrl }), query)
    log('checking', { currentVersion, platform, arch, url: sanitizeUrlForLog(url) })
    const payload = await requestJson(url, { headers: options.requestHeaders }).catch(error => {
      reportFailedRequest(error, url, currentVersion)
      throw error
    })
    return { url, remote: read(payload) }
  }

  function reportFailedRequest(error: unknown, url: string, currentVersion: string) {
    const [code, httpStatus, message] = [errorCode(error), httpStatusOf(error), errorMessage(error)]
    log('check request failed', { url: sanitizeUrlForLog(url), code, httpStatus, message })
    const extObj = { url, statusCode: httpStatus, message }
    reports.slsUpdate(CHECK, 'fail', { ext2: currentVersion, ext3: code, extObj })
  }

  function read(payload: unknown) {
    for (const entry of readEnvelope(payload).entries)
      log('response', {
        exists: entry.exists,
        force: entry.force,
        ...describeAppUpdateResource(entry),
      })
    try {
      return parseAppUpdateResponse(payload, { appName, platform, arch, allowedDownloadProtocols })
    } catch (error) {
      const candidate = findCandidate(payload)
      const reason = { code: errorCode(error), message: errorMessage(error) }
      log('response rejected', {
        ...reason,
        ...(candidate && describeAppUpdateResource(candidate)),
      })
      throw error
    }
  }

  function log(lead: string, fields: Fields) {
    chain.log(`${lead} ${logPairs({ app_name: appName, ...fields })}`)
  }
}
