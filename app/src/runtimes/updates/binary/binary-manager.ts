/**
 * Replaces the core's executable in place, and never leaves a missing, broken or older one behind.
 * No downloaded file is run before its size, header and MD5 are right.
 */
import fs from 'node:fs'
import path from 'node:path'
import { removeLeftover } from '../../../lib/atomic-file'
import { errorMessage } from '../../../lib/coded-error'
import { compareVersions } from '../../../lib/versions'
import { md5File } from '../../archives/file-hasher'
import { copyDurably, removeAbandonedSiblings, renameOver, siblingPath } from '../atomic-files'
import { BINARY_ARTIFACTS, CORE_ARTIFACT, type Target } from '../components'
import { BinaryUpdateError } from './binary-error'
import { createBinaryState, type VerifiedBinary } from './binary-state'
import { executeVersion, parseBinaryVersion } from './binary-version'
import { validateBinary } from './executable-header'

/**
 * The '0.0.0' is only a filler that keeps the field a string. Callers must look at versionKnown
 * before they compare it, as assertReplaceable does.
 */
const UNKNOWN_VERSION = { version: '0.0.0', versionKnown: false }

interface BinaryManagerOptions extends Target {
  updateRoot: string
  log: (message: string) => void
}

export interface InstalledBinaryState {
  artifact: string
  path: string | null
  version: string
  versionKnown: boolean
  md5: string | null
  size: number
}

type Installation = { corePath?: string } | null
type Expectation = Pick<VerifiedBinary, 'version' | 'md5' | 'size'>
/**
 * The expected version, MD5 and size travel with the candidate, so that the same three values are
 * checked at the download, at the staged copy and at the installed file.
 */
type Candidate = Expectation & { artifact: string; payloadPath?: string }

export function createBinaryUpdateManager({ updateRoot, log, ...target }: BinaryManagerOptions) {
  const { stateFile, versionOf, record } = createBinaryState(updateRoot, target)

  return { stateFile, readInstalledState, validateCandidate, activateCandidate, probeBinaryVersion }

  /** Rejects only when an existing file cannot be hashed. */
  async function readInstalledState(
    installation: Installation,
    artifact: string,
  ): Promise<InstalledBinaryState> {
    const file = installedPath(installation, artifact)
    // A failed stat counts as no file. Missing, empty and non-regular files all end up with size
    // 0, which assertReplaceable takes as free to replace.
    const stats = file ? await fs.promises.stat(file).catch(() => null) : null
    if (!file || !stats?.isFile() || stats.size === 0)
      return { artifact, path: file, ...UNKNOWN_VERSION, md5: null, size: 0 }

    // The file is hashed at every call, because versionOf accepts a remembered version only for
    // the same MD5, size and path. Only when no entry fits is the program run.
    const found = { artifact, path: file, md5: await md5File(file), size: stats.size }
    const version = versionOf(found) ?? (await learnVersion(found))
    return { ...found, ...(version ? { version, versionKnown: true } : UNKNOWN_VERSION) }
  }

  // Resolves to undefined when the probe fails, and readInstalledState then reports the version as
  // unknown. The log callback must return nothing, since its result takes the version's place
  // here.
  async function learnVersion(found: Omit<VerifiedBinary, 'version'>) {
    const { artifact } = found
    const version = await probeBinaryVersion(artifact, found.path).catch(error =>
      log(`binary version probe failed artifact=${artifact}: ${errorMessage(error)}`),
    )
    // Only a version that was really read is noted, so a failed probe is tried again at the next
    // look.
    if (version) note({ ...found, version }, 'probe')
    return version
  }

  /** What can't be noted now is learnt again at the next look, by running the file for its version. */
  function note(installed: VerifiedBinary, source: 'probe' | 'update') {
    try {
      record(installed, source)
    } catch (error) {
      log(`binary state write failed artifact=${installed.artifact}: ${errorMessage(error)}`)
    }
  }

  async function probeBinaryVersion(artifact: string, file: string): Promise<string> {
    // The artifact is checked first, so that nothing is executed for a name that has no known
    // version output.
    if (!BINARY_ARTIFACTS.includes(artifact))
      throw new BinaryUpdateError('UPDATE_ARTIFACT_INVALID', `${artifact} is not a binary artifact`)
    return parseBinaryVersion(artifact, await executeVersion(file))
  }

  // The checks run from cheap to costly, and the program is executed last, when everything else
  // about it has matched. The returned path is the file that was passed in, so only a result for
  // the installed path may be noted in the state.
  async function validateCandidate(
    artifact: string,
    file: string,
    expected: Expectation,
  ): Promise<VerifiedBinary> {
    const stats = await fs.promises.stat(file).catch(cause => {
      throw new BinaryUpdateError('UPDATE_BINARY_INVALID', `${artifact} binary is missing`, {
        cause,
      })
    })
    if (!stats.isFile() || stats.size !== expected.size) {
      const message = `${artifact} expected ${expected.size} bytes, got ${stats.size}`
      throw new BinaryUpdateError('UPDATE_SIZE_MISMATCH', message)
    }
    // The platform and arch of the manager decide which header is expected, not anything in the
    // candidate.
    await validateBinary(file, target)
    const md5 = await md5File(file)
    // Both sides are compared as plain text, so the expected MD5 must be written in the same
    // letter case as the one md5File returns.
    if (md5 !== expected.md5) {
      const detail = { expected: expected.md5, actual: md5 }
      throw new BinaryUpdateError('UPDATE_HASH_MISMATCH', `${artifact} MD5 does not match`, {
        detail,
      })
    }
    const version = await probeBinaryVersion(artifact, file)
    if (version !== expected.version) {
      const message = `${artifact} binary version ${version} does not match ${expected.version}`
      throw new BinaryUpdateError('UPDATE_BINARY_VERSION_MISMATCH', message)
    }
    return { artifact, path: file, version, md5, size: stats.size }
  }

  /** After a failure the installed executable is the one that was there before. */
  async function activateCandidate(installation: Installation, pending: Candidate) {
    const { artifact, payloadPath } = pending
    const installed = installedPath(installation, artifact)
    // There is no installed path without a corePath or for an artifact other than the core, and
    // then there is nothing that could be replaced.
    if (!installed || !payloadPath)
      throw new BinaryUpdateError('UPDATE_PENDING_INVALID', `${artifact} pending path is invalid`)
    await validateCandidate(artifact, payloadPath, pending)

    // The new executable is prepared under a name derived from the installed path, so that
    // swapping it in takes a rename and not a long copy over the live file.
    const staging = siblingPath(installed, 'staging')
    try {
      await copyDurably(payloadPath, staging)
      // The execute permission has to be set before the next check, which runs the staged file for
      // its version. Windows has no such permission bits.
      if (target.platform !== 'win32') await fs.promises.chmod(staging, 0o755)
      // The copy is checked anew, because the first check says nothing about what was written to
      // the staging file.
      await validateCandidate(artifact, staging, pending)
      // The await matters: without it the finally block would remove the staging file while swap
      // still needs it.
      return await swap(installation, installed, staging, pending)
    } finally {
      // This runs after a success too, when the rename has already taken the staging name away.
      removeLeftover(staging)
    }
  }

  /** The backup is a copy, so that there is an executable at every instant, whenever the process dies. */
  async function swap(
    installation: Installation,
    installed: string,
    staging: string,
    pending: Candidate,
  ) {
    // Null at a first installation, when there is nothing to copy or to put back.
    const backup = fs.existsSync(installed) ? siblingPath(installed, 'backup') : null
    try {
      if (backup) await copyDurably(installed, backup)
      // An installer may have put a newer core there while the candidate was being checked.
      assertReplaceable(await readInstalledState(installation, pending.artifact), pending)
      // The rename comes last in this block, after the backup is complete and the installed
      // version is confirmed. If anything before it throws, the installed file has not been
      // touched, and dropping the backup is enough.
      renameOver(staging, installed)
    } catch (error) {
      if (backup) removeLeftover(backup)
      throw error
    }

    let verified: VerifiedBinary
    try {
      // The file is checked a third time under its final name, and the result carries the
      // installed path that the state has to remember.
      verified = await validateCandidate(pending.artifact, installed, pending)
    } catch (error) {
      // The rename puts the old executable back and uses up the backup in one step. The error of
      // the failed check is still what the caller gets.
      if (backup) renameOver(backup, installed)
      throw error
    }
    // From here on the update has succeeded, whatever else fails.
    note(verified, 'update')
    // Until the check above has passed, this copy is the only way back, so it must not be removed
    // earlier.
    if (backup) removeLeftover(backup)
    await removeAbandonedSiblings(installed)
    return verified
  }
}

function installedPath(installation: Installation, artifact: string): string | null {
  // The path is made absolute, because the state compares it as text with the resolved path of its
  // entry.
  const file = artifact === CORE_ARTIFACT && installation?.corePath
  return file ? path.resolve(file) : null
}

/** An installed file of unknown version may be newer than the download. */
export function assertReplaceable(
  installed: InstalledBinaryState,
  { artifact, version }: Candidate,
) {
  if (installed.size === 0) return
  // This has to come before the comparison, where the filler '0.0.0' would make almost any
  // candidate look newer.
  if (!installed.versionKnown) {
    throw new BinaryUpdateError(
      'UPDATE_BINARY_INSTALLED_VERSION_UNKNOWN',
      `${artifact} installed version cannot be confirmed`,
      { detail: { pendingVersion: version } },
    )
  }
  // Only a lower version is refused. With 1.5.0 installed, 1.4.0 is blocked, while 1.5.0 gives
  // zero and may be installed again, for instance over a file with other content.
  if (compareVersions(version, installed.version) < 0) {
    throw new BinaryUpdateError(
      'UPDATE_BINARY_DOWNGRADE_BLOCKED',
      `${artifact} pending ${version} is older than installed ${installed.version}`,
      { detail: { pendingVersion: version, installedVersion: installed.version } },
    )
  }
}
