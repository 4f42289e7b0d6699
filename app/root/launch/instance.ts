/** One client for each user-data folder: the first start keeps the lock, later ones hand their arguments over and end. */
import { app } from 'electron'
import type { StrictHost } from '../../src/auth/strict-import/host'
import type { Sls } from '../../src/foundation/telemetry/sls'
import { buildLaunchData } from '../../src/launch/launch-data'
import { redactLaunchArguments } from '../../src/launch/redaction'

/** False when a client is running already, which then takes care of this launch. */
export function takeInstanceLock(strictHost?: StrictHost): boolean {
  strictHost?.diagnostics('single_instance_lock_start')
  const data = strictHost
    ? { strictImportSession: strictHost.session }
    : buildLaunchData(process.argv)
  const acquired = app.requestSingleInstanceLock(data)
  strictHost?.diagnostics('single_instance_lock_result', { acquired })
  const outcome = acquired ? 'acquired' : 'denied'
  const place = `execPath=${process.execPath} userData=${app.getPath('userData')}`
  console.log(`[startup] stage=single-instance outcome=${outcome} pid=${process.pid} ${place}`)
  if (!acquired) strictHost?.diagnostics('relay_quit_requested')
  return acquired
}

/** Goes through the outbox, because this process may end at once. */
export function logDesktopCliInvocation(
  sls: Pick<Sls, 'logPending'>,
  argv: readonly string[],
  source: 'initial' | 'second-instance',
) {
  const ext = JSON.stringify(redactLaunchArguments(argv))
  sls.logPending({ action: 'desktop_cli', attr: 'invoke', ext, ext1: source })
}
