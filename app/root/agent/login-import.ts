/** Gives the login import what exists only with the desktop: the prompt in the main window, and the browser's cookies. */
import { createLoginPrompt } from '../../src/auth/login-prompt'
import { type AppCommands, onlyFor } from '../../src/bridge/app-commands'
import { isEntryOrWorkVmTop, PERMISSION_DENIED } from '../../src/bridge/command-callers'
import type { Needs } from '../bootstrap'
import type { Windows } from '../shell/windows'
import type { LoginCookies } from './login-cookies'

interface Neighbours {
  loginCookies: LoginCookies
  windows: Windows
}

export function wireLoginImport(
  { launches: { externalLogin }, releases }: Needs<'launches' | 'releases'>,
  { loginCookies, windows }: Neighbours,
) {
  const prompt =
    process.platform === 'win32'
      ? createLoginPrompt({
          prepareWindow: () => windows.prepareMainWindow({ preserveSmallWindowLaunch: true }),
          getWindow: windows.main,
        })
      : undefined
  releases.add('launch prompts', () => prompt?.dispose())
  externalLogin.attach({
    prompt,
    syncImportedBrowserCookies: login =>
      loginCookies.cookieBridge().syncImportedBrowserCookies(login, null, { browserOnly: true }),
  })

  const commands: AppCommands = {
    NotifyAccountConflictDialogShown: onlyFor(isEntryOrWorkVmTop, PERMISSION_DENIED, () => {
      externalLogin.notifyAccountConflictDialogShown()
      return { succ: true }
    }),
  }
  return { commands }
}
