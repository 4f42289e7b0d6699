/** The computer-use driver's folder: checked before every start, and given its final digest when a package is signed. */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { writeJsonAtomic } from '../../lib/atomic-file'
import { codedError } from '../../lib/coded-error'

const LICENSE = 'LICENSE.md'

export interface DriverArtifactManifest {
  version: string
  /** Platform and processor, such as "darwin-arm64". */
  target: string
  /** SHA-256 by file name. */
  files: Record<string, string>
}

export function driverFileName(target: string): string {
  return target.startsWith('win32-') ? 'desktop-driver.exe' : 'desktop-driver'
}

/** Returns the executable's path. */
export function validateComputerUseArtifact(
  folder: string,
  target: string,
  version: string,
  { verifyHash = true } = {},
): string {
  const manifest = readManifest(folder)
  if (manifest.version !== version || manifest.target !== target)
    throw codedError('CUA_ARTIFACT_IDENTITY_INVALID')
  for (const name of [driverFileName(target), LICENSE]) {
    const stats = fs.lstatSync(path.join(folder, name))
    if (!stats.isFile() || stats.size === 0) throw codedError('CUA_ARTIFACT_MISSING')
    if (verifyHash && digestOf(folder, name) !== manifest.files?.[name])
      throw codedError('CUA_ARTIFACT_HASH_MISMATCH')
  }
  return path.join(folder, driverFileName(target))
}

/** Puts the executable's new hash into the manifest, as signing changes its bytes. */
export function refreshComputerUseArtifactHash(folder: string, target: string, version: string) {
  validateComputerUseArtifact(folder, target, version, { verifyHash: false })
  const manifest = readManifest(folder)
  if (digestOf(folder, LICENSE) !== manifest.files?.[LICENSE])
    throw codedError('CUA_LICENSE_HASH_MISMATCH')
  manifest.files[driverFileName(target)] = digestOf(folder, driverFileName(target))
  writeJsonAtomic(path.join(folder, 'manifest.json'), manifest, { mode: 0o644 })
  validateComputerUseArtifact(folder, target, version)
}

function readManifest(folder: string): DriverArtifactManifest {
  return JSON.parse(fs.readFileSync(path.join(folder, 'manifest.json'), 'utf8'))
}

function digestOf(folder: string, name: string): string {
  return createHash('sha256')
    .update(fs.readFileSync(path.join(folder, name)))
    .digest('hex')
}
