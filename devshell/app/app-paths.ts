/** The application's folder and data, and the well-known folders of the system under Electron's names. */
import fs from 'node:fs'
import { createRequire } from 'node:module'
import os from 'node:os'
import path from 'node:path'
import { gap } from '../shell-object.ts'

const mainScript = createRequire(import.meta.url).main?.filename ?? process.argv[1] ?? '.'
export const applicationFolder = path.dirname(path.resolve(mainScript))

const packageData = readPackageData()
export const applicationName = packageData.productName ?? packageData.name ?? 'Electron'
export const applicationVersion = installedVersion() ?? packageData.version ?? '0'

const chosen = new Map<string, string>()
const inHome = (name: string) => () => path.join(os.homedir(), name)

const FOLDERS: Record<string, () => string> = {
  home: os.homedir,
  appData: () => appDataFolder(process.platform, os.homedir(), process.env),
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

export function appDataFolder(platform: string, home: string, env: NodeJS.ProcessEnv = {}): string {
  if (platform === 'win32') return env.APPDATA || path.join(home, 'AppData', 'Roaming')
  if (platform === 'darwin') return path.join(home, 'Library', 'Application Support')
  return env.XDG_CONFIG_HOME || path.join(home, '.config')
}

/** Played installations share one build. One that is another version says so in package data of its own. */
function installedVersion() {
  if (!process.env.DEVSHELL_PACKAGED || !process.resourcesPath) return
  return readPackageData(path.join(process.resourcesPath, 'app')).version
}

function readPackageData(folder = applicationFolder): Record<string, string | undefined> {
  const file = path.join(folder, 'package.json')
  return fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, 'utf8')) : {}
}
