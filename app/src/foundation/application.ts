/** The application folder and the data files that ship in it. */
import fs from 'node:fs'
import path from 'node:path'

/** The folder that holds the entry script, the package data and `src`. */
export const APPLICATION_FOLDER = path.resolve(__dirname, '..', '..')

/** The installer writes it into the shortcut on Windows, and the bundle carries it on macOS. */
export const APPLICATION_ID = 'com.velk.orvodesk.desktop'

/** The picture that windows have in the taskbar. */
export function applicationIcon(platform: NodeJS.Platform): string {
  return path.join(APPLICATION_FOLDER, 'build', platform === 'win32' ? 'icon.ico' : 'icon.png')
}

/** Returns the path from which a preload script is to be loaded: a test build may replace it. */
export type ResolvePath = (filePath: string) => string

export interface PackageData {
  version?: unknown
  buildEnv?: unknown
  kilnBuildId?: unknown
  computerUseDriverVersion?: unknown
}

export function readPackageData(): PackageData {
  return JSON.parse(fs.readFileSync(path.join(APPLICATION_FOLDER, 'package.json'), 'utf8'))
}
