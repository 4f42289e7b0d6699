/** Puts waiting executables in place, just before the core starts. One that fails stays for the next start. */
import { errorMessage } from '../../../lib/coded-error'
import { fieldsOf, textOf } from '../../../lib/values'
import type { CoreFolders } from '../../deployment/resource-paths'
import { BINARY_ARTIFACTS } from '../components'
import { removePending, type StoredPending } from '../pending-store'
import { errorCode } from '../protocol/update-error'
import type { UpdateContext } from '../update-context'
import { assertReplaceable } from './binary-manager'
import type { VerifiedBinary } from './binary-state'

export interface BinaryActivationResult {
  artifact: string
  state:
    | 'activated'
    | 'activation-failed'
    | 'stale-pending-discarded'
    | 'stale-pending-discard-failed'
  installed?: VerifiedBinary
  pendingVersion?: string
  installedVersion?: string
  error?: unknown
}

/** Never rejects. */
export async function activatePendingBinaries(context: UpdateContext, binaries: CoreFolders) {
  const results: BinaryActivationResult[] = []
  for (const artifact of BINARY_ARTIFACTS) {
    const record = context.store.getPendingRecord(artifact)
    if (record?.state.kind === 'binary') results.push(await activate(context, binaries, record))
  }
  return results
}

async function activate(
  context: UpdateContext,
  binaries: CoreFolders,
  record: StoredPending,
): Promise<BinaryActivationResult> {
  const { binaryManager, count, log, slsUpdate } = context
  const { artifact, version } = record.state
  const names = { ext1: artifact, ext2: version }
  try {
    assertReplaceable(await binaryManager.readInstalledState(binaries, artifact), record.state)
    const installed = await binaryManager.activateCandidate(binaries, record.state)
    // A record that stays only has the same core put in place once more at the next start.
    await removePending(record).catch(error =>
      log(`binary pending removal failed artifact=${artifact}: ${errorMessage(error)}`),
    )
    log(`binary activated artifact=${artifact} version=${version}`)
    slsUpdate('res_update_activate', 'ok', names)
    count('res_update_activate', 'ok', { artifact, target_version: version })
    return { artifact, state: 'activated', installed }
  } catch (error) {
    const [code, message] = [errorCode(error), errorMessage(error)]
    if (code === 'UPDATE_BINARY_DOWNGRADE_BLOCKED') {
      const { installedVersion } = fieldsOf(fieldsOf(error).detail)
      return discardStaleBinaryPending(context, record, textOf(installedVersion) || 'unknown')
    }
    log(`binary activation failed artifact=${artifact}: ${message}`)
    slsUpdate('res_update_activate', 'fail', { ...names, ext3: code, extObj: { message } })
    count('res_update_activate', 'fail', { artifact, target_version: version, error_code: code })
    return { artifact, state: 'activation-failed', error }
  }
}

async function discardStaleBinaryPending(
  { log, slsUpdate }: UpdateContext,
  record: StoredPending,
  installedVersion: string,
): Promise<BinaryActivationResult> {
  const { artifact, version: pendingVersion } = record.state
  const versions = { artifact, pendingVersion, installedVersion }
  const described = `artifact=${artifact} pending=${pendingVersion} installed=${installedVersion}`
  const names = { ext1: artifact, ext2: pendingVersion }
  try {
    await removePending(record)
  } catch (error) {
    log(`stale binary pending discard failed ${described}: ${errorMessage(error)}`)
    slsUpdate('res_update_discard', 'fail', { ...names, ext3: errorCode(error) })
    return { ...versions, state: 'stale-pending-discard-failed', error }
  }
  log(`discarded stale binary pending ${described}`)
  slsUpdate('res_update_discard', 'ok', { ...names, ext3: installedVersion })
  return { ...versions, state: 'stale-pending-discarded' }
}
