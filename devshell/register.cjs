/**
 * Lets a built client run without Electron: `node --require ./devshell/register.cjs SCRIPT ARGS`.
 * A client that ends before it asks for `electron` pays for nothing but this file.
 *
 * `DEVSHELL_PLATFORM` names the system to play (platform/play.cjs), `DEVSHELL_PACKAGED` the executable of a played
 * installation (platform/package.ts), `DEVSHELL_CONSTANTS` the constants that a test has changed (constants.cjs),
 * `DEVSHELL_RESOURCES` the resources folder of a client that is not packaged.
 */
const { enableCompileCache, registerHooks } = require('node:module')
const path = require('node:path')
const { pathToFileURL } = require('node:url')

const LAYER = pathToFileURL(path.join(__dirname, 'electron.ts')).href
const CACHE = path.join(__dirname, '..', 'node_modules', '.cache', 'devshell')

const { DEVSHELL_PLATFORM, DEVSHELL_PACKAGED, DEVSHELL_CONSTANTS } = process.env

// Another Node.js that the client starts, such as a managed runtime's, inherits this file but is no Electron.
process.env.DEVSHELL_PROGRAM ??= process.execPath
const isOwnProgram = process.env.DEVSHELL_PROGRAM === process.execPath

stayForOwnProcesses()
if (DEVSHELL_PLATFORM) require('./platform/play.cjs').play(DEVSHELL_PLATFORM)
else if (DEVSHELL_PACKAGED) require('./platform/play.cjs').answerLibraries()
if (DEVSHELL_CONSTANTS) require('./constants.cjs').changeConstants(JSON.parse(DEVSHELL_CONSTANTS))
if (DEVSHELL_PACKAGED && isOwnProgram) runFromPackage(DEVSHELL_PACKAGED)

// There is no Electron in worker threads, which may not change the folder, nor where its program plays plain Node.js.
if (isOwnProgram && !process.chdir.disabled && !process.env.ELECTRON_RUN_AS_NODE) {
  process.type = 'browser'
  // Until Electron is ready it ends a process without Node.js's event `exit`. From then on life.ts decides.
  process.exit = code => process.reallyExit(code ?? process.exitCode ?? 0)
  if (DEVSHELL_PACKAGED) {
    process.argv.splice(1, 1) // an installed client's arguments name no script
  } else {
    process.defaultApp = true
    process.resourcesPath = process.env.DEVSHELL_RESOURCES ?? __dirname
  }
  Object.defineProperties(process.versions, {
    electron: { get: () => require('electron/package.json').version, enumerable: true },
    chrome: { value: '156.0.0.0', enumerable: true },
  })

  registerHooks({
    resolve(specifier, context, next) {
      if (!/^electron(\/main|\/common)?$/.test(specifier)) return next(specifier, context)
      enableCompileCache(CACHE) // devshell then loads in a fifth of the time
      return { url: LAYER, shortCircuit: true }
    },
  })
}

/** A client that starts its own program again gets devshell again. */
function stayForOwnProcesses() {
  const option = `--require ${JSON.stringify(__filename)}`
  const given = process.env.NODE_OPTIONS ?? ''
  if (!given.includes(option)) process.env.NODE_OPTIONS = `${given} ${option}`.trim()
}

function runFromPackage(executable) {
  process.argv[0] = process.execPath = executable
  const resources = process.platform === 'darwin' ? '../Resources' : 'resources'
  process.resourcesPath = path.join(path.dirname(executable), resources)
}
