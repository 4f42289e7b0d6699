/** The two ways in which a user gets the command-line link: a switch in the workspace, and Command+I with its dialog. */
import type { BrowserWindow, Dialog, Input } from 'electron'
import {
  type AppCommands,
  INVALID_ARGUMENT,
  readObject,
  withStatus,
} from '../../../bridge/app-commands'
import { errorMessage, publicErrorCode } from '../../../lib/coded-error'
import { fieldsOf, textOf } from '../../../lib/values'
import type { MacCliRegistration } from './cli-link'

const log = (line: string) => console.log(`[orvodesk-cli] ${line}`)

export function cliLinkCommands(link: MacCliRegistration): AppCommands {
  return {
    GetOrvodeskCliStatus: () => withStatus('CLI_REGISTRATION_QUERY_FAILED', link.getStatus),

    async SetOrvodeskCliEnabled({ text }) {
      const { enabled } = readObject(text) ?? {}
      // Text that gives no object ends here too, since `{}` has no `enabled`. A string such as
      // "true" is refused, not converted.
      if (typeof enabled !== 'boolean') return INVALID_ARGUMENT
      try {
        // The `await` has to stand inside the `try`: without it a rejection would slip past the
        // `catch`, and spreading a promise would add no status fields.
        return { succ: true, ...(await (enabled ? link.install() : link.remove())) }
      } catch (error) {
        // A number is the installer program's exit status.
        const { status, code: own } = fieldsOf(error)
        const code =
          typeof own === 'number' ? own : publicErrorCode(error, 'CLI_REGISTRATION_UPDATE_FAILED')
        // `error` comes last, so that a field of the same name in the status cannot replace it.
        return { succ: false, ...fieldsOf(status), error: { code } }
      }
    },
  }
}

export function createCliInstallPrompt(
  link: MacCliRegistration,
  dialog: Pick<Dialog, 'showMessageBox'>,
) {
  let prompt: ReturnType<typeof ask> | undefined

  return {
    promptForInstall,

    registerInstallShortcut(window: BrowserWindow) {
      window.webContents.on('before-input-event', (event, input) => {
        if (!isMacCliInstallShortcut(input)) return
        // Reached for the shortcut alone: other keys have returned above and go on to the page.
        event.preventDefault()
        promptForInstall(window).then(
          ({ action }) => log(`shortcut action=${action}`),
          error => log(`shortcut failed: ${errorMessage(error)}`),
        )
      })
    },
  }

  /** A call while the dialog is open joins it. */
  function promptForInstall(parent: BrowserWindow) {
    // `finally` clears the variable after success and failure alike, so that a later call asks
    // anew. A call that joins gets the same result, and its own `parent` goes unused.
    prompt ??= ask(parent).finally(() => {
      prompt = undefined
    })
    return prompt
  }

  async function ask(parent: BrowserWindow) {
    const status = link.getStatus()
    if (status.enabled) return { action: 'already-installed', status }
    if (!status.supported) return { action: 'skipped', status }
    // A conflict is logged and returned, but opens no dialog.
    if (status.state === 'conflict') {
      log(`registration skipped: ${status.reason} path=${status.linkPath}`)
      return { action: 'conflict', status }
    }
    const { response } = await dialog.showMessageBox(parent, {
      type: 'question',
      title: '安装 Orvodesk 命令行工具',
      message: '是否安装 orvodesk 命令行工具？',
      detail: `将在 ${status.linkPath} 创建链接，之后可直接在终端运行 orvodesk。`,
      buttons: ['安装', '取消'],
      defaultId: 0,
      cancelId: 1,
      noLink: true,
    })
    // `response` is an index into `buttons`: 0 is 安装, and 1 is 取消, which `cancelId` also gives for
    // a dialog closed without a choice.
    return response === 0 ? install(parent) : { action: 'cancelled', status }
  }

  async function install(parent: BrowserWindow) {
    try {
      return { action: 'installed', status: await link.install() }
    } catch (error) {
      const detail = (
        textOf(fieldsOf(error).stderr) ||
        errorMessage(error) ||
        'unknown error'
      ).trim()
      // Declining the authorization is the user's own choice, so it ends without the error box
      // below.
      if (/user canceled|-128/i.test(detail)) return { action: 'authorization-cancelled', error }
      await dialog.showMessageBox(parent, {
        type: 'error',
        title: '命令行工具安装失败',
        message: '未能安装 orvodesk 命令行工具',
        detail,
        buttons: ['确定'],
      })
      return { action: 'install-failed', error }
    }
  }
}

/**
 * An upper-case `I`, as with Caps Lock, counts too. Holding the keys down asks once, because
 * repeats are refused.
 */
function isMacCliInstallShortcut(input: Input, platform = process.platform): boolean {
  const { type, isAutoRepeat, meta, control, alt, shift, key } = input
  const isCommandAlone = meta && !control && !alt && !shift
  return (
    platform === 'darwin' &&
    type === 'keyDown' &&
    !isAutoRepeat &&
    isCommandAlone &&
    key.toLowerCase() === 'i'
  )
}
