/**
 * The least that a short command needs to run as on Windows. devshell would take longer to load than the command takes,
 * while in Electron all of this is there before the main script.
 */
const childProcess = require('node:child_process')
const Module = require('node:module')

process.type = 'browser'
Object.defineProperty(process, 'platform', { value: 'win32' })

const load = Module._load
Module._load = (name, ...rest) =>
  name === 'electron' ? { app: { isPackaged: false } } : load(name, ...rest)

// A real process answers for reg.exe, so that starting one is counted.
const { execFileSync } = childProcess
childProcess.execFileSync = (_file, _args, options) =>
  execFileSync('/bin/echo', ['MachineGuid REG_SZ 6f1d2c3b-4a59-4e68-8776-a5b4c3d2e1f0'], options)
