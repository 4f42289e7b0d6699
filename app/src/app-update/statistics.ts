/** The product statistics of one chain. */
import type { Fields } from '../lib/values'
import type { UpdateReports } from '../runtimes/updates/protocol/update-reports'
import type { Chain } from './chains'
import type { AppUpdatePending } from './pending'

export type Statistics = Pick<UpdateReports, 'count'>

/** A field without a value is left out. */
export function reportStatistic(
  reports: Statistics,
  { appName, packageType }: Chain,
  action: string,
  result: string,
  fields: Fields,
) {
  const known = Object.entries(fields).filter(([, value]) => value !== undefined)
  const chain = { app_name: appName, package_type: packageType }
  reports.count(action, result, { ...chain, ...Object.fromEntries(known) })
}

export function fieldsOfUpdate(update: Partial<AppUpdatePending>): Fields {
  const { fromVersion, targetVersion, force } = update
  return {
    current_version: fromVersion,
    target_version: targetVersion,
    force: force === undefined ? undefined : Number(force === true),
  }
}
