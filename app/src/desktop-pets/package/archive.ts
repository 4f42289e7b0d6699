/** Opens a pet package in memory, and refuses it before any image decoder sees its content. */
import { codedError, errorMessage } from '../../lib/coded-error'
import { openZip, type ZipArchive, type ZipEntry } from '../../lib/zip-reader'
import { validateImageHeader } from './image-header'
import { MAX_ARCHIVE, MAX_EXPANDED, MAX_MANIFEST } from './limits'
import { MANIFEST_FILE, validateManifest } from './manifest'

const MAX_ENTRIES = 32
const ALLOWED_FILE = /\.(json|png|webp|md)$/i
const MANIFEST_PATH = /^([^/]+\/)?pet\.json$/

/** Returns the normalised manifest and the encoded sprite sheet. */
export async function readPackage(archive: unknown, { complete = true } = {}) {
  if (!(archive instanceof Uint8Array) || archive.length === 0 || archive.length > MAX_ARCHIVE) {
    throw codedError('PACKAGE_TOO_LARGE')
  }
  const zip = await openZip(Buffer.from(archive.buffer, archive.byteOffset, archive.length))
  const files = await inflateFiles(zip)
  const read = (name: string) => join(files.get(name) ?? [])

  const [manifestPath, another] = [...files.keys()].filter(name => MANIFEST_PATH.test(name))
  if (!manifestPath || another) throw codedError('INVALID_MANIFEST')
  const text = await read(manifestPath)
  if (text.length > MAX_MANIFEST) throw codedError('INVALID_MANIFEST')
  const manifest = validateManifest(JSON.parse(text.toString()), { complete })

  const bytes = await read(manifestPath.slice(0, -MANIFEST_FILE.length) + manifest.spritesheetPath)
  validateImageHeader(bytes)
  return { manifest, bytes }
}

/** Counts what is really inflated: the sizes that an archive declares may be lies. */
async function inflateFiles(zip: ZipArchive): Promise<Map<string, Buffer[]>> {
  const { entries } = zip
  if (entries.length === 0 || entries.length > MAX_ENTRIES) throw codedError('INVALID_PACKAGE')
  const files = new Map<string, Buffer[]>()
  let total = 0
  for (const entry of entries) {
    if (!isHarmless(entry)) throw codedError('INVALID_PACKAGE')
    if (entry.isDirectory) continue
    if (!ALLOWED_FILE.test(entry.path) || files.has(entry.path)) throw codedError('INVALID_PACKAGE')
    const chunks: Buffer[] = []
    for await (const chunk of inflate(zip, entry)) {
      total += chunk.length
      if (total > MAX_EXPANDED) throw codedError('PACKAGE_TOO_LARGE')
      chunks.push(chunk)
    }
    files.set(entry.path, chunks)
  }
  return files
}

/** Filling 20 MiB of fresh memory at once can hold the event loop for 100 ms. */
async function join(chunks: Buffer[]): Promise<Buffer> {
  const whole = Buffer.alloc(chunks.reduce((size, chunk) => size + chunk.length, 0))
  let offset = 0
  for (const chunk of chunks) {
    offset += chunk.copy(whole, offset)
    await new Promise(setImmediate)
  }
  return whole
}

function isHarmless({ path, isLink, size }: ZipEntry): boolean {
  const escapes = /^\/|[\\:]/.test(path) || path.split('/').some(part => /^\.\.?$/.test(part))
  return !escapes && !isLink && size <= MAX_EXPANDED
}

async function* inflate(zip: ZipArchive, entry: ZipEntry) {
  try {
    for await (const chunk of zip.chunks(entry, { maxBytes: Number.POSITIVE_INFINITY })) {
      yield chunk
      await new Promise(setImmediate) // a stored entry would never give way to the event loop
    }
  } catch (error) {
    throw new Error(errorMessage(error)) // the ZIP reader's codes mean nothing to a page
  }
}
