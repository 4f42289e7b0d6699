/** The two ways in which the client updates itself, the full package and the shell alone, and where each keeps its files. */
import os from 'node:os'
import path from 'node:path'

export const APP_NAME = 'orvodesk'
const DEFAULT_INSTALLER_PREFIX = 'Orvodesk_setup'
const MAX_BUNDLE_DEPTH = 6

const FULL = {
  appName: APP_NAME,
  packageType: 'full',
  installerPrefix: DEFAULT_INSTALLER_PREFIX,
  productLabel: 'Orvodesk',
  /** The full package brings its own components, which makes those downloaded before it obsolete. */
  retireResourcePendingOnSuccess: true,
  logTag: '[app-update]',
  installerLabel: 'app installer',
}

const SHELL: typeof FULL = {
  appName: 'ovdesktop',
  packageType: 'shell',
  installerPrefix: 'DesktopSetup',
  productLabel: 'Orvodesk 桌面壳',
  retireResourcePendingOnSuccess: false,
  logTag: '[main]',
  installerLabel: 'shell installer',
}

export interface Installation {
  isPackaged: boolean
  /** False on a system for which no complete package is built. */
  isSupportedTarget: boolean
  platform?: string
  arch?: string
  appPath?: string
  homeDir?: string
}

export type Chains = ReturnType<typeof describeChains>
export type Chain = Chains['full']

export function describeChains({
  isPackaged,
  isSupportedTarget,
  platform = process.platform,
  arch = process.arch,
  appPath = process.execPath,
  homeDir = process.env.USERPROFILE || os.homedir(),
}: Installation) {
  const isMac = platform === 'darwin'
  const appBundle = isMac ? resolveMacAppBundle(appPath) : null
  const canUpdate = isPackaged && isSupportedTarget && (!isMac || !!appBundle)

  function describe(kind: typeof FULL, enabled: boolean) {
    const updateRoot = path.resolve(homeDir, '.orvodesk', 'desktop', 'app-updates', kind.appName)
    return {
      ...kind,
      enabled,
      platform,
      arch,
      appPath,
      appBundle,
      homeDir,
      updateRoot,
      pendingPath: path.join(updateRoot, 'pending.json'),
      resultPath: path.join(updateRoot, 'install-result.json'),
      installerPath: (version: string) =>
        path.join(updateRoot, `${kind.installerPrefix}_${version}.${isMac ? 'zip' : 'exe'}`),
      log: (line: string) => console.log(`${kind.logTag} ${line}`),
    }
  }

  // A signed bundle is only ever replaced whole.
  return { full: describe(FULL, canUpdate), shell: describe(SHELL, canUpdate && !isMac) }
}

function resolveMacAppBundle(execPath: string): string | null {
  let folder = path.resolve(execPath)
  for (let depth = 0; depth < MAX_BUNDLE_DEPTH; depth++) {
    folder = path.dirname(folder)
    if (/\.app$/i.test(folder)) return folder
  }
  return null
}
