/** Tells the user why a link could not be opened: one message box for each failure, on a main window that is in sight. */
import type { BrowserWindow, Dialog } from 'electron'
import { onAppeared } from '../../window/appearance'
import { watchNavigations } from '../../window/navigation-watcher'

const BAD_LINK = '文件下载失败：请提供有效的 HTTPS 文件直链，重定向也须使用 HTTPS。'
const NO_FILE = '文件下载失败：无法识别支持的文件名或类型，请提供无需登录即可下载的文件直链。'
const FAILED = '文件下载失败，请检查网络及链接是否可直接下载后重试。'
const MESSAGES: Record<string, string> = {
  INVALID_URL: BAD_LINK,
  DOWNLOAD_REDIRECT: BAD_LINK,
  DOWNLOAD_HTTP: FAILED,
  DOWNLOAD_NOT_FILE: NO_FILE,
  INVALID_FILENAME: NO_FILE,
  UNSUPPORTED_TYPE: NO_FILE,
  DOWNLOAD_TIMEOUT: '文件下载超时，请检查网络后重试。',
}

export function isDownloadCode(code: string): boolean {
  return code in MESSAGES || code === 'FILE_TOO_LARGE'
}

function downloadErrorMessage(code: string, maxBytes: number): string {
  if (code === 'FILE_TOO_LARGE')
    return `文件下载失败：文件大小超过 ${maxBytes / 1_048_576} MiB 上限。`
  return MESSAGES[code] ?? FAILED
}

/** A failure at the start waits for the main window: the loading window would take the box with it when it goes. */
export function createExternalDownloadErrorPrompt({
  dialog,
}: {
  dialog: Pick<Dialog, 'showMessageBox'>
}) {
  let attached: { window: BrowserWindow; isReady: boolean } | undefined
  let change = Promise.withResolvers<void>()
  let isDisposed = false

  return {
    attachWindow(window: BrowserWindow) {
      const mine = { window, isReady: false }
      attached = mine
      const onReady = () => {
        mine.isReady = true
        lookAgain()
      }
      window.once('ready-to-show', onReady)
      onAppeared(window, lookAgain)
      watchNavigations(window.webContents, { loaded: onReady })
    },

    async show(code: string, maxBytes: number) {
      if (code !== 'DOWNLOAD_CANCELLED') await showMessage(downloadErrorMessage(code, maxBytes))
    },

    showMessage,

    dispose() {
      isDisposed = true
      lookAgain()
    },
  }

  /** Resolves when the box has been closed. */
  async function showMessage(message: string) {
    while (!isDisposed && !windowInSight()) await change.promise
    if (isDisposed) return
    await dialog.showMessageBox(windowInSight()!, {
      type: 'none',
      title: 'OrvoDesk',
      buttons: ['确定'],
      message,
    })
  }

  function windowInSight() {
    const { window, isReady } = attached ?? {}
    return isReady && window && !window.isDestroyed() && window.isVisible() ? window : undefined
  }

  function lookAgain() {
    change.resolve()
    change = Promise.withResolvers()
  }
}
