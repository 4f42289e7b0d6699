/** Registers the client's share receivers with Windows, through the registration program that ships beside them. */
import { execFile } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'

const REGISTRATION_PROGRAM = 'OrvodeskShareRegistration.exe'
/** The three receivers, the program, and the package that gives the receivers their identity. */
const WINDOWS_SHARE_FILES = [
  'OrvodeskShareTarget.exe',
  'OrvodeskShareOrganize.exe',
  'OrvodeskShareImage.exe',
  REGISTRATION_PROGRAM,
  'OrvodeskShare.msix',
]
const WINDOWS_SHARE_RESOURCE_FILES = [
  'resources.pri',
  'Assets/Logo44.png',
  'Assets/Logo150.png',
  'Assets/StoreLogo.png',
]

export async function ensureWindowsShareTarget({
  resourcesPath = process.resourcesPath,
  release = os.release(),
} = {}) {
  const [major = 0, , build = Number.NaN] = release.split('.').map(Number)
  if (major < 10 || build < 19_041) return { status: 'unsupported-os' }
  const folder = path.join(resourcesPath, 'windows-share')
  try {
    for (const file of [...WINDOWS_SHARE_FILES, ...WINDOWS_SHARE_RESOURCE_FILES])
      await fs.promises.access(path.join(folder, file))
  } catch {
    return { status: 'not-bundled' }
  }
  try {
    await promisify(execFile)(path.join(folder, REGISTRATION_PROGRAM), ['--register'], {
      cwd: folder,
      windowsHide: true,
      timeout: 60_000,
      maxBuffer: 4096,
    })
    return { status: 'registered' }
  } catch {
    return { status: 'failed' }
  }
}
