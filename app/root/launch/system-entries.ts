/** The ways in that an installed client gives the system: share targets, the Send To menu, and the terminal command. */
import { app, dialog, shell } from 'electron'
import { PACKAGE_VERSION } from '../../src/foundation/version'
import { createMacCliRegistrationManager } from '../../src/launch/cli/mac-link/cli-link'
import { cliLinkCommands, createCliInstallPrompt } from '../../src/launch/cli/mac-link/cli-offer'
import { SHARE_MENU } from '../../src/launch/system-share/share-menu'
import type { Windows } from '../shell/windows'

type MacModule = typeof import('../../src/launch/system-share/registration/mac-extensions')
type SendToModule = typeof import('../../src/launch/system-share/registration/windows-send-to')
type ShareTargetModule =
  typeof import('../../src/launch/system-share/registration/windows-share-target')

/**
 * Registration with the system is limited to a packaged client, so a development run does not
 * enter its own paths there. Neither registration is awaited, and the commands are returned while
 * it may still be running.
 */
export function wireSystemEntries({ windows }: { windows: Windows }) {
  if (app.isPackaged && process.platform === 'win32') registerWithWindows()
  if (app.isPackaged && process.platform === 'darwin') void registerWithMac()

  // Made on every platform because the returned commands are built on it. The install prompt, in
  // contrast, is tied to window openings on macOS alone.
  const cliLink = createMacCliRegistrationManager({ isPackaged: app.isPackaged })
  if (process.platform === 'darwin')
    windows.onOpened(createCliInstallPrompt(cliLink, dialog).registerInstallShortcut)
  return { commands: cliLinkCommands(cliLink) }
}

/**
 * Starts the share target and the Send To entry side by side; neither waits for the other. Each
 * logs its own status when it resolves, so the two lines can appear in either order.
 */
function registerWithWindows() {
  const {
    ensureWindowsShareTarget,
  }: ShareTargetModule = require('../../src/launch/system-share/registration/windows-share-target')
  const {
    ensureWindowsSendTo,
  }: SendToModule = require('../../src/launch/system-share/registration/windows-send-to')
  void ensureWindowsShareTarget().then(({ status }) =>
    console.log(`[system-share] target=${status}`),
  )
  void ensureWindowsSendTo({ appData: app.getPath('appData'), shell }).then(({ status }) =>
    console.log(`[system-share] sendto=${status}`),
  )
}

/**
 * A single call gives two results: the state of the share extensions and that of the launch
 * services, with the number of entries removed there.
 */
async function registerWithMac() {
  const {
    ensureShareExtensionsRegistered,
  }: MacModule = require('../../src/launch/system-share/registration/mac-extensions')
  const { status, launchServices } = await ensureShareExtensionsRegistered(SHARE_MENU, {
    version: PACKAGE_VERSION,
  })
  console.log(
    `[macos-launch-services] status=${launchServices.status} removed=${launchServices.removed}`,
  )
  // The first line is logged in each case, this one just when there is something to tell. With
  // `status` at `skipped` or `not-bundled` one line appears, with another value two.
  if (status !== 'skipped' && status !== 'not-bundled')
    console.log(`[system-share] registration=${status}`)
}
