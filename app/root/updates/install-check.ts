/** Whether an update of the client is being installed right now, which every start asks first. */
import { app } from 'electron'
import { describeChains } from '../../src/app-update/chains'
import { hasInstallTraces } from '../../src/app-update/startup'
import type { Statistic } from '../../src/foundation/telemetry/statistics'
import { lazy } from '../../src/lib/lazy'
import { hasCompletePackage } from '../../src/runtimes/registry-rows'

type WatchModule = typeof import('../../src/app-update/install/helper-watch')
type ReportsModule = typeof import('../../src/runtimes/updates/protocol/update-reports')

export const loadReports = (): ReportsModule =>
  require('../../src/runtimes/updates/protocol/update-reports')
export const chains = lazy(() =>
  describeChains({
    isPackaged: app.isPackaged,
    isSupportedTarget: hasCompletePackage(),
  }),
)

/** Asked before Electron is ready: no window may open while the install helper replaces the client's files. */
export function isBeingInstalled(statistic: Statistic): boolean {
  return Object.values(chains())
    .filter(hasInstallTraces)
    .some(chain => {
      const {
        shouldBlockStartup,
      }: WatchModule = require('../../src/app-update/install/helper-watch')
      return shouldBlockStartup(chain, loadReports().createUpdateReports({ statistic }))
    })
}
