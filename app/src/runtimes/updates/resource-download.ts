/**
 * Downloads an offered update and records it as pending. Size, MD5, content and version are checked in this order. The
 * record is written last, since a start takes it as proof of all four.
 */
import fs from 'node:fs'
import path from 'node:path'
import { removeLeftover } from '../../lib/atomic-file'
import { compareVersions } from '../../lib/versions'
import { runArchiveTest } from '../archives/extractor'
import { manifestIdentity } from '../deployment/identity'
import { RESOURCE_VERSION_PATTERN, type ResourceSpec } from '../registry'
import { renameOver, writeJsonAtomically } from './atomic-files'
import { type ComponentSpec, DEFAULT_MAX_ARCHIVE_BYTES } from './components'
import { readManifest } from './local-resource'
import type { RemoteResource } from './offers'
import { PENDING_FILE, type ResourceUpdatePending } from './pending-store'
import { downloadArchive } from './protocol/download'
import { errorCode, ResourceUpdateError } from './protocol/update-error'
import type { UpdateContext } from './update-context'

/** Calls for the same artifact and version share one download. */
export function createResourceDownloader(context: UpdateContext) {
  // Holds a download from its first call until it settles, keyed like `node:2.0.0`. The MD5 and
  // the URL are not part of the key.
  const running = new Map<string, Promise<ResourceUpdatePending>>()

  return function downloadResource(offer: RemoteResource, currentVersion?: string) {
    const key = `${offer.artifact}:${offer.version}`
    // A second call joins the running promise, so two calls don't write the same partial file, and
    // the joiner's `currentVersion` goes unused. The entry is dropped on success and on failure
    // alike, which lets a later call start afresh.
    const download =
      running.get(key) ??
      makePending(context, offer, currentVersion).finally(() => running.delete(key))
    running.set(key, download)
    return download
  }
}

async function makePending(context: UpdateContext, offer: RemoteResource, currentVersion?: string) {
  const { count, log, slsUpdate } = context
  const { artifact, version, md5, size, spec } = offer
  // One folder per version, such as `node/2.0.0` under the update root. `removeOlderVersions`
  // relies on this layout when it lists the siblings.
  const folder = path.join(context.store.updateRoot, artifact, version)
  const { target, partial } = payloadPaths(folder, spec)
  const fields = {
    artifact,
    ...(currentVersion && { current_version: currentVersion }),
    target_version: version,
  }
  await fs.promises.mkdir(folder, { recursive: true })
  // An interrupted process may have left a partial file, since the cleanup in the catch block did
  // not run then.
  await fs.promises.rm(partial, { force: true })
  count('res_update_download', 'start', fields)

  try {
    await fetchOffer(context, offer, partial)
    // Both checks read the partial file, while the payload already names the target, which exists
    // only after the rename below.
    const payload =
      spec.kind === 'binary'
        ? { kind: await verifyExecutable(context, offer, partial), payloadPath: target }
        : { archivePath: target, identity: await verifyArchive(context, offer, spec, partial) }
    context.logVerbose(`verify passed artifact=${artifact} md5=${md5}`)
    // Nothing gets its final name before it has passed the checks. An interruption after this line
    // leaves a payload without a new record.
    renameOver(partial, target)

    const pending: ResourceUpdatePending = {
      schemaVersion: 1,
      artifact,
      version,
      md5,
      size,
      ...payload,
      downloadedAt: new Date().toISOString(),
      state: 'ready',
    }
    writeJsonAtomically(path.join(folder, PENDING_FILE), pending)
    await removeOlderVersions(path.dirname(folder), version)
    log(`download ready artifact=${artifact} version=${version}`)
    slsUpdate('res_update_download', 'ok', { ext1: artifact, ext2: version })
    count('res_update_download', 'ok', fields)
    return pending
  } catch (error) {
    // The version folder itself stays, empty if nothing else was in it. The error goes on to the
    // caller, who turns it into a result.
    removeLeftover(partial)
    count('res_update_download', 'fail', { ...fields, error_code: errorCode(error) })
    throw error
  }
}

/** An executable keeps its extension, because it is run for its version before it gets its name. */
function payloadPaths(folder: string, spec: ComponentSpec) {
  const name = spec.kind === 'binary' ? spec.fileName : spec.archive
  // `node.zip` becomes `node.zip.partial`, but `tool.exe` becomes `tool.partial.exe`: the optional
  // group matches the extension and puts it back at the end.
  const partial = name.replace(/(\.exe)?$/, '.partial$1')
  return { target: path.join(folder, name), partial: path.join(folder, partial) }
}

async function fetchOffer(context: UpdateContext, offer: RemoteResource, file: string) {
  const { artifact, version } = offer
  // An artifact without an entry in the size table passes `undefined` as its limit.
  const { size, md5 } = await downloadArchive(offer.url, file, {
    expectedSize: offer.size,
    maxBytes: DEFAULT_MAX_ARCHIVE_BYTES.get(artifact),
    allowedProtocols: context.allowedDownloadProtocols,
    onProgress: progress => context.onProgress?.({ artifact, version, ...progress }),
  })
  // Comparing the size first reports a cut-off file as such: 90 bytes instead of 100 would fail
  // the MD5 too, with a less telling error.
  if (size !== offer.size) {
    const message = `${artifact} expected ${offer.size} bytes, got ${size}`
    throw new ResourceUpdateError('UPDATE_SIZE_MISMATCH', message)
  }
  // A plain string comparison, so both sums must use the same letter case.
  if (md5 !== offer.md5) {
    const detail = { expected: offer.md5, actual: md5 }
    throw new ResourceUpdateError('UPDATE_HASH_MISMATCH', `${artifact} MD5 does not match`, {
      detail,
    })
  }
}

async function verifyExecutable(context: UpdateContext, offer: RemoteResource, file: string) {
  // A freshly written file lacks the execute permission outside Windows, and the candidate has to
  // be run for its version.
  if (context.host.platform !== 'win32') await fs.promises.chmod(file, 0o755)
  // The return value is not used, so a refusal has to arrive as a rejection.
  await context.binaryManager.validateCandidate(offer.artifact, file, offer)
  return 'binary' as const
}

async function verifyArchive(
  { host, logVerbose }: UpdateContext,
  { artifact, version }: RemoteResource,
  spec: ResourceSpec,
  archivePath: string,
) {
  // The core extracts the builtin packages itself, by its own rules.
  const layout = spec.kind === 'runtime' ? layoutOf(spec) : undefined
  // The whole archive is tested before its manifest is read, so a damaged file fails as an archive
  // and not as a wrong version.
  await runArchiveTest({ archivePath, platform: host.platform, layout })
  const manifest = await readManifest(archivePath, spec, host)
  logVerbose(`manifest remote=${version} archive=${manifest.version}`)
  // Equality of text, not of rank: an archive that says `2.0.1` is refused for an offer of
  // `2.0.0`, although it is newer.
  if (manifest.version === version) return manifestIdentity(manifest, artifact)
  const message = `${artifact} archive manifest does not match update metadata`
  throw new ResourceUpdateError('UPDATE_MANIFEST_MISMATCH', message)
}

const layoutOf = ({ archiveRoot, requiredFiles }: ResourceSpec) => ({
  stripRoot: archiveRoot,
  requiredFiles,
})

/** Removes earlier downloads, complete or not. A file that is held open is tried again after the next download. */
async function removeOlderVersions(artifactFolder: string, version: string) {
  // Names that are no version are left alone, as are newer versions. After a download of 2.0.0,
  // the folder 1.10.0 goes, while 2.0.1 and `other` stay.
  const older = (await fs.promises.readdir(artifactFolder)).filter(
    name => RESOURCE_VERSION_PATTERN.test(name) && compareVersions(name, version) < 0,
  )
  const remove = (name: string) =>
    fs.promises.rm(path.join(artifactFolder, name), { recursive: true, force: true })
  // One folder that cannot be removed neither stops the others nor fails the finished download.
  await Promise.allSettled(older.map(remove))
}
