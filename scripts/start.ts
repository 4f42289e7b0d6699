/**
 * Builds the client and opens it on the sample workspace: in Electron on Windows and macOS, on Linux in devshell, which
 * plays macOS or the system that `DEVSHELL_PLATFORM` names. The client's home is in `.sandbox`, apart from an installed
 * client's.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import { createRequire } from 'node:module'
import os from 'node:os'
import path from 'node:path'
import { readListeners } from '../devshell/platform/listeners.ts'
import { readBehaviour, setBehaviour, setTaskBusy } from '../sandbox/core/behaviour.ts'
import { installSampleCore } from '../sandbox/core/install.ts'
import { installSampleDriver } from '../sandbox/driver/install.ts'
import { buildLanLibrary, canBuildLanLibrary } from '../sandbox/lan-library.ts'
import { installSampleRuntimes } from '../sandbox/runtimes/archives.ts'
import { placeSampleDocuments, placeSampleFilm } from '../sandbox/sample-files.ts'
import { startSandboxService } from '../sandbox/service.ts'
import { updateEnvironment } from '../sandbox/services/updates.ts'
import { startSampleAgent } from '../sandbox/video/agent.ts'
import { buildApplication } from './build.ts'
import { BUILD_FOLDER } from './build-folder.ts'
import { ensureChromium } from './chromium.ts'
import { followClient } from './follow-client.ts'
import { buildNativePrograms } from './native.ts'

const ROOT = path.join(import.meta.dirname, '..')
const FOLDER = path.join(ROOT, '.sandbox')
const HOME = path.join(FOLDER, 'home')
const STATE = path.join(FOLDER, 'state')
/** Not the port of an installed client, whose core would be taken for a stale one and ended. */
const CORE_ADDRESS = '127.0.0.1:19898'
const EDITOR_PORT = 19897
const VIEWER_PORT = 19896
/** The person's own one is at the browser that shows the desktop. */
const SIMULATED_MICROPHONE = [
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
]

const hasElectron = process.platform === 'win32' || process.platform === 'darwin'
const platform = hasElectron ? process.platform : process.env.DEVSHELL_PLATFORM || 'darwin'
const { deviceNamespace, credentialKey } = readInstance()
/** The same at each start, so that an open page and a tunnel to it find the next client. */
const viewerToken = createHash('sha256').update(`viewer ${credentialKey}`).digest('hex')
const viewer = `http://127.0.0.1:${VIEWER_PORT}/?token=${viewerToken.slice(0, 32)}`
if (!hasElectron) {
  await refuseTakenPort()
  ensureChromium()
}
await buildApplication({ sourceMaps: true })
if (process.platform === 'win32') buildNativePrograms(path.join(BUILD_FOLDER, 'resources'))
const core = installSampleCore(path.join(BUILD_FOLDER, 'resources'), { platform })
await installSampleRuntimes(path.join(BUILD_FOLDER, 'resources'), { platform }).catch(error =>
  console.log(`No sample runtimes (on Windows they and the core need MinGW-w64): ${error.message}`),
)
if (process.platform === 'linux')
  installSampleDriver(path.join(BUILD_FOLDER, 'resources'), platform)
if (canBuildLanLibrary()) buildLanLibrary(path.dirname(core))
if (process.platform !== 'win32')
  process.env.ORVO_OVBOT_BIN ??= path.join(ROOT, 'sandbox', 'bot-helper.ts')
process.env.OVCORE_CONFIG_DIR = STATE
const film = placeSampleFilm(STATE)
placeSampleDocuments(STATE)

const service = await startSandboxService({
  binding: { credentialKey, stateFile: path.join(FOLDER, 'bindings.json') },
  chatFile: path.join(FOLDER, 'chats.json'),
  startsInChat: true,
})
process.env.ORVO_EDITOR_SERVICE_PORT = String(EDITOR_PORT)
setBehaviour(STATE, { ...readBehaviour(STATE), tasks: {} }) // no agent of an earlier start works any more
startSampleAgent({
  service,
  port: EDITOR_PORT,
  folder: path.dirname(path.dirname(film)),
  onBusy: (taskId, isBusy) => setTaskBusy(STATE, taskId, isBusy),
})
process.env.SAMPLE_PACKAGE_INDEX = `http://127.0.0.1:${service.plainPort}`
Object.assign(process.env, updateEnvironment(service, FOLDER))
const client = open([
  `--host-resolver-rules=${service.hostRules}`,
  // A system proxy would resolve the sample hosts itself. devshell sets its own proxy rules.
  ...(hasElectron ? ['--no-proxy-server'] : SIMULATED_MICROPHONE),
  `--ignore-certificate-errors-spki-list=${service.fingerprint}`,
  `--orvodesk-user-data-dir=${path.join(FOLDER, 'user-data')}`,
  `--orvodesk-state-dir=${STATE}`,
  `--orvodesk-device-namespace=${deviceNamespace}`,
  `--orvodesk-core-addr=${CORE_ADDRESS}`,
  ...process.argv.slice(2),
])
console.log('Ctrl+C quits.')

const code = await followClient(client, path.join(HOME, '.orvodesk', 'logs'))
await service.close()
process.exit(code)

function open(args: string[]): ChildProcess {
  const env = { ...process.env, ...ownHome(), ORVODESK_CREDENTIAL_KEY: credentialKey }
  // Detached, it gets Ctrl+C once, from here. Windows would give it a console of its own instead.
  const options = { stdio: 'inherit', detached: process.platform !== 'win32' } as const
  if (hasElectron) {
    const keychain = platform === 'darwin' ? ['--use-mock-keychain'] : [] // that home has none
    return spawn(electronProgram(), [BUILD_FOLDER, ...keychain, ...args], { ...options, env })
  }
  const devshell = {
    DEVSHELL_PLATFORM: platform,
    DEVSHELL_VIEWER: viewer,
  }
  const script = [
    ...args.filter(argument => argument.startsWith('--inspect')), // as Electron, which finds it anywhere
    '--disable-warning=ExperimentalWarning', // the viewer lets Node.js remove the types from its page's scripts
    '--require',
    path.join(ROOT, 'devshell', 'register.cjs'),
    path.join(BUILD_FOLDER, 'index.js'),
  ]
  return spawn(process.execPath, [...script, ...args], { ...options, env: { ...env, ...devshell } })
}

/** A client that runs already comes forward instead, and has the port itself. */
async function refuseTakenPort() {
  const holder = readListeners().find(({ port }) => port === VIEWER_PORT)
  if (!holder) return
  const page = await fetch(viewer).then(
    answer => answer.text(),
    () => '',
  )
  if (page.includes('viewer.page.ts')) {
    console.log(`The client runs already, at ${viewer}`)
    return
  }
  const program = fs.readFileSync(`/proc/${holder.pid}/cmdline`, 'utf8').split('\0')
  const script = program.find(argument => argument.endsWith('devshell/register.cjs'))
  const name = script ? `the client of ${path.join(script, '../..')}` : program[0]
  console.error(
    `Port ${VIEWER_PORT}, where the client shows itself, is taken by ${name} (process ${holder.pid}). End that first.`,
  )
  process.exit(1)
}

function ownHome(): NodeJS.ProcessEnv {
  fs.mkdirSync(HOME, { recursive: true })
  if (process.platform === 'win32') {
    // Windows derives these two from the profile, and fails when they are missing.
    for (const name of ['Roaming', 'Local'])
      fs.mkdirSync(path.join(HOME, 'AppData', name), { recursive: true })
    return { HOME, USERPROFILE: HOME }
  }
  const XAUTHORITY = process.env.XAUTHORITY ?? path.join(os.homedir(), '.Xauthority') // the key to the display
  return {
    HOME,
    XAUTHORITY,
    XDG_CONFIG_HOME: undefined,
    XDG_CACHE_HOME: undefined,
    XDG_DATA_HOME: undefined,
  }
}

/** Electron's package brings its program on demand. */
function electronProgram(): string {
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
