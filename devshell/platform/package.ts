/** Lays out an installation of the client for a played system. Started from it, the client is a packaged one. */
import fs from 'node:fs'
import path from 'node:path'
import { packageLauncherSource } from '../wine/package-launcher.ts'
import type { Windows } from '../wine/windows.ts'
import type { PlayedPlatform } from './machine.ts'

const REGISTER = path.join(import.meta.dirname, '..', 'register.cjs')

const LAYOUTS = {
  darwin: {
    root: 'Orvodesk.app',
    executable: 'Contents/MacOS/Orvodesk',
    resources: 'Contents/Resources',
    libraries: ['liborvo_credential.dylib', 'liborvo_window_controls.dylib'],
  },
  win32: {
    root: 'orvodesk',
    executable: 'Orvodesk.exe',
    resources: 'resources',
    libraries: ['orvo_credential.dll'],
  },
}

interface PackageOptions {
  platform: PlayedPlatform
  /** The built client's main script. It stays where it is. */
  script: string
  /** Where Windows is real, the executable is compiled. */
  windows?: Windows
}

export type Installation = ReturnType<typeof installPackage>

/** The executable is a real program that starts the client, and goes on working when the installation is moved. */
export function installPackage(
  parentFolder: string,
  { platform, script, windows }: PackageOptions,
) {
  const layout = LAYOUTS[platform]
  const root = path.join(parentFolder, layout.root)
  const executable = path.join(root, layout.executable)
  const resources = path.join(root, layout.resources)
  const coreFolder = path.join(resources, 'bundled-ovcore', `${platform}-${process.arch}`)
  for (const folder of [path.dirname(executable), coreFolder])
    fs.mkdirSync(folder, { recursive: true })
  if (windows)
    windows.compile(executable, packageLauncherSource(windows, REGISTER, script), [
      '-municode',
      '-lshlwapi',
    ])
  else fs.writeFileSync(executable, launcher(platform, script), { mode: 0o755 })
  // The client looks for the files; their functions are the stand-ins'.
  for (const library of layout.libraries) fs.writeFileSync(path.join(coreFolder, library), '')
  return { root, executable, resources, coreFolder }
}

function launcher(platform: PlayedPlatform, script: string): string {
  const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`
  const node = `exec ${quoted(process.execPath)} --require ${quoted(REGISTER)}`
  return `#!/bin/sh
export DEVSHELL_PLATFORM=${platform} DEVSHELL_PACKAGED="$0"
[ -n "$ELECTRON_RUN_AS_NODE" ] && ${node} "$@"
${node} ${quoted(script)} "$@"
`
}
