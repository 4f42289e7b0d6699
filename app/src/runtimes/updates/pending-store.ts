/**
 * Verified downloads that wait to be put in place, each in <root>/<artifact>/<version>. Every
 * operation reads the disk anew. Every start loads this file, so it knows nothing of the network.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { resolveOrvodeskStateDir } from '../../foundation/core/core-paths'
import { retryWhileHeld } from '../../lib/atomic-file'
import { errorMessage } from '../../lib/coded-error'
import { isFile } from '../../lib/file-kind'
import { type Fields, fieldsOf, textOf } from '../../lib/values'
import { compareVersions } from '../../lib/versions'
import { readJson } from '../deployment/deployed-tree'
import { normalizeIdentity, type ResourceIdentity, sameIdentity } from '../deployment/identity'
import { RESOURCE_VERSION_PATTERN } from '../registry'
import { replaceFileAtomically, writeJsonAtomically } from './atomic-files'
import { BINARY_ARTIFACTS, type CORE_ARTIFACT, componentSpec, type Target } from './components'
import { ResourceUpdateError } from './protocol/update-error'
import { createUpdateReports, type ReportSinks } from './protocol/update-reports'

export const PENDING_FILE = 'pending.json'

interface PendingPayload {
  artifact: string
  version: string
  md5: string
}

export type ResourceUpdatePending = PendingPayload & {
  schemaVersion: 1
  size: number
  downloadedAt: string
  state: 'ready'
} & (
    | { kind?: undefined; archivePath: string; identity?: ResourceIdentity }
    | { kind: 'binary'; payloadPath: string }
  )

export interface StoredPending {
  directory: string
  /** The name of that folder. */
  entry: string
  state: ResourceUpdatePending
}

export interface PendingStoreOptions extends Partial<Target>, ReportSinks {
  stateDir?: string
  log?: (message: string) => void
}

/** On Windows some programs set HOME too, but the components lie in the user's profile. */
export function updateStateDir(): string {
  return resolveOrvodeskStateDir({ homeDir: process.env.USERPROFILE || os.homedir() })
}

export function resourceUpdateRoot(stateDir = updateStateDir()): string {
  return path.resolve(stateDir, 'desktop', 'resource-updates')
}

export function createPendingStore(options: PendingStoreOptions = {}) {
  const { platform = process.platform, arch = process.arch, log = logUpdate } = options
  const updateRoot = resourceUpdateRoot(options.stateDir)
  const { slsUpdate, count } = createUpdateReports(options)

  return {
    updateRoot,
    getPendingRecord,
    getPending,
    /** Only a waiting executable counts: archives are put in place without stopping the core. */
    hasPendingUpdates: () => BINARY_ARTIFACTS.some(artifact => getPendingRecord(artifact)),
    finalizePending,
    backfillPendingIdentity,
    discardPending,
  }

  function getPending(artifact: typeof CORE_ARTIFACT): ResourceUpdatePending | null
  function getPending(artifact: string): (ResourceUpdatePending & { archivePath: string }) | null
  function getPending(artifact: string) {
    return getPendingRecord(artifact)?.state ?? null
  }

  /** The highest version wins; among equals, the folder that is named after it. */
  function getPendingRecord(artifact: string): StoredPending | null {
    if (!componentSpec(artifact, { platform, arch })) return null
    const folder = path.join(updateRoot, artifact)
    const isInPlace = ({ entry, state }: StoredPending) => Number(entry === state.version)
    const [winner = null] = listFolder(folder)
      .flatMap(entry => readPending(folder, entry, artifact) ?? [])
      .sort(
        (a, b) => compareVersions(b.state.version, a.state.version) || isInPlace(b) - isInPlace(a),
      )
    return winner
  }

  /** Makes the download the installation's archive, unless another one has taken its place meanwhile. */
  async function finalizePending(pending: PendingPayload, canonicalArchivePath: string) {
    const { artifact, version, md5 } = pending
    const invalid = (problem: string) =>
      new ResourceUpdateError('UPDATE_PENDING_INVALID', `${artifact} ${problem}`)
    const winner = getPendingRecord(artifact)
    const isUnchanged =
      winner?.state.version === version &&
      winner.state.md5 === md5 &&
      path.resolve(payloadOf(winner.state)) === path.resolve(payloadOf(pending))
    if (!isUnchanged) throw invalid('pending state changed before activation completed')
    if (winner.state.kind === 'binary')
      throw invalid('binary pending must be activated by the binary update manager')

    // On macOS the archives lie in the signed application bundle, which must stay as it is.
    if (platform !== 'darwin')
      await replaceFileAtomically(winner.state.archivePath, canonicalArchivePath)
    await removePending(winner)
    log(`activated artifact=${artifact} version=${version}`)
    slsUpdate('res_update_activate', 'ok', { ext1: artifact, ext2: version })
    count('res_update_activate', 'ok', { artifact, target_version: version })
  }

  /** Notes what the archive's manifest says, so that later starts need not open the archive. */
  function backfillPendingIdentity(artifact: string, claimed: unknown): boolean {
    const winner = getPendingRecord(artifact)
    if (!winner || winner.state.kind === 'binary') return false
    const identity = sanitizePendingIdentity(claimed, winner.state)
    if (!identity) return false
    if (sameIdentity(identity, winner.state.identity)) return true
    try {
      writeJsonAtomically(path.join(winner.directory, PENDING_FILE), { ...winner.state, identity })
      return true
    } catch (error) {
      log(`pending identity backfill failed artifact=${artifact}: ${errorMessage(error)}`)
      return false
    }
  }

  /** Discards exactly this version, never a newer one that has been downloaded meanwhile. */
  async function discardPending(artifact: string, version: string): Promise<boolean> {
    const winner = getPendingRecord(artifact)
    if (!winner || winner.state.kind === 'binary' || winner.state.version !== version) return false
    try {
      await removePending(winner)
    } catch (error) {
      log(`pending discard failed artifact=${artifact} version=${version}: ${errorMessage(error)}`)
      return false
    }
    log(`discarded pending artifact=${artifact} version=${version}`)
    slsUpdate('res_update_discard', 'ok', { ext1: artifact, ext2: version })
    return true
  }
}

/**
 * Rejects only if the record stays. Without it the download can't come back at the next start, and a payload that is
 * held open now is removed after a later download.
 */
export async function removePending({ directory }: StoredPending) {
  retryWhileHeld(() => fs.rmSync(path.join(directory, PENDING_FILE), { force: true }))
  await fs.promises.rm(directory, { recursive: true, force: true, maxRetries: 2 }).catch(() => {})
}

export function payloadOf(record: object): string {
  const { kind, payloadPath, archivePath } = fieldsOf(record)
  return textOf(kind === 'binary' ? payloadPath : archivePath)
}

export function logUpdate(message: string) {
  console.log(`[res-update] ${message}`)
}

function listFolder(folder: string): string[] {
  try {
    return fs.readdirSync(folder)
  } catch {
    return [] // nothing was ever downloaded
  }
}

function readPending(folder: string, entry: string, artifact: string): StoredPending | null {
  const directory = path.join(folder, entry)
  const record = fieldsOf(readJson(path.join(directory, PENDING_FILE)))
  const payload = payloadOf(record)
  const isValid =
    record.schemaVersion === 1 &&
    record.artifact === artifact &&
    RESOURCE_VERSION_PATTERN.test(textOf(record.version)) &&
    record.state === 'ready' &&
    /^[0-9a-f]{32}$/.test(textOf(record.md5)) &&
    liesInside(directory, payload) &&
    isFile(payload)
  return isValid ? { directory, entry, state: withSanitizedIdentity(record) } : null
}

function liesInside(folder: string, file: string): boolean {
  const relative = path.relative(folder, file)
  return relative !== '' && relative.split(path.sep)[0] !== '..' && !path.isAbsolute(relative)
}

/** Drops a damaged identity. It costs one look into the archive, while the verified download is kept. */
function withSanitizedIdentity(record: Fields): ResourceUpdatePending {
  const identity = record.kind !== 'binary' && sanitizePendingIdentity(record.identity, record)
  const { identity: _, ...withoutIdentity } = record
  return (identity ? { ...record, identity } : withoutIdentity) as unknown as ResourceUpdatePending
}

function sanitizePendingIdentity(
  claimed: unknown,
  record: { artifact?: unknown; version?: unknown },
) {
  const { revision = 0 } = fieldsOf(claimed)
  const identity = normalizeIdentity(claimed)
  if (!identity || identity.revision !== revision) return null
  return identity.artifact === record.artifact && identity.version === record.version
    ? identity
    : null
}
