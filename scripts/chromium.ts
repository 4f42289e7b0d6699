/** The tests and a start without a desktop need a Chromium; on Debian, root gets it installed with fonts for Chinese. */
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import { findChromium } from '../devshell/chromium/chromium.ts'

const PACKAGES = ['chromium', 'fonts-noto-cjk']

export function ensureChromium() {
  if (hasChromium()) return
  if (fs.existsSync('/etc/debian_version') && process.getuid?.() === 0) {
    console.log(`Installing ${PACKAGES.join(' and ')}...`)
    install('update')
    install('install', '--yes', '--no-install-recommends', ...PACKAGES)
  }
  if (hasChromium()) return
  console.error(
    'No Chromium was found. Install Chromium or Chrome so that it is on the PATH (on Debian:' +
      ` apt-get install ${PACKAGES.join(' ')}), or name its program in ORVODESK_CHROMIUM.`,
  )
  process.exit(1)
}

function hasChromium(): boolean {
  try {
    return fs.existsSync(findChromium())
  } catch {
    return false
  }
}

function install(...args: string[]) {
  spawnSync('apt-get', ['-qq', ...args], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  })
}
