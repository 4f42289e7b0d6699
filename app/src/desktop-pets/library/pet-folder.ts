/** The folder of one installed pet. It is the whole truth about the installation: there is no index. */
import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { retryWhileHeld } from '../../lib/atomic-file'
import { codedError } from '../../lib/coded-error'
import { fieldsOf, textOf } from '../../lib/values'
import { validateImageHeader } from '../package/image-header'
import { MAX_ARCHIVE, MAX_MANIFEST } from '../package/limits'
import { MANIFEST_FILE, validateManifest } from '../package/manifest'
import { isPetId } from '../pet-id'
import type { PetManifest, PetSource } from '../records'

export const INSTALL_RECORD_FILE = 'installed.json'
const MAX_INSTALL_RECORD = 4096
const STAGING_PREFIX = '.install-'
/**
 * A sheet of 20 MiB is hashed in ten steps, with a turn of the event loop before each.
 */
const HASH_STEP_BYTES = 2 * 1024 * 1024

export type InspectedPet = Awaited<ReturnType<typeof inspect>>

export const isPetSource = (value: unknown): value is PetSource =>
  value === 'preset' || value === 'generated'

/** Checks everything about an installed pet that needs no decoding. */
export async function inspect(folder: string) {
  // `lstat` does not follow links, so a link to a folder is refused as well. For a missing pet its
  // `ENOENT` reaches the caller, and `install` relies on that.
  if (!(await fs.promises.lstat(folder)).isDirectory()) throw codedError('INVALID_PACKAGE')
  const read = (name: string, limit: number) => boundedRead(path.join(folder, name), limit)
  const readJson = async (name: string, limit: number) => JSON.parse(`${await read(name, limit)}`)

  const manifest = validateManifest(await readJson(MANIFEST_FILE, MAX_MANIFEST))
  // The folder's name is the key by which pets are found, so a folder that was renamed or copied
  // must not pass under another id.
  if (manifest.id !== path.basename(folder)) throw codedError('INVALID_PET_ID')
  const bytes = await read(manifest.spritesheetPath, MAX_ARCHIVE)
  validateImageHeader(bytes)

  const installed = fieldsOf(await readJson(INSTALL_RECORD_FILE, MAX_INSTALL_RECORD))
  const { source, catalogId } = installed
  if (catalogId !== undefined && !isPetId(catalogId)) throw codedError('INVALID_PACKAGE')
  const hash = await digest(manifest, bytes)
  // The hash covers the normalised manifest and the sheet as they are now, so an edit to either
  // shows up here, unless normalising removes it.
  if (hash !== installed.hash || !isPetSource(source)) throw codedError('PACKAGE_CHANGED')

  const description = {
    petId: manifest.id,
    name: manifest.displayName,
    description: manifest.description,
    source,
    installedAt: textOf(installed.installedAt),
    hash,
    ...(isPetId(catalogId) && { catalogId }),
  }
  return { folder, manifest, bytes, description }
}

export async function digest(manifest: PetManifest, sheet: Buffer): Promise<string> {
  // The text depends on the order of the manifest's keys. Any change to what `validateManifest`
  // returns changes the hash, and pets already installed would fail with `PACKAGE_CHANGED`.
  const hash = createHash('sha256').update(JSON.stringify(manifest))
  for (let start = 0; start < sheet.length; start += HASH_STEP_BYTES) {
    await nextTurn()
    hash.update(sheet.subarray(start, start + HASH_STEP_BYTES))
  }
  return hash.digest('hex')
}

/** One rename makes the pet appear, whole. No two calls may run at once. */
export async function writePetFolder(folder: string, files: Record<string, string | Buffer>) {
  const parent = path.dirname(folder)
  await fs.promises.mkdir(parent, { recursive: true })
  // Staging beside the target keeps both on one file system, which a rename needs.
  const staging = path.join(parent, STAGING_PREFIX + randomUUID())
  await fs.promises.mkdir(staging)
  try {
    for (const [name, content] of Object.entries(files)) {
      // Flushed, since a pet torn by a power failure would block its id for good.
      await fs.promises.writeFile(path.join(staging, name), content, { flag: 'wx', flush: true })
    }
    // Until here nothing exists under the pet's own name, so a failure while writing leaves no
    // partial pet behind.
    retryWhileHeld(() => fs.renameSync(staging, folder))
  } finally {
    // After a successful rename this call's folder is gone already, and the sweep finds only
    // leftovers. It removes every staging folder of the parent, so it would destroy the files of a
    // second call running at the same time.
    await removeStagingFolders(parent).catch(() => {}) // the next install tries again
  }
}

/** Removes unfinished installations, also those of an earlier run that was killed. */
async function removeStagingFolders(parent: string) {
  for (const name of await fs.promises.readdir(parent)) {
    if (!name.startsWith(STAGING_PREFIX)) continue
    await fs.promises.rm(path.join(parent, name), { recursive: true, force: true })
  }
}

async function boundedRead(file: string, limit: number): Promise<Buffer> {
  const status = await fs.promises.lstat(file)
  // Checking the size first avoids loading a huge file into memory. Links are refused, as `lstat`
  // reports them as no regular file.
  if (!status.isFile() || status.size > limit) throw codedError('INVALID_PACKAGE')
  const bytes = await fs.promises.readFile(file)
  // The file may have grown between the two calls, so what was really read is measured again.
  if (bytes.length > limit) throw codedError('PACKAGE_TOO_LARGE')
  return bytes
}
