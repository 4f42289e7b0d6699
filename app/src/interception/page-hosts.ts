/** Tells the workspace's pages of single devices from the launcher page around them and the APIs beside them. */

/** A device's page: 33 letters or digits directly below one of the hosts that serve the launcher. */
export function isSubpageHost(host: string, launcherHosts: readonly string[]): boolean {
  const [device, ...site] = host.toLowerCase().split('.')
  return /^[a-z\d]{33}$/.test(device!) && launcherHosts.includes(site.join('.'))
}

/** The live APIs and the business gateway lie on the same hosts as the pages. */
export function isExcludedPath(pathname: string): boolean {
  return /^\/(api|orvo)(\/|$)/.test(pathname)
}
