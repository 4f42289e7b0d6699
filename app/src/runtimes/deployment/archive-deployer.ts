/**
 * Puts one archive into one folder so that the folder is, at every instant, either without a marker
 * or complete for the identity that its marker names.
 */
import fs from 'node:fs'
import path from 'node:path'
import { errorMessage } from '../../lib/coded-error'
import { isFile } from '../../lib/file-kind'
import { ArchiveDeployError } from '../archives/archive-error'
import { md5File } from '../archives/file-hasher'
import {
  type ArchiveDeploySpec,
  type CheckedSpec,
  type DeployTools,
  deploymentIsCurrent,
  normalizeSpec,
} from './deploy-spec'
import { MD5_PATTERN, type ResourceIdentity } from './identity'
import { deployInPlace } from './in-place-deployment'

export interface ArchiveDeployerOptions extends Partial<DeployTools> {
  platform?: string
  hashFile?: (file: string, options: { signal?: AbortSignal }) => Promise<string>
}

interface ArchiveDeployResult {
  /** Whether this call wrote the tree. */
  changed: boolean
  destinationDir: string
  identity: ResourceIdentity | null
}

export type ArchiveDeployer = ReturnType<typeof createArchiveDeployer>

export function createArchiveDeployer({
  platform = process.platform,
  hashFile = md5File,
  now = Date.now,
  log = message => console.log(`[archive-deployer] ${message}`),
  report,
}: ArchiveDeployerOptions = {}) {
  const running = new Map<string, Promise<ArchiveDeployResult>>()
  const tools: DeployTools = { now, log, report: reportSafely }

  /** A second call for a folder that is being deployed gets the outcome of the first. */
  async function deploy(given: ArchiveDeploySpec): Promise<ArchiveDeployResult> {
    const spec = normalizeSpec(given)
    const { destinationDir, expectedIdentity: identity } = spec
    const key = platform === 'win32' ? destinationDir.toLowerCase() : destinationDir
    const operation =
      running.get(key) ??
      prepare(spec)
        .then(changed => ({ changed, destinationDir, identity }))
        .finally(() => running.delete(key))
    running.set(key, operation)
    return operation
  }

  async function prepare(spec: CheckedSpec): Promise<boolean> {
    await fs.promises.mkdir(path.dirname(spec.destinationDir), { recursive: true })
    // Before any look at the archive, which an older release may have deleted after deploying it.
    if (!spec.forceReplace && (await deploymentIsCurrent(spec))) return false
    if (!isFile(spec.archivePath)) {
      throw new ArchiveDeployError('ARCHIVE_MISSING', `archive is missing: ${spec.archivePath}`)
    }
    if (spec.expectedMd5) await verifyDigest(spec)
    await deployInPlace(spec, tools)
    return true
  }

  async function verifyDigest({ archivePath, expectedMd5, signal }: CheckedSpec) {
    const digest = (await hashFile(archivePath, { signal })).toLowerCase()
    if (!MD5_PATTERN.test(digest)) {
      const message = `archive hash provider returned an invalid MD5: ${digest}`
      throw new ArchiveDeployError('ARCHIVE_HASH_INVALID', message)
    }
    if (digest !== expectedMd5) {
      const message = `archive hash mismatch: expected ${expectedMd5}, got ${digest}`
      throw new ArchiveDeployError('ARCHIVE_HASH_MISMATCH', message)
    }
  }

  function reportSafely(event: string, fields: Record<string, unknown>) {
    try {
      report?.(event, fields)
    } catch (error) {
      log(`report listener failed: ${errorMessage(error)}`)
    }
  }

  return { deploy }
}
