/**
 * Builds the client and opens it on the sample workspace: in the real shell on Windows and macOS, elsewhere in the layer
 * that stands in for it. Profile and state lie in `.sandbox`, apart from an installed client's.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { randomBytes, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { isHeadless } from '../devshell/chromium/browser.ts'
import { startSandboxService } from '../sandbox/service.ts'
import { buildApplication } from './build.ts'
import { ensureChromium } from './chromium.ts'

const ROOT = path.join(import.meta.dirname, '..')
const FOLDER = path.join(ROOT, '.sandbox')
const PICTURE = path.join(FOLDER, 'window.png')

const hasShell = process.platform === 'win32' || process.platform === 'darwin'
if (!hasShell) ensureChromium()
await buildApplication()

const service = await startSandboxService()
const { deviceNamespace, credentialKey } = readInstance()
const client = open([
  `--host-resolver-rules=${service.hostRules}`,
  `--ignore-certificate-errors-spki-list=${service.fingerprint}`,
  `--orvodesk-user-data-dir=${path.join(FOLDER, 'user-data')}`,
  `--orvodesk-state-dir=${path.join(FOLDER, 'state')}`,
  `--orvodesk-device-namespace=${deviceNamespace}`,
  ...process.argv.slice(2),
])
if (!hasShell && isHeadless())
  console.log(`There is no display here. A picture of the window is kept in ${PICTURE}`)
console.log('Ctrl+C quits.')

// The client gets Ctrl+C from the terminal itself, and quits in order.
process.on('SIGINT', () => {})
process.on('SIGTERM', () => client.kill('SIGTERM'))
client.once('exit', async code => {
  await service.close()
  process.exit(code ?? 1)
})

function open(args: string[]): ChildProcess {
  const env = { ...process.env, ORVODESK_CREDENTIAL_KEY: credentialKey, DEVSHELL_PICTURE: PICTURE }
  const application = path.join(ROOT, 'dist', 'index.js')
  const [program, ...first] = hasShell
    ? [shellProgram(), path.dirname(application)]
    : [process.execPath, '--require', path.join(ROOT, 'devshell', 'register.cjs'), application]
  return spawn(program!, [...first, ...args], { stdio: 'inherit', env })
}

/** The shell's package brings its program on demand. */
function shellProgram(): string {
  const require = createRequire(import.meta.url)
  const packageFolder = path.dirname(require.resolve('electron/package.json'))
  if (!fs.existsSync(path.join(packageFolder, 'dist')))
    spawnSync(process.execPath, [path.join(packageFolder, 'install.js')], { stdio: 'inherit' })
  return require('electron')
}

/** One device for all starts from this checkout; the sample service's key opens its credential. */
function readInstance(): { deviceNamespace: string; credentialKey: string } {
  const file = path.join(FOLDER, 'instance.json')
  if (!fs.existsSync(file)) {
    const instance = {
      deviceNamespace: randomUUID(),
      credentialKey: randomBytes(32).toString('hex'),
    }
    fs.mkdirSync(FOLDER, { recursive: true })
    fs.writeFileSync(file, JSON.stringify(instance), { mode: 0o600 })
  }
  return JSON.parse(fs.readFileSync(file, 'utf8'))
}
