/** Settles the client into the operating system once Electron is ready. */
import { app, Menu, session } from 'electron'
import { PACKAGE_VERSION } from '../../src/foundation/version'
import type { DevDockIcon } from '../../src/launch/developer-options'
import { errorMessage, publicErrorCode } from '../../src/lib/coded-error'
import type { Needs } from '../bootstrap'

type DockNameModule = typeof import('../../src/window/system/mac-dock-name')
type MenuModule = typeof import('../../src/window/application-menu')

export function refreshDockName() {
  const { refreshMacDockName }: DockNameModule = require('../../src/window/system/mac-dock-name')
  refreshMacDockName({ isPackaged: app.isPackaged }).then(({ status }) => {
    const isUsual = ['skipped', 'unchanged', 'not-pinned'].includes(status)
    if (!isUsual) console.log(`[macos-dock-name] ${status}`)
  })
}

export function settleIntoMac(dockIcon: DevDockIcon | null) {
  if (dockIcon) {
    app.dock?.setIcon(dockIcon.path)
    console.log(`[dev-dock-icon] slot=${dockIcon.slot}`)
  }
  const { installMacApplicationMenu }: MenuModule = require('../../src/window/application-menu')
  installMacApplicationMenu(app, Menu)
}

/** How the channel was found, never what was found in the registry or on the disk. */
export function reportInstallChannel({
  sls,
  installChannel: { result, source, reason },
}: Needs<'sls' | 'installChannel'>) {
  sls.log({
    action: 'install_channel_resolve',
    attr: result,
    ext: source,
    ext1: reason,
    ext2: process.platform,
  })
}

/** A login item that cannot be set never keeps the main window away. */
export function initializeStartOnBoot({
  startOnBoot,
  identity: { hadExistingIdentity },
}: Needs<'startOnBoot' | 'identity'>) {
  try {
    const { action } = startOnBoot.initializeDefault({ hadExistingIdentity })
    console.log(`[start-on-boot] initialize action=${action}`)
  } catch (error) {
    const code = publicErrorCode(error, 'UNKNOWN')
    console.log(`[start-on-boot] initialize failed code=${code} message=${errorMessage(error)}`)
  }
}

/** By this the workspace's pages know the desktop client. */
export function nameClientInUserAgent() {
  app.userAgentFallback += ` VELK ORVOCLAW ORVODESK/${PACKAGE_VERSION}`
  // The session may have been used already, and then keeps the name that it knew.
  session.defaultSession.setUserAgent(app.userAgentFallback)
}
