/** The sample core as a service. Nothing is registered with the system: a file records it, and a detached process runs it. */
import { spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { isRunning, readBehaviour, readJson, stateDir, writeJson } from './behaviour.ts'

interface Registration {
  executable: string
  pid?: number
}

const ACTIONS: Record<string, (registration: Registration | undefined) => void> = {
  status(registration) {
    const state = { installed: !!registration, running: !!runningPid(registration) }
    console.log(JSON.stringify({ ...state, platform: process.platform, unit: 'ovcore-sample' }))
  },

  install() {
    const executable = process.env.OVCORE_EXECUTABLE ?? process.execPath
    writeJson(registrationFile(stateDir), { executable })
    if (!executable.endsWith('.exe')) return
    const wrapper = path.join(process.env.OVCORE_CONFIG_DIR || stateDir, 'ovcore-daemon.cmd')
    fs.writeFileSync(wrapper, `@echo off\r\n"${executable}" daemon --run-mode service\r\n`)
    console.log(`Wrapper: ${wrapper}`)
  },

  start(registration) {
    if (!registration) return fail('the service is not installed')
    if (runningPid(registration)) return
    const [, port = 19798] = (process.env.ORVODESK_CORE_ADDR ?? '').split(':')
    startService(stateDir, Number(port))
  },

  stop() {
    if (!stopService(stateDir)) fail('the service is not running')
  },

  uninstall(registration) {
    if (!registration) return fail('the service is not installed')
    stopService(stateDir)
    fs.rmSync(registrationFile(stateDir))
  },
}

export function runServiceCommand(name: string) {
  if (!Object.hasOwn(ACTIONS, name)) return fail(`unknown command: service ${name}`)
  const { refuse, needElevation } = readBehaviour()
  if (refuse?.includes(name)) return fail(`service ${name} was refused`)
  if (needElevation?.includes(name) && !process.env.DEVSHELL_ELEVATED) return fail('access denied')
  ACTIONS[name]?.(readJson(registrationFile(stateDir)))
}

/** Starts the service's process, as the system also does after it has died. */
export function startService(folder: string, port: number, env = process.env) {
  const registration = readJson<Registration>(registrationFile(folder))!
  const args = ['daemon', '--port', String(port), '--run-mode', 'service']
  const daemon = spawn(registration.executable, args, { env, detached: true, stdio: 'ignore' })
  daemon.unref()
  writeJson(registrationFile(folder), { ...registration, pid: daemon.pid })
}

/** False when the service of this state directory was not running. */
export function stopService(folder: string): boolean {
  const registration = readJson<Registration>(registrationFile(folder))
  const pid = runningPid(registration)
  if (!pid) return false
  process.kill(pid, 'SIGKILL')
  writeJson(registrationFile(folder), { ...registration, pid: undefined })
  return true
}

function runningPid(registration: Registration | undefined): number | undefined {
  return registration?.pid && isRunning(registration.pid) ? registration.pid : undefined
}

function registrationFile(folder: string): string {
  return path.join(folder, 'sample-service.json')
}

function fail(message: string) {
  console.error(message)
  process.exitCode = 1
}
