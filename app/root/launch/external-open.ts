/** The download of documents and images that the client is asked to open by a link. */
import path from 'node:path'
import { app } from 'electron'
import { downloadErrorMessage } from '../../src/launch/external-open/download-errors'
import type { DownloadOptions } from '../../src/launch/external-open/downloader'
import { lazy } from '../../src/lib/lazy'
import type { Releases } from '../../src/quit/releases'
import type { MessageBoxes } from '../../src/window/message-boxes'

type DownloaderModule = typeof import('../../src/launch/external-open/downloader')

interface ExternalOpenOptions {
  messageBoxes: MessageBoxes
  releases: Releases
}

export function wireExternalOpen({ messageBoxes, releases }: ExternalOpenOptions) {
  // Making the downloader and registering its `dispose` happen together, so whatever has been made
  // is also released, and a run without downloads has neither.
  const downloader = lazy(() => {
    const {
      createExternalOpenDownloader,
    }: DownloaderModule = require('../../src/launch/external-open/downloader')
    const made = createExternalOpenDownloader({
      // A function, so the user-data path is looked up when the downloader asks for it and not
      // when it is made.
      getDirectory: () => path.join(app.getPath('userData'), 'external-open-downloads'),
    })
    releases.add('external open', made.dispose)
    return made
  })

  return {
    download: (url: string, options: DownloadOptions) => downloader().download(url, options),
    // `downloadErrorMessage` may give nothing for a code, and then no box appears. Otherwise the
    // promise settles after `tell` has, so a caller can wait for the message.
    async showExternalDownloadError(code: string, maxBytes: number) {
      const message = downloadErrorMessage(code, maxBytes)
      if (message) await messageBoxes.tell(message)
    },
  }
}
