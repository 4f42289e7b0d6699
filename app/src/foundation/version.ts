/** The package version and the four-part client version that pages, services and the core see. */
import { readPackageData } from './application'

export const PACKAGE_VERSION = String(readPackageData().version)
export const CLIENT_VERSION = toClientVersion(PACKAGE_VERSION)

export function toClientVersion(packageVersion: string): string {
  if (!/^\d+\.\d+\.\d+$/.test(packageVersion)) {
    throw new Error(`Invalid package version: ${packageVersion}`)
  }
  return `${packageVersion}.0`
}
