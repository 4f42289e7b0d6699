/**
 * Writes the archive catalog, for the packaging step. Any problem throws: a catalog that gives one
 * file the identity of another is far worse than none.
 */
import fs from 'node:fs'
import { isRecord, textOf } from '../../lib/values'
import { createRuntimeResources } from '../registry'
import { catalogFilePath } from './catalog'
import {
  type ArchiveCatalog,
  CATALOG_SCHEMA_VERSION,
  type CatalogEntry,
  check,
  parseEntry,
} from './catalog-entry'

interface CatalogInput {
  platform: string
  arch: string
  /** Names the step that writes the catalog. */
  generator: string
  entries: Record<string, CatalogEntry>
  generatedAt?: string
}

export function buildCatalog(input: CatalogInput): ArchiveCatalog {
  const { platform, arch, generator, entries, generatedAt = new Date().toISOString() } = input
  for (const field of ['platform', 'arch', 'generator'] as const) {
    check(textOf(input[field]), `${field} is required`)
  }
  check(isRecord(entries), 'entries must be an object')
  const rules = { platform, specs: createRuntimeResources(platform, arch), minRevision: 1 }
  // Sorted, so that the same input gives the same bytes.
  const artifacts = Object.fromEntries(
    Object.keys(entries)
      .sort()
      .map(artifact => [artifact, parseEntry(artifact, entries[artifact], rules)]),
  )
  return {
    schemaVersion: CATALOG_SCHEMA_VERSION,
    platform,
    arch,
    generatedAt,
    generator,
    artifacts,
  }
}

/** Returns the file's path. */
export function writeCatalog(platformDir: string, catalog: ArchiveCatalog): string {
  const file = catalogFilePath(platformDir)
  fs.mkdirSync(platformDir, { recursive: true })
  fs.writeFileSync(file, `${JSON.stringify(catalog, null, 2)}\n`)
  return file
}
