/**
 * The main script. One executable serves several roles, chosen from the command line. Short commands for other programs
 * and the installer are answered here, before anything of the desktop is loaded.
 */
import { endProcess } from './root/end-process'
import type { StrictHost } from './src/auth/strict-import/host'
import type { ResolvePath } from './src/foundation/application'
import { OPTIONS } from './src/launch/options'

const commandLine = (): typeof import('./root/command-line') => require('./root/command-line')

export function runRole(resolvePath: ResolvePath) {
  // Sizes the pool for blocking file and network work, so it must come before any such work.
  process.env.UV_THREADPOOL_SIZE ||= '8'

  if (hasOption(OPTIONS.importLoginStrict))
    void commandLine()
      .importLogin()
      .then(endProcess, () => endProcess(4))
  else if (process.argv.includes(OPTIONS.importLoginStrictHost))
    startClient(resolvePath, commandLine().takeStrictSession())
  else if (hasOption(OPTIONS.orvodeskProxy)) endProcess(commandLine().answerProxy())
  else if (process.argv.includes(OPTIONS.initDeviceIdentity)) endProcess(initDeviceIdentity())
  else startClient(resolvePath)
}

function hasOption(name: string): boolean {
  return process.argv.some(argument => argument === name || argument.startsWith(`${name}=`))
}

/** A silent installation must never see an error dialog, so that every failure ends in a code. */
function initDeviceIdentity(): number {
  const entryAt = Date.now()
  const startedAt = process.uptime() // `performance` takes long to load
  let code = 21
  try {
    code = commandLine().initDeviceIdentity()
  } catch {
    // Exit code 21 tells the installer.
  }
  const elapsed = Math.round((process.uptime() - startedAt) * 1000)
  console.log(
    `[device-identity-timing] phase=entry-to-exit elapsed_ms=${elapsed} entry_at=${entryAt}`,
  )
  return code
}

function startClient(resolvePath: ResolvePath, strictHost?: StrictHost) {
  try {
    const client: typeof import('./root/client') = require('./root/client')
    client.startClient(resolvePath, strictHost)
  } catch (error) {
    // A damaged package: without this Electron would show its own error dialog and live on.
    console.error(error instanceof Error ? error.message : error)
    process.exit(1)
  }
}
