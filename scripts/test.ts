/** Proves the whole: types, imports and style, a fresh build, and every group of tests that this system can run. */
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import {
  DEBIAN_PACKAGES,
  isWineInstalled,
  isWinePrepared,
  prepareWine,
} from '../devshell/wine/setup.ts'
import { buildApplication } from './build.ts'
import { check } from './check.ts'
import { ensureChromium } from './chromium.ts'
import { installDebianPackages } from './debian.ts'

const { platform, arch } = process

if (platform !== 'darwin') ensureChromium()
const leftOut = [
  {
    groups: ['page', 'client'],
    reason: platform !== 'linux' && 'devshell plays systems only on Linux',
  },
  { groups: ['windows'], reason: provideWindows() },
].filter(({ reason }) => reason)
const [isSound] = await Promise.all([check(), buildApplication()])
if (!isSound) process.exit(1)

const vitest = path.join(import.meta.dirname, '..', 'node_modules', 'vitest', 'vitest.mjs')
const groups = ['unit', 'page', 'client', 'windows']
  .filter(name => !leftOut.some(({ groups }) => groups.includes(name)))
  .map(name => `--project=${name}`)
const args = [vitest, 'run', ...(leftOut.length ? groups : []), ...process.argv.slice(2)]
const { status } = spawnSync(process.execPath, args, { stdio: 'inherit' })
for (const { groups, reason } of leftOut)
  console.log(`The ${groups.join(' and ')} tests were left out: ${reason}.`)
process.exit(status ?? 1)

/** Returns why Windows code cannot run here, if it cannot. */
function provideWindows(): string | undefined {
  if (platform === 'win32') return undefined
  if (platform !== 'linux' || arch !== 'x64') return 'they need Windows, or Wine on Linux for x64'
  if (!isWineInstalled()) installDebianPackages(DEBIAN_PACKAGES)
  if (!isWineInstalled()) return `they need Debian's packages ${DEBIAN_PACKAGES.join(', ')}`
  if (isWinePrepared()) return undefined
  console.log('Preparing Wine, once...')
  prepareWine()
}
