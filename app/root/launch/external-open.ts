/** The download of documents and images that the client is asked to open by a link. */
import path from 'node:path'
import { app, dialog } from 'electron'
import { createExternalDownloadErrorPrompt } from '../../src/launch/external-open/download-errors'
import type { DownloadOptions } from '../../src/launch/external-open/downloader'
import { lazy } from '../../src/lib/lazy'
import type { Releases } from '../../src/quit/releases'
import type { MainWindowSlot } from '../../src/window/main-window-slot'

type DownloaderModule = typeof import('../../src/launch/external-open/downloader')

interface ExternalOpenOptions {
  mainWindow: MainWindowSlot
  releases: Releases
}

export function wireExternalOpen({ mainWindow, releases }: ExternalOpenOptions) {
  const prompt = createExternalDownloadErrorPrompt({ dialog })
  mainWindow.onOpened(prompt.attachWindow)
  releases.add('external open', prompt.dispose)
  const downloader = lazy(() => {
    const {
      createExternalOpenDownloader,
    }: DownloaderModule = require('../../src/launch/external-open/downloader')
    const made = createExternalOpenDownloader({
      getDirectory: () => path.join(app.getPath('userData'), 'external-open-downloads'),
    })
    releases.add('external open', made.dispose)
    return made
  })

  return {
    download: (url: string, options: DownloadOptions) => downloader().download(url, options),
    showExternalDownloadError: prompt.show,
    showMessage: prompt.showMessage,
  }
}
