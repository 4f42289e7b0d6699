/** One client for each user-data folder: the first start keeps the lock, later ones hand their arguments over and end. */
import { app } from 'electron'
import type { Sls } from '../src/foundation/telemetry/sls'
import { buildLaunchData, launchArguments } from '../src/launch/launch-data'
import { redactLaunchArguments } from '../src/launch/redaction'

/** False in a start that has nothing more to do: the running client takes care of it. */
export function takeInstanceLock(sls: Pick<Sls, 'logPending'>): boolean {
  const isFirst = app.requestSingleInstanceLock(buildLaunchData(process.argv))
  const outcome = isFirst ? 'acquired' : 'denied'
  const place = `execPath=${process.execPath} userData=${app.getPath('userData')}`
  console.log(`[startup] stage=single-instance outcome=${outcome} pid=${process.pid} ${place}`)
  if (isFirst) recordLaunch(sls, process.argv, 'initial')
  else app.quit()
  return isFirst
}

/** Calls back for each later launch that has no intent of its own. */
export function routeLaterLaunches(sls: Pick<Sls, 'logPending'>, onDefaultLaunch: () => void) {
  app.on('second-instance', (_event, delivered, _folder, data) => {
    recordLaunch(sls, launchArguments(delivered, data), 'second-instance')
    onDefaultLaunch()
  })
}

/** Goes through the outbox, because this process may end at once. */
function recordLaunch(
  sls: Pick<Sls, 'logPending'>,
  argv: string[],
  source: 'initial' | 'second-instance',
) {
  const ext = JSON.stringify(redactLaunchArguments(argv))
  sls.logPending({ action: 'desktop_cli', attr: 'invoke', ext, ext1: source })
}
