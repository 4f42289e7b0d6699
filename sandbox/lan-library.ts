/** Builds the sample LAN library for this computer, under the names that the client looks for. */
import { execFileSync, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'

const SOURCE = path.join(import.meta.dirname, 'lan-library.c')

export const canBuildLanLibrary = () => spawnSync('gcc', ['--version']).status === 0

/** `folder` is a platform's folder, beside the core. */
export function buildLanLibrary(folder: string) {
  const library = path.join(folder, 'liblan_discovery.1.0.0.dylib')
  fs.mkdirSync(folder, { recursive: true })
  execFileSync('gcc', ['-shared', '-fPIC', '-pthread', SOURCE, '-o', library])
  fs.copyFileSync(library, path.join(folder, 'lan_discovery.dll'))
}
