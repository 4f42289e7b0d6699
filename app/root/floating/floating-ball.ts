/** The floating ball and quick chat: their controller, and what joins it to the main window and its pages. */
import path from 'node:path'
import { globalShortcut, net } from 'electron'
import { afterStart } from '../../src/bridge/app-commands'
import type { VoiceHost } from '../../src/floating-ball/contracts'
import { createFloatingBallController } from '../../src/floating-ball/controller/controller'
import { contextCommands, floatingBallCommands } from '../../src/floating-ball/messages/commands'
import { createMainWindowLink } from '../../src/floating-ball/messages/main-window-link'
import { answerMainWindowMessages } from '../../src/floating-ball/messages/main-window-messages'
import { createUserShortcut } from '../../src/floating-ball/quick-chat/user-shortcut'
import type { FloatingBallViewState } from '../../src/floating-ball/records'
import { createProductAnalytics } from '../../src/foundation/telemetry/product-analytics'
import { createImageHandoffHost } from '../../src/intake/image-handoff/host'
import { inspectTrustedWorkSource } from '../../src/intake/image-handoff/work-source'
import { isFileAttachSupportedPlatform } from '../../src/launch/file-attach/file-attach-intent'
import { lazy } from '../../src/lib/lazy'
import type { NotificationPresenter } from '../../src/notify/notification-presenter'
import { keyboardOf } from '../../src/window/keyboard'
import { createPageArguments } from '../../src/window/page-arguments'
import { createKeyboardReturn } from '../../src/window/system/active-window'
import type { Needs } from '../bootstrap'
import type { Windows } from '../shell/windows'
import { makeNativeSide } from './floating-native'
import { wireVoice } from './voice'

type WindowsModule = typeof import('./floating-windows')
type FileDropModule = typeof import('../../src/floating-ball/quick-chat/dropped-files')
type QueueModule = typeof import('../../src/intake/file-drop/delivery-queue')

type ClientNeeds = Needs<
  | 'handlers'
  | 'identity'
  | 'installChannel'
  | 'launches'
  | 'messageBoxes'
  | 'quit'
  | 'releases'
  | 'resolvePath'
  | 'settingsFolder'
>

interface Neighbours {
  notices: { presenter: Pick<NotificationPresenter, 'systemNotification'> }
  windows: Windows
}

export type FloatingBall = ReturnType<typeof wireFloatingBall>

const log = (message: string) => console.log(`[floating-ball] ${message}`)

export function wireFloatingBall(client: ClientNeeds, { notices, windows }: Neighbours) {
  const { handlers, identity, launches, releases, resolvePath, settingsFolder } = client
  const { platform } = process
  const stateListeners: ((state: FloatingBallViewState) => void)[] = []
  const started = Promise.withResolvers<void>()
  const mainImportFiles = lazy(loadMainImportFiles)
  const returnKeyboardOf = createKeyboardReturn()
  const givePageArguments = createPageArguments(handlers)
  const mainWindow = createMainWindowLink(() => {
    windows.prepareMainWindow()
    return windows.main()
  })
  windows.onOpened(mainWindow.attachWindow)

  const voice = wireVoice(client, {
    getEntryUrl,
    getHost: (): VoiceHost => controller.getVoiceHost(),
    givePageArguments,
    log,
    noteOpening,
    notices,
    openMain: mainWindow.openMain,
    returnKeyboardOf,
  })
  const controller = createFloatingBallController({
    platform,
    deviceId: identity.getDeviceId(),
    installChannel: client.installChannel.channel,
    settingsPath: path.join(settingsFolder, 'floating-ball.json'),
    createWindowManager(callbacks) {
      const { makeFloatingWindows }: WindowsModule = require('./floating-windows')
      return makeFloatingWindows(
        {
          givePageArguments,
          handlers,
          resolvePath,
          noteOpening: () => noteOpening({ mayType: true }),
          onEntryWindowCreated,
        },
        callbacks,
      )
    },
    createNativeSide: hooks => makeNativeSide(client, hooks),
    createShortcut: hooks =>
      createUserShortcut({
        platform,
        globalShortcut,
        filePath: path.join(settingsFolder, 'entry-shortcut.json'),
        ...hooks,
      }),
    onShortcutUnavailable: accelerator =>
      notices.presenter.systemNotification({
        title: '对话小窗快捷键暂不可用',
        body: `${accelerator} 注册失败，可能已被其他应用占用。请在常规设置中修改快捷键。`,
      }),
    voice: voice.side,
    getEntryUrl,
    openMainAction: mainWindow.openMainAction,
    openMain: mainWindow.openMain,
    clearMainFiles: () => mainImportFiles.ifMade()?.dispose(),
    reportProductEvent: createProductAnalytics({
      fetch: net.fetch,
      getDeviceId: identity.getDeviceId,
      getUserId: (): string => controller.getUserId(),
      allPlatforms: true,
      onFailure: reason => log(`analytics outcome=failed reason=${reason}`),
    }),
    onStateChanged(state) {
      for (const listener of stateListeners) listener(state)
    },
    log,
  })
  releases.add('floating ball', controller.dispose)
  launches.requestBigWindowWith(() => {
    controller.requestOpenMainAction().catch(() => log('big window unavailable code=INTERNAL'))
  })

  // The page's context passes this host, which notes the frame that quick chat takes its address from.
  const imageHandoffHost = createImageHandoffHost({
    getMainWindow: windows.main,
    getFloatingBallController: () => controller,
    getImageHandoffController: launches.imageHandoff.controller,
  })
  releases.add('image handoff', imageHandoffHost.dispose)
  answerMainWindowMessages(handlers, { controller, mainImportFiles, getMainWindow: windows.main })

  return {
    controller,
    imageHandoffHost,
    onStateChanged: (listener: (state: FloatingBallViewState) => void) =>
      void stateListeners.push(listener),

    commands: {
      // These two wait their turn behind the start by themselves.
      ...contextCommands({
        setContext: (context, { sender }) => imageHandoffHost.setContext(context, sender),
        clearContext: () => imageHandoffHost.clearContext(),
      }),
      ...afterStart(started.promise, { ...floatingBallCommands(controller), ...voice.commands }),
    },

    /** False when it failed; the rest of the client then goes on without the ball. */
    async start() {
      try {
        await controller.start()
        return true
      } catch {
        log('startup unavailable code=INTERNAL')
        return false
      } finally {
        started.resolve()
      }
    },
  }

  function getEntryUrl(): string | null {
    const firstPage = () => inspectTrustedWorkSource(windows.firstPageUrl() ?? '')
    const { getEntryUrl, getLastEntryUrl } = imageHandoffHost
    return getEntryUrl() ?? getLastEntryUrl() ?? firstPage()?.url ?? null
  }

  function noteOpening({ mayType = false } = {}): () => boolean {
    const window = windows.main()
    return window ? keyboardOf(window).noteOpening({ isByUser: true, mayType }) : () => true
  }

  function onEntryWindowCreated(window: Electron.BrowserWindow, surface: string) {
    returnKeyboardOf(window)
    if (isFileAttachSupportedPlatform(platform) && surface === 'floating_work')
      launches.deliveries.attachQuickChat(window)
  }
}

function loadMainImportFiles() {
  const {
    createEntryFileDrop,
  }: FileDropModule = require('../../src/floating-ball/quick-chat/dropped-files')
  const {
    createFileDropDeliveryQueue,
  }: QueueModule = require('../../src/intake/file-drop/delivery-queue')
  return createEntryFileDrop({ createQueue: createFileDropDeliveryQueue, sendToFrames: true })
}
