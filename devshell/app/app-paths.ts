/** The application's folder and data, and the well-known folders of the system as the shell names them. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'

export const applicationFolder = path.dirname(path.resolve(process.argv[1] ?? '.'))

interface PackageData {
  name?: string
  productName?: string
  version?: string
}

export const packageData: PackageData = readPackageData()

const home = () => os.homedir()
const chosen = new Map<string, string>()
let applicationName = packageData.productName ?? packageData.name ?? 'Electron'

export const getName = () => applicationName
export const setName = (name: string) => {
  applicationName = name
}

const FOLDERS: Record<string, () => string> = {
  home,
  appData: () =>
    process.platform === 'win32'
      ? (process.env.APPDATA ?? path.join(home(), 'AppData', 'Roaming'))
      : process.platform === 'darwin'
        ? path.join(home(), 'Library', 'Application Support')
        : process.env.XDG_CONFIG_HOME || path.join(home(), '.config'),
  userData: () => path.join(getPath('appData'), applicationName),
  sessionData: () => getPath('userData'),
  logs: () =>
    process.platform === 'darwin'
      ? path.join(home(), 'Library', 'Logs', applicationName)
      : path.join(getPath('userData'), 'logs'),
  crashDumps: () => path.join(getPath('userData'), 'Crashpad'),
  temp: os.tmpdir,
  exe: () => process.execPath,
  module: () => process.execPath,
  desktop: () => path.join(home(), 'Desktop'),
  documents: () => path.join(home(), 'Documents'),
  downloads: () => path.join(home(), 'Downloads'),
  music: () => path.join(home(), 'Music'),
  pictures: () => path.join(home(), 'Pictures'),
  videos: () => path.join(home(), process.platform === 'darwin' ? 'Movies' : 'Videos'),
}

export function getPath(name: string): string {
  const found = chosen.get(name) ?? FOLDERS[name]?.()
  if (!found) throw new Error(`Failed to get '${name}' path`)
  return found
}

export function setPath(name: string, folder: string): void {
  if (!path.isAbsolute(folder)) throw new Error('Path must be absolute')
  if (!FOLDERS[name]) throw new Error(`Failed to set '${name}' path`)
  chosen.set(name, folder)
}

function readPackageData(): PackageData {
  const file = path.join(applicationFolder, 'package.json')
  return fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, 'utf8')) : {}
}
