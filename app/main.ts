/**
 * The main script. One executable serves several roles, chosen from the command line. Short commands for other programs
 * and the installer are answered here, before anything of the desktop is loaded.
 */
import type { ResolvePath } from './src/foundation/application'

/** In order of decision; each returns its exit code. */
const EARLY_ROLES = [{ option: '--init-device-identity', run: initDeviceIdentity }]

export function runRole(resolvePath: ResolvePath) {
  // Sizes the pool for blocking file and network work, so it must come before any such work.
  process.env.UV_THREADPOOL_SIZE ||= '8'

  const role = EARLY_ROLES.find(({ option }) => process.argv.includes(option))
  if (role) process.exit(role.run())
  else startClient(resolvePath)
}

/** A silent installation must never see an error dialog, so that every failure ends in a code. */
function initDeviceIdentity(): number {
  const entryAt = Date.now()
  let code = 21
  try {
    const module = require('./root/install-identity') as typeof import('./root/install-identity')
    code = module.initDeviceIdentity()
  } catch {
    // Exit code 21 tells the installer.
  }
  const elapsed = Date.now() - entryAt
  console.log(
    `[device-identity-timing] phase=entry-to-exit elapsed_ms=${elapsed} entry_at=${entryAt}`,
  )
  return code
}

function startClient(resolvePath: ResolvePath) {
  try {
    const client = require('./root/client') as typeof import('./root/client')
    client.startClient(resolvePath)
  } catch (error) {
    // A damaged package: without this Electron would show its own error dialog and live on.
    console.error(error instanceof Error ? error.message : error)
    process.exit(1)
  }
}
