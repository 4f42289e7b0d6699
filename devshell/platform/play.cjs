/**
 * Makes a process on Linux believe that it runs on Windows or macOS. Paths stay POSIX. The system's programs and native
 * libraries are answered by the files in `<platform>/tools/` and `<platform>/libraries/`, which are found by their names.
 * Plain JavaScript, since every thread and child process of the client loads it.
 */
const fs = require('node:fs')
const Module = require('node:module')
const os = require('node:os')
const path = require('node:path')

const SYSTEMS = {
  darwin: { type: 'Darwin', release: '24.6.0', version: '15.6.1' },
  win32: { type: 'Windows_NT', release: '10.0.26100', version: '10.0.26100' },
}

/** These choose a binary by the platform while they load, and must get the one that runs here. */
const NATIVE_PACKAGES = /\/node_modules\/(koffi|@napi-rs|7zip-bin)\//

const KOFFI = path.join('node_modules', 'koffi', 'index.cjs')
const COMPILE_CACHE = path.join(__dirname, '..', '..', 'node_modules', '.cache', 'devshell')

exports.play = platform => {
  const system = SYSTEMS[platform]
  if (!system || process.platform !== 'linux')
    throw new Error(`devshell cannot play ${platform} on ${process.platform}`)

  setPlatform(platform)
  os.type = () => system.type
  os.release = () => system.release
  process.getSystemVersion = () => system.version
  process.env.DEVSHELL_MACHINE ||= path.join(os.homedir(), '.devshell')

  respectOtherAccounts()
  loadNativePackagesAsLinux()
  answerLibraries()
  require('./programs.cjs').answerTools(path.join(__dirname, platform, 'tools'), load)
  if (platform === 'win32') playWindows()
  Module.syncBuiltinESMExports()
}

exports.answerLibraries = answerLibraries

function answerLibraries() {
  const compile = Module.prototype._compile
  Module.prototype._compile = function (source, file, ...rest) {
    const result = compile.call(this, source, file, ...rest)
    if (file.endsWith(KOFFI)) this.exports = load('libraries.ts').withStandIns(this.exports)
    return result
  }
}

/** Stand-ins are TypeScript, and are loaded with their first use. */
function load(file) {
  Module.enableCompileCache(COMPILE_CACHE)
  return require(path.resolve(__dirname, file))
}

function setPlatform(value) {
  Object.defineProperty(process, 'platform', { value })
}

/** The client's user may not signal their programs, also where devshell runs as root. */
function respectOtherAccounts() {
  const { kill } = process
  process.kill = (pid, signal) => {
    const owner = fs.statSync(`/proc/${Math.abs(pid)}`, { throwIfNoEntry: false })?.uid
    if (owner === undefined || owner === process.getuid()) return kill.call(process, pid, signal)
    throw Object.assign(new Error('kill EPERM'), { code: 'EPERM', syscall: 'kill' })
  }
}

function loadNativePackagesAsLinux() {
  const compile = Module.prototype._compile
  Module.prototype._compile = function (source, file, ...rest) {
    if (!NATIVE_PACKAGES.test(file)) return compile.call(this, source, file, ...rest)
    const played = process.platform
    setPlatform('linux')
    try {
      return compile.call(this, source, file, ...rest)
    } finally {
      setPlatform(played)
    }
  }
}

function playWindows() {
  const home = os.homedir()
  process.env.USERPROFILE ??= home
  process.env.APPDATA ??= path.join(home, 'AppData', 'Roaming')
  process.env.LOCALAPPDATA ??= path.join(home, 'AppData', 'Local')

  // Linux would take a named pipe for a file in the current folder.
  const { Server, Socket } = require('node:net')
  const toSocket = given => {
    if (Array.isArray(given)) return Object.assign(given, { 0: toSocket(given[0]) })
    const name = given?.path ?? given
    if (typeof name !== 'string' || !/^\\\\[.?]\\pipe\\/i.test(name)) return given
    const address = load('machine.ts').openMachine().pipeAddress(name)
    return given.path ? { ...given, path: address } : address
  }
  for (const [prototype, method] of [
    [Server.prototype, 'listen'],
    [Socket.prototype, 'connect'],
  ]) {
    const original = prototype[method]
    prototype[method] = function (...args) {
      return original.call(this, ...args.slice(0, 1).map(toSocket), ...args.slice(1))
    }
  }
}
