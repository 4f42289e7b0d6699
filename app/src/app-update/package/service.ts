/** One chain's installer package: looks for a newer one, fetches it resumably, and vouches for the file on disk. */
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import { removeLeftover } from '../../lib/atomic-file'
import { errorMessage } from '../../lib/coded-error'
import type { Fields } from '../../lib/values'
import { md5File } from '../../runtimes/archives/file-hasher'
import { renameOver } from '../../runtimes/updates/atomic-files'
import { downloadArchive } from '../../runtimes/updates/protocol/download'
import { errorCode } from '../../runtimes/updates/protocol/update-error'
import { logPairs } from '../../runtimes/updates/protocol/update-reports'
import { leftoversUpTo } from '../leftovers'
import {
  type AppUpdatePending,
  getPending,
  pendingIsShaped,
  readRecord,
  writePending,
} from '../pending'
import { fieldsOfUpdate, reportStatistic } from '../statistics'
import { AppUpdateError } from '../update-error'
import { type CheckOptions, createCheck } from './check'
import { type AppUpdateRemote, DEFAULT_MAX_INSTALLER_BYTES } from './offer'

const DOWNLOAD = 'app_update_download'
const SIZE_MISMATCH = 'APP_UPDATE_SIZE_MISMATCH'
const HASH_MISMATCH = 'APP_UPDATE_HASH_MISMATCH'
/** Errors after which a partial download is deleted. After any other one the next attempt continues it. */
const UNUSABLE_BYTES = [HASH_MISMATCH, SIZE_MISMATCH, 'UPDATE_DOWNLOAD_TOO_LARGE']

type ServiceOptions = Pick<CheckOptions, 'chain' | 'reports'> & Partial<CheckOptions>
type Fetched = { state: 'reused' | 'downloaded'; pending: AppUpdatePending }

export type AppUpdateService = ReturnType<typeof createAppUpdateService>

export function createAppUpdateService(options: ServiceOptions) {
  const { chain, reports, allowedDownloadProtocols = ['https:'] } = options
  const verbose = process.env.ORVODESK_UPDATE_VERBOSE === '1'
  const check = createCheck({ ...options, allowedDownloadProtocols })
  const downloads = new Map<string, Promise<Fetched>>()

  return {
    check,
    downloadOrReuse,
    validatePending,

    async checkAndDownload(currentVersion: string) {
      const remote = await check(currentVersion)
      return remote ? downloadOrReuse(remote, currentVersion) : { state: 'none' as const }
    },
  }

  async function downloadOrReuse(
    remote: AppUpdateRemote,
    currentVersion: string,
  ): Promise<Fetched> {
    const { version, md5, size, force } = remote
    const found = await findReusable(remote)
    if (found) {
      const pending = found.force === force ? found : writePending(chain, { ...found, force })
      log('reusing downloaded installer', { version })
      count('reused', remote, currentVersion)
      return { state: 'reused', pending }
    }
    const key = `${version}:${md5}:${size}`
    const running =
      downloads.get(key) ?? download(remote, currentVersion).finally(() => downloads.delete(key))
    downloads.set(key, running)
    return running
  }

  async function findReusable({ version, md5, size }: AppUpdateRemote) {
    const pending = getPending(chain)
    const isSame =
      pending?.targetVersion === version && pending.md5 === md5 && pending.size === size
    if (!isSame || pending.state !== 'ready') return null
    if (!(await validatePending(pending).catch(() => null))) return null
    // An install may have begun while the file was hashed, and its record must not be written over.
    return getPending(chain)
  }

  /** The installer is hashed again each time: it may have changed since its download. */
  async function validatePending(pending: AppUpdatePending): Promise<AppUpdatePending> {
    if (!pendingIsShaped(chain, pending))
      throw new AppUpdateError('APP_UPDATE_PENDING_INVALID', 'app update pending is invalid')
    const stats = await fs.promises.stat(pending.installerPath).catch(cause => {
      const message = 'app update installer is missing'
      throw new AppUpdateError('APP_UPDATE_INSTALLER_MISSING', message, { cause })
    })
    if (!stats.isFile() || stats.size !== pending.size)
      throw new AppUpdateError(SIZE_MISMATCH, 'app update installer size changed')
    if ((await md5File(pending.installerPath)) !== pending.md5)
      throw new AppUpdateError(HASH_MISMATCH, 'app update installer MD5 changed')
    return pending
  }

  /** The earlier installer stays usable until the new one is verified and recorded. */
  async function download(remote: AppUpdateRemote, currentVersion: string): Promise<Fetched> {
    const { version, force, platform, arch, md5, size } = remote
    const installerPath = await fetchInstaller(remote, currentVersion)
    const earlier = getPending(chain)
    const pending = writePending(chain, {
      schemaVersion: 1,
      operationId: `${Date.now()}-${randomBytes(4).toString('hex')}`,
      appName: chain.appName,
      state: 'ready',
      fromVersion: currentVersion,
      targetVersion: version,
      force,
      platform,
      arch,
      installerPath,
      md5,
      size,
      downloadedAt: new Date().toISOString(),
    })
    reports.slsUpdate(DOWNLOAD, 'ok', { ext1: version, ext2: String(size) })
    count('ok', remote, currentVersion)
    removeOlder(pending, earlier)
    log('downloaded installer', { version, size })
    return { state: 'downloaded', pending }
  }

  function removeOlder(
    { installerPath, targetVersion }: AppUpdatePending,
    earlier: AppUpdatePending | null,
  ) {
    const older = new Set([earlier?.installerPath, ...leftoversUpTo(targetVersion, chain)])
    older.delete(installerPath)
    for (const file of older) if (file) removeLeftover(file)
  }

  async function fetchInstaller(remote: AppUpdateRemote, currentVersion: string) {
    const { version, url, md5, size } = remote
    const target = chain.installerPath(version)
    const partial = `${target}.partial`
    const sideRecord = `${partial}.meta`
    fs.mkdirSync(chain.updateRoot, { recursive: true })
    const begun = readRecord(sideRecord)
    if (begun.md5 !== md5 || begun.size !== size) fs.rmSync(partial, { force: true })
    fs.writeFileSync(sideRecord, JSON.stringify({ md5, size }))

    count('start', remote, currentVersion)
    try {
      await transfer(remote, partial)
      // The install helper has been given the record, and perhaps an installer of this very name.
      if (getPending(chain)?.state === 'installing')
        throw new AppUpdateError('APP_UPDATE_INSTALLING', 'an install has begun meanwhile')
      renameOver(partial, target)
      removeLeftover(sideRecord)
      return target
    } catch (error) {
      const code = errorCode(error)
      if (UNUSABLE_BYTES.includes(code))
        for (const file of [partial, sideRecord]) removeLeftover(file)
      const extObj = { url, expectedMd5: md5, expectedSize: size, message: errorMessage(error) }
      reports.slsUpdate(DOWNLOAD, 'fail', { ext1: version, ext3: code, extObj })
      count('fail', remote, currentVersion, code)
      throw error
    }
  }

  async function transfer({ version, url, md5, size }: AppUpdateRemote, partial: string) {
    const received = await downloadArchive(url, partial, {
      expectedSize: size,
      maxBytes: DEFAULT_MAX_INSTALLER_BYTES,
      resume: true,
      allowedProtocols: allowedDownloadProtocols,
      onProgress: ({ transferred, total }) =>
        log(`${chain.installerLabel} download`, { version, transferred, total }),
    })
    if (received.size !== size)
      throw new AppUpdateError(SIZE_MISMATCH, `expected ${size} bytes, got ${received.size}`)
    if (received.md5 !== md5)
      throw new AppUpdateError(HASH_MISMATCH, `expected MD5 ${md5}, got ${received.md5}`)
    if (verbose) log('[verbose] installer verified', { version, md5 })
  }

  function count(result: string, remote: AppUpdateRemote, fromVersion: string, code?: string) {
    const update = fieldsOfUpdate({
      fromVersion,
      targetVersion: remote.version,
      force: remote.force,
    })
    reportStatistic(reports, chain, DOWNLOAD, result, { ...update, error_code: code })
  }

  function log(lead: string, fields: Fields) {
    chain.log(`${lead} ${logPairs(fields)}`)
  }
}
