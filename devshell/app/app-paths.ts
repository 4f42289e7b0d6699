/** The application's folder and data, and the well-known folders of the system as the shell names them. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { gap } from '../shell-object.ts'

export const applicationFolder = path.dirname(path.resolve(process.argv[1] ?? '.'))

const packageData = readPackageData()
export const applicationName = packageData.productName ?? packageData.name ?? 'Electron'
export const applicationVersion = packageData.version ?? '0'

const chosen = new Map<string, string>()
const inHome = (name: string) => () => path.join(os.homedir(), name)

const FOLDERS: Record<string, () => string> = {
  home: os.homedir,
  appData: () => process.env.XDG_CONFIG_HOME || path.join(os.homedir(), '.config'),
  userData: () => path.join(getPath('appData'), applicationName),
  sessionData: () => getPath('userData'),
  logs: () => path.join(getPath('userData'), 'logs'),
  temp: os.tmpdir,
  exe: () => process.execPath,
  desktop: inHome('Desktop'),
  documents: inHome('Documents'),
  downloads: inHome('Downloads'),
}

export function getPath(name: string): string {
  const folder = chosen.get(name) ?? FOLDERS[name]?.()
  if (!folder) throw gap(`app.getPath('${name}')`)
  return folder
}

export function setPath(name: string, folder: string): void {
  if (!path.isAbsolute(folder)) throw new Error('Path must be absolute')
  if (!FOLDERS[name]) throw gap(`app.setPath('${name}')`)
  chosen.set(name, folder)
}

function readPackageData(): { name?: string; productName?: string; version?: string } {
  const file = path.join(applicationFolder, 'package.json')
  return fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, 'utf8')) : {}
}
