/**
 * The part of the bridge that has to live in the page's own world: its callbacks, its `File` and its `WebSocket`
 * cannot cross from the bridge script's world.
 */
import type { SocketTransport } from '../../core/page-socket/channels'
import type { createVudeWsShimModule } from '../../core/page-socket/fallback-socket.page'
import type { createPageLocalCoreWsClient } from '../../core/page-socket/local-socket.page'
import type { DeliveredFile, DeliveryParams, PageFileDelivery } from './file-delivery'

/** What the installer reads of the page's `orvoDesktopBridge`. */
export interface DesktopBridge {
  external: { GetSID(): string; GetLocalFilePath(file: File): string }
  localPreview?: object
  cloudArtifactEdit?: object
  officePreview?: object
  embeddedBrowser?: object
  openWindow(url: string): Promise<unknown>
  localWs: SocketTransport
  prepareVudeConnection(): void
  preferLocal(): boolean
}

/** Functions of other subsystems that run in the page's world. */
interface PageWorldParts {
  createShim: typeof createVudeWsShimModule
  createLocalClient: typeof createPageLocalCoreWsClient
}

export interface PageWorldSettings {
  localWsUrl: string
  vmDomains: readonly string[]
  overlay: { path: string; namePrefix: string }
}

interface PageGlobals {
  orvoDesktopOverlayControls?: { apiVersion: number; layout(input: unknown): Promise<unknown> }
  /** The page itself defines these two. */
  onDesktopFilesDrop?: (files: File[], params: DeliveryParams) => unknown
  desktopFilesDropCapabilities?: Record<string, unknown>
}

/** Runs once for each document, before the page's scripts. What it returns never reaches the page. */
export function installPageCompatibility(
  api: DesktopBridge,
  { localWsUrl, vmDomains, overlay }: PageWorldSettings,
  parts: PageWorldParts,
): PageFileDelivery {
  const page = window as PageGlobals
  const droppedFilePaths = new WeakMap<File, string>()

  const delivery: PageFileDelivery = {
    isReady: () => typeof page.onDesktopFilesDrop === 'function',
    supportsDirectPayload: () =>
      Number(page.desktopFilesDropCapabilities?.protocolVersion) >= 2 &&
      declares('directPayload') &&
      declares('optionalFilesForDirectAction'),
    supportsSkills: () => declares('skills'),
    supportsTransmissionParams: () => declares('transmissionParams'),
    deliver,
  }

  setGlobals({
    external: createExternal(),
    orvoDesktopLocalPreview: api.localPreview,
    orvoDesktopCloudArtifactEdit: api.cloudArtifactEdit,
    orvoDesktopOfficePreview: api.officePreview,
    orvoDesktopBrowser: api.embeddedBrowser,
    orvoDesktopOverlay: createOverlayOpener(window.open.bind(window)),
    open: openIntercept,
    WebSocket: patchWebSocket(WebSocket),
  })
  return delivery

  function setGlobals(values: Record<string, unknown>) {
    for (const [name, value] of Object.entries(values)) if (value) Reflect.set(window, name, value)
  }

  function createExternal() {
    return {
      ...api.external,
      GetSID: () => api.external.GetSID(), // older pages pass their window, which cannot cross
      GetLocalFilePath: (file: File) =>
        droppedFilePaths.get(file) ?? api.external.GetLocalFilePath(file),
    }
  }

  /** The one use of the native opener: the main process adopts the window of that name as the overlay. */
  function createOverlayOpener(nativeOpen: typeof window.open) {
    const controls = page.orvoDesktopOverlayControls
    if (controls?.apiVersion !== 1) return
    return {
      apiVersion: 1,
      open(given: unknown) {
        const id = String(given ?? '')
        if (!/^[A-Za-z0-9-]{1,80}$/.test(id)) return null
        return nativeOpen(new URL(overlay.path, location.href).href, overlay.namePrefix + id)
      },
      layout: (input: unknown) => controls.layout(input),
    }
  }

  /** No window opens: the main process hands the address to every frame's `openUrlCallback`. */
  function openIntercept(address?: string | URL) {
    try {
      const url = address ? new URL(address, location.href).href : ''
      api.openWindow(url).catch(() => {}) // the page cannot learn the outcome in any case
    } catch {
      // Not an address, so there is nothing to open.
    }
    return null
  }

  function patchWebSocket(CloudSocket: typeof WebSocket) {
    const shim = parts.createShim(vmDomains)
    const shared = {
      CloudSocket,
      localUrl: localWsUrl,
      createLocalWebSocket: parts.createLocalClient(api.localWs),
      circuit: shim.createFallbackCircuit(),
      preferLocal: api.preferLocal,
      log: (message: string) => console.log(`[vude-ws] ${message}`),
    }

    return class PatchedWebSocket extends CloudSocket {
      // biome-ignore lint/correctness/noUnreachableSuper: a native socket would start connecting at once
      constructor(url: string | URL, protocols?: string | string[]) {
        if (shim.isCloudVudeWs(url)) {
          api.prepareVudeConnection()
          const options = { ...shared, cloudUrl: String(url), protocols, anchor: PatchedWebSocket }
          // biome-ignore lint/correctness/noConstructorReturn: the look-alike takes the native socket's place
          return shim.createVudeFallbackSocket(options) as never
        }
        super(url, protocols)
      }
    }
  }

  /** Asks again what the page understands: it may have changed while the files were read. */
  async function deliver(records: DeliveredFile[], params: DeliveryParams) {
    if (params.actionKey === 'direct_zento_work_query' && !delivery.supportsDirectPayload()) {
      throw new Error('DIRECT_PAYLOAD_UNSUPPORTED')
    }
    if (Object.hasOwn(params, 'skills') && !delivery.supportsSkills()) {
      throw new Error('SKILLS_UNSUPPORTED')
    }
    if (Object.hasOwn(params, 'transmissionParams') && !delivery.supportsTransmissionParams()) {
      throw new Error('TRANSMISSION_PARAMS_UNSUPPORTED')
    }
    await page.onDesktopFilesDrop!(records.map(toFile), params)
  }

  function toFile({ bytes, name, type, localPath, wechatForwardedContent: value }: DeliveredFile) {
    const file = new File([bytes], name, { type })
    if (localPath) droppedFilePaths.set(file, localPath)
    if (value) Object.defineProperty(file, 'wechatForwardedContent', { value })
    return file
  }

  function declares(capability: string): boolean {
    return page.desktopFilesDropCapabilities?.[capability] === true
  }
}
