/** Images that other programs ask the client to edit. They may come before the desktop exists; the first one loads the service. */
import { app } from 'electron'
import type { ExternalLoginIntent } from '../../src/auth/login-import/login-intent'
import { registerImageEditBridge } from '../../src/intake/image-edit/bridge'
import type { ImageEditEntryOptions } from '../../src/intake/image-edit/entry'
import type { ImageEditIntent } from '../../src/intake/image-edit/launch-intent'
import { publicErrorCode } from '../../src/lib/coded-error'
import { lazy } from '../../src/lib/lazy'
import type { MessageHandlers } from '../../src/lib/message-handlers'
import type { Releases } from '../../src/quit/releases'
import type { MainWindowSlot } from '../../src/window/main-window-slot'
import type { MessageBoxes } from '../../src/window/message-boxes'
import type { wireExternalOpen } from '../launch/external-open'

type EntryModule = typeof import('../../src/intake/image-edit/entry')
type ServiceModule = typeof import('../../src/intake/image-edit/service')

const TOO_MANY_IMAGES = 'Too many pending images. Please try again.'
const LOGIN_FAILED = '登录同步失败，将继续打开图片编辑器。请稍后重试登录。'

export interface ImageEditOptions {
  externalOpen: ReturnType<typeof wireExternalOpen>
  handlers: MessageHandlers
  loginImport: {
    accept: ImageEditEntryOptions['acceptLogin']
    waitForIdle: ImageEditEntryOptions['waitForLogin']
  }
  mainWindow: MainWindowSlot
  messageBoxes: MessageBoxes
  releases: Releases
}

export function wireImageEdit(options: ImageEditOptions) {
  const { externalOpen, handlers, loginImport, mainWindow, messageBoxes, releases } = options

  const service = lazy(() => {
    const { createImageEditService }: ServiceModule = require('../../src/intake/image-edit/service')
    const made = createImageEditService({
      downloader: externalOpen,
      onDownloadError: externalOpen.showExternalDownloadError,
    })
    mainWindow.follow(made.attachWindow)
    releases.add('image edit', made.dispose)
    return made
  })

  const entry = lazy(() => {
    const { createImageEditEntry }: EntryModule = require('../../src/intake/image-edit/entry')
    return createImageEditEntry({
      service: service(),
      acceptLogin:
        process.platform === 'win32'
          ? loginImport.accept
          : () => ({ ok: false, error: 'UNSUPPORTED_PLATFORM' }),
      waitForLogin: loginImport.waitForIdle,
      onLoginFailure(code) {
        const shown = publicErrorCode({ code }, 'LOGIN_FAILED')
        console.log(`[image-edit] login failed code=${shown}; opening anonymous editor`)
        return messageBoxes.tell(LOGIN_FAILED)
      },
    })
  })

  releases.add(
    'image edit',
    registerImageEditBridge({
      handlers,
      getWindow: mainWindow.current,
      getService: service.ifMade,
    }),
  )

  return {
    hasImages: () => service.ifMade()?.hasImages() ?? false,
    forgetUntil: (time: number) => service.ifMade()?.forgetUntil(time) ?? false,
    holdFor: (work: Promise<unknown>) => service().holdFor(work),

    handleImageEditLaunchIntent(intent: ImageEditIntent, login?: ExternalLoginIntent) {
      if (!entry()(intent, login))
        void app.whenReady().then(() => messageBoxes.tellAtOnce(TOO_MANY_IMAGES))
    },
  }
}
