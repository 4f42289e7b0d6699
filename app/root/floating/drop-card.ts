/** The card that takes files dragged anywhere on the Windows desktop, and the native program that notices the drags. */
import path from 'node:path'
import electron, { app, net } from 'electron'
import { INJECTOR_FILENAME, NATIVE_FOLDER } from '../../src/intake/file-drop/drag-watch/contract'
import { startFileDropInjector } from '../../src/intake/file-drop/drag-watch/injector'
import { createNativeConfig } from '../../src/intake/file-drop/drag-watch/native-config'
import type { MessageWindowOptions } from '../../src/intake/file-drop/drag-watch/windows-message-window'
import { type FileDropIntent, intentOfDragMessage } from '../../src/intake/file-drop/launch-intent'
import type { RouteOptions } from '../../src/intake/file-drop/route'
import { errorMessage } from '../../src/lib/coded-error'
import { lazy } from '../../src/lib/lazy'
import type { Needs } from '../bootstrap'
import { cloudConfig } from '../cloud-config'

type MessageWindowModule =
  typeof import('../../src/intake/file-drop/drag-watch/windows-message-window')
type ReceiverModule = typeof import('../../src/intake/file-drop/drop-card/card-controller')
type RouteModule = typeof import('../../src/intake/file-drop/route')
type TelemetryModule = typeof import('../../src/intake/file-drop/drop-card/telemetry')

export type DropCardNeeds = Needs<
  'handlers' | 'identity' | 'launches' | 'quit' | 'releases' | 'resolvePath' | 'timers'
>
type Targets = Omit<RouteOptions<string>, 'cloudConfig'>

const log = (line: string) => console.log(`[file-drop] ${line}`)

export async function startDropCard(client: DropCardNeeds, targets: Targets) {
  const { launches, quit, releases, timers } = client
  const isDebugging = !app.isPackaged && process.env.ORVODESK_FILE_DROP_DEBUG === '1'
  const resources = app.isPackaged
    ? process.resourcesPath
    : path.join(__dirname, '..', '..', 'resources')
  const nativeRoot = path.join(resources, NATIVE_FOLDER)
  const config = createNativeConfig({
    nativeRoot,
    resolveConfig: () => cloudConfig().resolveWindowsTarnEntryConfig(),
    schedule: timers.scheduleStartupTask,
    isQuitting: quit.isQuitting,
  })
  await config.disable()
  if (quit.isQuitting()) return

  const receiver = lazy(() => loadReceiver(client, targets, config.current, isDebugging))
  const messageWindow = openMessageWindow({
    onDrag: message => routeFileDropIntent(intentOfDragMessage(message)),
    log,
  })
  const injectorPath = path.join(nativeRoot, `win32-${process.arch}`, INJECTOR_FILENAME)
  const stopInjector = startFileDropInjector(injectorPath, log)
  releases.add('file drop', () => {
    stopInjector()
    messageWindow?.dispose()
    receiver.ifMade()?.dispose()
  })

  void config.refreshFileDropConfig()
  const hadIntents = launches.routeFileDropWith(routeFileDropIntent)
  if (isDebugging && !hadIntents) receiver().show({})

  function routeFileDropIntent(intent: FileDropIntent) {
    const { action, dragSession } = intent
    if (quit.isQuitting()) return
    if (action === 'hide') receiver().hide(dragSession)
    else if (dragSession && messageWindow?.isDragSessionActive(dragSession) === false)
      log(`ignore inactive launch session=${dragSession}`)
    else receiver().show(intent)
  }
}

function openMessageWindow(options: MessageWindowOptions) {
  try {
    const module: MessageWindowModule = require('../../src/intake/file-drop/drag-watch/windows-message-window')
    return module.createWindowsFileDropMessageWindow(options)
  } catch (error) {
    console.error(`[file-drop] message window unavailable: ${errorMessage(error)}`)
  }
}

function loadReceiver(
  { handlers, identity, resolvePath }: DropCardNeeds,
  targets: Targets,
  getCloudConfig: ReturnType<typeof createNativeConfig>['current'],
  debugAlwaysVisible: boolean,
) {
  const module: ReceiverModule = require('../../src/intake/file-drop/drop-card/card-controller')
  const telemetry: TelemetryModule = require('../../src/intake/file-drop/drop-card/telemetry')
  const { routeFileDrop }: RouteModule = require('../../src/intake/file-drop/route')
  return module.createFileDropReceiverController({
    debugAlwaysVisible,
    electron,
    getCloudConfig,
    handlers,
    log,
    resolvePath,
    reportDragOverlayShow: telemetry.createDragOverlayTelemetry(net.fetch, identity.getDeviceId),
    async onAccepted(drop) {
      const target = await routeFileDrop(drop, { ...targets, cloudConfig: getCloudConfig() })
      log(`accepted target=${target}`)
    },
  })
}
