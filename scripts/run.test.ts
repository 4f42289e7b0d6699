import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../app/src/lib/scratch-folder.fixture.ts'

const PACKAGES = {
  'node_modules/library': { version: '1.0.0', integrity: 'sha512-a' },
  'node_modules/program-for-windows': { version: '1.0.0', optional: true },
}
const { 'node_modules/library': library } = PACKAGES
const newer = { ...library, version: '1.1.0', integrity: 'sha512-b' }

function createCheckout(installed: object | undefined): string {
  const root = scratchFolder()
  const write = (file: string, text: string) => {
    fs.mkdirSync(path.dirname(path.join(root, file)), { recursive: true })
    fs.writeFileSync(path.join(root, file), text)
  }
  if (installed) write('node_modules/.package-lock.json', JSON.stringify({ packages: installed }))
  const workspace = { name: 'orvodesk-workspace' }
  write('package-lock.json', JSON.stringify({ packages: { '': workspace, ...PACKAGES } })) // the newer file
  write('npm.js', `console.log('npm', process.argv[2])`)
  write('scripts/run.mjs', fs.readFileSync(path.join(import.meta.dirname, 'run.mjs'), 'utf8'))
  return root
}

test.each<[string, object | undefined, boolean]>([
  ['all of them', PACKAGES, false],
  ['all that this system needs', { 'node_modules/library': library }, false],
  ['another version', { ...PACKAGES, 'node_modules/library': newer }, true],
  ['one that is no longer wanted', { ...PACKAGES, 'node_modules/other': library }, true],
  ['one too few', {}, true],
  ['an installation that was cut off', undefined, true],
])('with %s the packages are installed again: %s', (_case, installed, isInstalling) => {
  const root = createCheckout(installed)
  const env = { ...process.env, npm_execpath: path.join(root, 'npm.js') }
  const { stdout } = spawnSync(process.execPath, [path.join(root, 'scripts/run.mjs'), 'build'], {
    env,
    encoding: 'utf8',
  })
  expect(stdout.includes('npm ci')).toBe(isInstalling)
})

const script = `"${process.execPath}" scripts/run.mjs start`
const ends: [receiver: string, signal: NodeJS.Signals, command: string][] = [
  ['the script', 'SIGINT', `exec ${script}`],
  ['the script', 'SIGHUP', `exec ${script}`],
  ['the shell that npm starts', 'SIGTERM', `${script}; true`], // npm hands a signal only to it
]
// On macOS that shell makes way for the script.
if (process.platform === 'linux') ends.push(['npm', 'SIGKILL', `(${script}; true); true`])

test.skipIf(process.platform === 'win32').each(ends)(
  'nothing is left when %s gets a %s',
  async (_receiver, signal, command) => {
    const root = createCheckout(PACKAGES)
    const runs = `setInterval(() => {}, 1000); console.log('runs')`
    fs.writeFileSync(path.join(root, 'scripts/start.ts'), runs)
    fs.mkdirSync(path.join(root, 'node_modules/node/bin'), { recursive: true })
    fs.symlinkSync(process.execPath, path.join(root, 'node_modules/node/bin/node'))
    const env = { ...process.env, npm_lifecycle_event: 'start' }
    const shell = spawn('sh', ['-c', command], { cwd: root, env })
    await once(shell.stdout, 'data')
    shell.kill(signal)
    await once(shell.stdout, 'end') // both scripts had it open
  },
)
