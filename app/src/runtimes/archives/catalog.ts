/**
 * Reads the catalog in which the packaging step noted the identities of the shipped archives. It
 * saves opening them, which costs a 7-Zip process each. Without it a start is slower, never wrong,
 * so every problem is a reason and nothing here throws.
 */
import fs from 'node:fs'
import path from 'node:path'
import { fieldsOf, isRecord, parseJson } from '../../lib/values'
import type { ResourceIdentity } from '../deployment/identity'
import { createRuntimeResources } from '../registry'
import {
  type ArchiveCatalog,
  CATALOG_SCHEMA_VERSION,
  type EntryRules,
  parseEntry,
} from './catalog-entry'
import { archiveIdentity, samePathToken } from './fingerprint'

export const CATALOG_FILE_NAME = 'bundled-archive-catalog.json'
export const CATALOG_MAX_BYTES = 1024 * 1024

type CatalogReading =
  | { catalog: ArchiveCatalog; reason: null }
  | { catalog: null; reason: 'catalog-missing' | 'catalog-corrupt' }

export type CatalogReason =
  | 'catalog-missing'
  | 'catalog-corrupt'
  | 'catalog-entry-missing'
  | 'catalog-size-mismatch'
  | 'archive-missing'

export type CatalogLookup =
  { identity: ResourceIdentity; reason: null } | { identity: null; reason: CatalogReason }

/** Asks the catalog that lies beside the archive. */
export function catalogIdentityOf(
  artifact: string,
  archivePath: string,
  target: { platform: string; arch: string },
): CatalogLookup {
  const { catalog, reason } = readCatalog(path.dirname(archivePath), target)
  return catalog
    ? lookupCatalogIdentity(catalog, artifact, archivePath)
    : { identity: null, reason }
}

export function catalogFilePath(platformDir: string): string {
  return path.join(platformDir, CATALOG_FILE_NAME)
}

export function readCatalog(
  platformDir: string,
  { platform = process.platform, arch = process.arch }: { platform?: string; arch?: string } = {},
): CatalogReading {
  const file = catalogFilePath(platformDir)
  if (!fs.existsSync(file)) return { catalog: null, reason: 'catalog-missing' }
  const stored = fieldsOf(readSmallJson(file))
  const isOurs =
    stored.schemaVersion === CATALOG_SCHEMA_VERSION &&
    stored.platform === platform &&
    stored.arch === arch
  if (!isOurs || !isRecord(stored.artifacts)) return { catalog: null, reason: 'catalog-corrupt' }
  const rules = { platform, specs: createRuntimeResources(platform, arch), minRevision: 0 }
  const catalog = {
    schemaVersion: CATALOG_SCHEMA_VERSION,
    platform,
    arch,
    generatedAt: typeof stored.generatedAt === 'string' ? stored.generatedAt : null,
    generator: typeof stored.generator === 'string' ? stored.generator : null,
    artifacts: normalizeArtifacts(stored.artifacts, rules),
  }
  return { catalog, reason: null }
}

/** Goes by name and size alone: the identity is a claim until the archive's manifest confirms it. */
export function lookupCatalogIdentity(
  catalog: ArchiveCatalog | null,
  artifact: string,
  archivePath: string,
): CatalogLookup {
  const miss = (reason: CatalogReason) => ({ identity: null, reason })
  if (!catalog) return miss('catalog-missing')
  const { platform, artifacts } = catalog
  const entry = artifacts[artifact]
  const name = (platform === 'win32' ? path.win32 : path).basename(archivePath)
  const recorded = entry?.files.find(file => samePathToken(file.name, name, platform))
  if (!entry || !recorded) return miss('catalog-entry-missing')
  const found = archiveIdentity(archivePath)
  if (!found) return miss('archive-missing')
  if (found.size !== recorded.size) return miss('catalog-size-mismatch')
  return { identity: entry.identity, reason: null }
}

function readSmallJson(file: string): unknown {
  try {
    const stats = fs.statSync(file)
    if (!stats.isFile() || stats.size > CATALOG_MAX_BYTES) return undefined
    return parseJson(fs.readFileSync(file, 'utf8'))
  } catch {
    return undefined
  }
}

function normalizeArtifacts(stored: Record<string, unknown>, rules: EntryRules) {
  const usable = Object.entries(stored).flatMap(([artifact, entry]) => {
    try {
      return [[artifact, parseEntry(artifact, entry, rules)] as const]
    } catch {
      return [] // only this archive's manifest has to be read
    }
  })
  return Object.fromEntries(usable)
}
