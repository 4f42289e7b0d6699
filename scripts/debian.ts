/** Installs the system's packages where that is possible without asking: as root on Debian. */
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'

/** Does nothing elsewhere; the caller looks again for what it needs. */
export function installDebianPackages(packages: string[]) {
  if (!fs.existsSync('/etc/debian_version') || process.getuid?.() !== 0) return
  console.log(`Installing ${packages.join(', ')}...`)
  aptGet('update')
  aptGet('install', '--yes', '--no-install-recommends', ...packages)
}

function aptGet(...args: string[]) {
  spawnSync('apt-get', ['-qq', ...args], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  })
}
