/**
 * Electron's `desktopCapturer`, over the played desktop's other windows. This Chromium cannot capture by a source's id,
 * so a page that may capture gets a `getUserMedia` whose canvas stream is fed with the window's picture.
 */
import type { DesktopCapturer, WebContents } from 'electron'
import { webContents } from '../page/web-contents.ts'
import { pictureOfOtherWindow, readOtherWindows } from '../platform/other-windows.ts'
import type { DevshellSession } from '../session/session.ts'
import { shellObject } from '../shell-object.ts'
import { nativeImage } from './native-image.ts'

const FEED_MS = 500
const fed = new WeakSet<WebContents>()

export const desktopCapturer = shellObject<DesktopCapturer>('desktopCapturer', {
  async getSources({ thumbnailSize = { width: 150, height: 150 } }) {
    await Promise.all(webContents.getAllWebContents().filter(mayCapture).map(feed))
    return capturable().map(({ id, name, picture }) => ({
      id,
      name,
      display_id: '',
      thumbnail: nativeImage.createFromBuffer(picture).resize({ width: thumbnailSize.width }),
      appIcon: nativeImage.createEmpty(),
    }))
  },
})

function capturable() {
  return readOtherWindows()
    .filter(({ state }) => state === 'normal')
    .map(window => ({
      id: `window:${window.id}:0`,
      name: window.executable,
      picture: pictureOfOtherWindow(window),
    }))
}

function mayCapture(page: WebContents): boolean {
  return (
    (page.session as DevshellSession).deciders.permissionCheck?.(
      page,
      'display-capture' as never,
      '',
      { isMainFrame: true },
    ) === true
  )
}

async function feed(page: WebContents) {
  if (fed.has(page)) return
  fed.add(page)
  const update = () => {
    const pictures = capturable().map(({ id, picture }) => [
      id,
      `data:image/png;base64,${picture.toString('base64')}`,
    ])
    return page
      .executeJavaScript(`(${showPictures})(new Map(${JSON.stringify(pictures)}))`)
      .catch(() => {}) // closed meanwhile
  }
  const timer = setInterval(update, FEED_MS).unref()
  page.once('destroyed', () => clearInterval(timer))
  await update()
}

/** Runs in the page, as text. A stream ends when its window can no longer be captured. */
function showPictures(pictures: Map<string, string>) {
  const page = globalThis as { devshellPictures?: typeof pictures }
  page.devshellPictures = pictures
  navigator.mediaDevices.getUserMedia = async constraints => {
    const id = (constraints!.video as { mandatory: { chromeMediaSourceId: string } }).mandatory
      .chromeMediaSourceId
    if (!pictures.has(id))
      throw new DOMException('Could not start video source', 'NotReadableError')
    const canvas = Object.assign(document.createElement('canvas'), { width: 620, height: 400 })
    const stream = canvas.captureStream()
    const track = stream.getVideoTracks()[0]!
    const image = new Image()
    const timer = setInterval(() => {
      const url = page.devshellPictures?.get(id)
      if (!url) track.dispatchEvent(new Event('ended'))
      if (!url || track.readyState === 'ended') return clearInterval(timer)
      if (image.complete)
        canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height)
      if (image.src !== url) image.src = url
    }, 125)
    return stream
  }
}
