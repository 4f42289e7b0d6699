/** devshell needs a Chromium; on Debian, root gets it installed with fonts for Chinese and what films are exported with. */
import fs from 'node:fs'
import path from 'node:path'
import { findChromium } from '../devshell/chromium/chromium.ts'
import { HEADLESS_SHELL } from '../devshell/chromium/headless-shell.ts'
import { installDebianPackages } from './debian.ts'

const PACKAGES = ['chromium', 'fonts-noto-cjk']
const FILM_PACKAGES = ['chromium-headless-shell', 'ffmpeg']

export function ensureChromium() {
  if (process.platform === 'win32') useEdge()
  if (!hasChromium()) installDebianPackages(PACKAGES)
  if (process.platform === 'linux') ensureFilmPrograms()
  if (hasChromium()) return
  console.error(
    'No Chromium was found. Install Chromium or Chrome so that it is on the PATH (on Debian:' +
      ` apt-get install ${PACKAGES.join(' ')}), or name its program in ORVODESK_CHROMIUM.`,
  )
  process.exit(1)
}

/** All but the export of films works without them. */
function ensureFilmPrograms() {
  const isThere = () => [HEADLESS_SHELL, '/usr/bin/ffmpeg'].every(file => fs.existsSync(file))
  if (!isThere()) installDebianPackages(FILM_PACKAGES)
  if (!isThere()) console.warn(`To export films, install Debian's ${FILM_PACKAGES.join(' and ')}.`)
}

/** The Chromium that every Windows has. */
function useEdge() {
  const programs = process.env['ProgramFiles(x86)'] ?? ''
  process.env.ORVODESK_CHROMIUM ||= path.join(programs, 'Microsoft/Edge/Application/msedge.exe')
}

function hasChromium(): boolean {
  try {
    return fs.existsSync(findChromium())
  } catch {
    return false
  }
}
