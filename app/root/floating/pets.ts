/**
 * The desktop pet: its half of the ball's controller, its page bridge and its status server. Loaded once the main
 * window is on its way; what opens and decodes packages is loaded only when there is one.
 */

import path from 'node:path'
import { BrowserWindow, dialog, nativeImage, net } from 'electron'
import { isAllowedUrl } from '../../src/bridge/trusted-hosts'
import { createPetPushes, watchPetPublishers } from '../../src/desktop-pets/bridge/main-window-link'
import { type PetBridge, registerPetBridge } from '../../src/desktop-pets/bridge/pet-bridge'
import {
  createPetController,
  type PetController,
} from '../../src/desktop-pets/controller/pet-controller'
import { createPetStatusServer } from '../../src/desktop-pets/status/status-server'
import { isFloatingBallSupportedPlatform } from '../../src/floating-ball/settings/platform'
import { sameUnderlyingFrame } from '../../src/intake/image-handoff/work-source'
import { keepTrying } from '../../src/lib/keep-trying'
import { lazy } from '../../src/lib/lazy'
import type { Sender } from '../../src/lib/message-handlers'
import type { Needs } from '../bootstrap'
import { cloudConfig } from '../cloud-config'
import type { Windows } from '../shell/windows'
import type { FloatingBall } from './floating-ball'

type CatalogModule = typeof import('../../src/desktop-pets/channel-default/catalog')
type DecoderModule = typeof import('../../src/desktop-pets/decoder/image-decoder')
type StoreModule = typeof import('../../src/desktop-pets/library/asset-store')

type ClientNeeds = Needs<
  'handlers' | 'installChannel' | 'mainWindow' | 'releases' | 'settingsFolder'
>

interface Neighbours {
  floatingBall: FloatingBall
  windows: Windows
}

const log = (message: string) => console.log(`[desktop-pets] ${message}`)

export function wirePets(client: ClientNeeds, { floatingBall, windows }: Neighbours) {
  if (!isFloatingBallSupportedPlatform(process.platform)) return
  const { handlers, mainWindow, releases } = client
  const installChannel = client.installChannel.channel
  const petRoot = path.join(client.settingsFolder, 'desktop-pets')
  let rotation: { stop(): void } | undefined

  const controller: PetController = floatingBall.controller.attachPets(ball =>
    createPetController(ball, {
      petRoot,
      installChannel,
      ...packageServices(petRoot, ball.log),
      loadAnonymousPet: signal => loadAnonymousPet(installChannel, signal),
      onPetChanged: createPetPushes({
        getMainWindow: windows.main,
        getDesktopPetState: () => controller.getDesktopPetState(),
      }),
      onPetPublisherGone: senderId => bridge.releaseSender(senderId),
      onPetContextChanged() {
        bridge.reset()
        rotation?.stop()
        rotation = keepTrying(
          async () => (await statusServer.result)?.rotate(),
          () => log('compatibility credential refresh unavailable'),
        )
      },
    }),
  )

  const bridge: PetBridge = registerPetBridge({
    handlers,
    controller,
    dialog,
    getWindow: windows.current,
    isFocusedSender,
    isAllowedSender: sender =>
      (sender.contents === windows.main()?.webContents && isAllowedUrl(sender.url)) ||
      controller.isPetSender(sender),
  })
  mainWindow.follow(window => watchPetPublishers(window.webContents, bridge))

  const statusServer = keepTrying(
    () =>
      createPetStatusServer({
        directory: petRoot,
        onStatus: bridge.publishExternal,
        onRegisterPet: controller.registerGeneratedPet,
      }),
    () => log('compatibility bridge unavailable'),
  )

  releases.add('pets', () => {
    bridge.dispose()
    rotation?.stop()
    statusServer.stop()
    return statusServer.result.then(server => server?.close())
  })
}

function isFocusedSender(sender: Sender) {
  const { contents } = sender
  return (
    !!BrowserWindow.fromWebContents(contents)?.isFocused() &&
    sameUnderlyingFrame(sender, contents.focusedFrame)
  )
}

function packageServices(root: string, log: (message: string) => void) {
  const petDecoder = lazy(() => {
    const decoder: DecoderModule = require('../../src/desktop-pets/decoder/image-decoder')
    return decoder.createPetImageDecoder({ electron: { nativeImage, BrowserWindow }, log })
  })
  const petStore = lazy(() => {
    const {
      createPetAssetStore,
    }: StoreModule = require('../../src/desktop-pets/library/asset-store')
    return createPetAssetStore({ root, decodeImage: petDecoder().decode })
  })
  return { petDecoder, petStore }
}

function loadAnonymousPet(installChannel: string, signal: AbortSignal) {
  const catalog: CatalogModule = require('../../src/desktop-pets/channel-default/catalog')
  const { fetch } = net
  const fetchConfig = cloudConfig().fetchCloudConfig
  return catalog.loadAnonymousChannelPet({ fetchConfig, fetch, signal, installChannel })
}
