/**
 * Builds the client and opens it on the sample workspace: in Electron on Windows and macOS, elsewhere in the layer
 * that stands in for it. Profile and state lie in `.sandbox`, apart from an installed client's.
 */
import { type ChildProcess, fork, spawn, spawnSync } from 'node:child_process'
import { randomBytes, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { isHeadless } from '../devshell/chromium/browser.ts'
import { startSandboxService } from '../sandbox/service.ts'
import { buildApplication } from './build.ts'
import { BUILD_FOLDER } from './build-folder.ts'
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

const exited = once(client, 'exit')
if (hasShell) {
  process.on('SIGINT', () => {}) // the client gets it from the terminal itself
  process.on('SIGTERM', () => client.kill('SIGTERM'))
} else {
  // When the client restarts itself, its channel goes on to the new program.
  process.once('SIGINT', quit)
  process.once('SIGTERM', quit)
  await once(client, 'disconnect')
}
const [code] = await exited
await service.close()
process.exit(code ?? 1)

/** The first signal quits in order, a second one ends the client at once. */
function quit() {
  process.on('SIGINT', () => client.disconnect())
  client.send({ id: 0, code: '({ app }) => app.quit()' })
}

function open(args: string[]): ChildProcess {
  const env = { ...process.env, ORVODESK_CREDENTIAL_KEY: credentialKey, DEVSHELL_PICTURE: PICTURE }
  const application = path.join(BUILD_FOLDER, 'index.js')
  if (hasShell)
    return spawn(shellProgram(), [path.dirname(application), ...args], { stdio: 'inherit', env })
  const execArgv = ['--require', path.join(ROOT, 'devshell', 'register.cjs')]
  return fork(application, args, { execArgv, env, detached: true, serialization: 'advanced' })
}

/** Electron's package brings its program on demand. */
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
