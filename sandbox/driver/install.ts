/** Puts the sample computer-use driver and its SDK where an installation has the real ones. It needs a played system. */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import application from '../../app/package.json' with { type: 'json' }

/**
 * Writes everything the client expects to find for one platform and processor, and returns the
 * folder. Existing files are overwritten, so a repeated call is harmless.
 */
export function installSampleDriver(resourcesFolder: string, platform: string): string {
  const target = `${platform}-${process.arch}`
  const folder = path.join(resourcesFolder, 'bundled-ovcore', target, 'desktop-driver')
  // Under either name the program is a shell script. `exec` lets Node take over the shell's
  // process, so the pid and signals that a caller has reach the driver itself. The emptied
  // NODE_OPTIONS keeps the caller's Node options out of it.
  const files = {
    [platform === 'win32' ? 'desktop-driver.exe' : 'desktop-driver']:
      `#!/bin/sh\nNODE_OPTIONS= exec "${process.execPath}" "${path.join(import.meta.dirname, 'main.ts')}" "$@"\n`,
    'LICENSE.md': 'A sample, for development and tests.\n',
  }
  fs.mkdirSync(path.join(folder, 'sdk'), { recursive: true })
  for (const [name, content] of Object.entries(files))
    fs.writeFileSync(path.join(folder, name), content, { mode: 0o755 })
  // JSON.stringify also escapes the backslashes of a Windows path, which would otherwise break the
  // string literal.
  for (const entry of ['index', 'embedded'])
    fs.writeFileSync(
      path.join(folder, 'sdk', `${entry}.cjs`),
      `module.exports = require(${JSON.stringify(path.join(import.meta.dirname, 'sdk.ts'))})\n`,
    )
  // Hashed from the same strings that were written above, so the digests match the files.
  const digests = Object.entries(files).map(([name, content]) => [
    name,
    createHash('sha256').update(content).digest('hex'),
  ])
  const manifest = {
    version: application.computerUseDriverVersion,
    target,
    files: Object.fromEntries(digests),
  }
  fs.writeFileSync(path.join(folder, 'manifest.json'), JSON.stringify(manifest))
  return folder
}
