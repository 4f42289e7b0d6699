/** Browsing sessions: each with its own cookies and storage, and with the client's say over its requests. */
import type { Net, Protocol, Session } from 'electron'
import { app } from '../app/app.ts'
import { webContents } from '../page/web-contents.ts'
import { gap, shellObject } from '../shell-object.ts'
import { createBrowserContext } from './browser-context.ts'
import { ClientRequest } from './client-request.ts'
import { createCookies } from './cookies.ts'
import { createDownloads } from './downloads.ts'
import { createExtensions } from './extensions.ts'
import { fetchThrough } from './fetch.ts'
import type { LocalStorage } from './local-storage.ts'
import { createNetwork, type Network } from './network.ts'
import { createProtocols, registerSchemesAsPrivileged } from './protocols.ts'
import { createWebRequest } from './web-request.ts'
import { createZoomMemory } from './zoom-memory.ts'

export interface DevshellSession extends Session {
  /** Chromium asks none of them and decides by its own defaults; `net` asks the last. A test can ask them. */
  deciders: {
    permissionRequest?: Parameters<Session['setPermissionRequestHandler']>[0]
    permissionCheck?: Parameters<Session['setPermissionCheckHandler']>[0]
    certificate?: Parameters<Session['setCertificateVerifyProc']>[0]
  }
}

/** What its pages need of a session. */
interface SessionParts {
  /** Where Chromium is to open them; undefined for its own profile. */
  contextId: () => Promise<string | undefined>
  handlerFor: ReturnType<typeof createProtocols>['handlerFor']
  askHooks: ReturnType<typeof createWebRequest>['askHooks']
  tellOfError: ReturnType<typeof createWebRequest>['tellOfError']
  zoom: ReturnType<typeof createZoomMemory>
  network: Network
  downloads: ReturnType<typeof createDownloads>
  localStorage?: LocalStorage
}

/** All others lie in Chromium's memory here, so that nothing of an earlier run is there to be cleared. */
const KEPT_STORAGES = ['cookies', 'localstorage']

const sessions = new Map<string, DevshellSession>()
const parts = new WeakMap<Session, SessionParts>()

export const partsOf = (session: Session): SessionParts => parts.get(session)!

export const session = shellObject<typeof import('electron').session>('session', {
  get defaultSession() {
    return fromPartition('')
  },
  fromPartition,
})

/** The default session's protocols. Schemes are registered as privileged before there is any session. */
export const protocol = shellObject<Protocol>('protocol', {
  registerSchemesAsPrivileged,
  handle: (...given) => session.defaultSession.protocol.handle(...given),
  unhandle: scheme => session.defaultSession.protocol.unhandle(scheme),
})

/** Requests in the default session. */
export const net = shellObject<Net>('net', {
  fetch: async (input, init) => session.defaultSession.fetch(input, init),
  request(given) {
    const options = typeof given === 'string' ? { url: given } : given
    const { network } = partsOf(options.session ?? fromPartition(options.partition ?? ''))
    return new ClientRequest(network, options) as never
  },
})

/** The empty name is the default session. */
function fromPartition(partition: string): Session {
  if (!app.isReady()) throw new Error('Session can only be received when app is ready')
  const existing = sessions.get(partition)
  if (existing) return existing
  const created = createSession(partition)
  sessions.set(partition, created)
  app.emit('session-created', created)
  return created
}

function createSession(partition: string): DevshellSession {
  const context = createBrowserContext(partition)
  const { id: contextId, folder, cookieStore, localStorage } = context
  const { protocol, handlerFor } = createProtocols()
  const { webRequest, askHooks, tellOfAnswer, tellOfError } = createWebRequest()
  const cookies = createCookies(cookieStore)
  const deciders: DevshellSession['deciders'] = {}
  let userAgent: string | undefined
  const getUserAgent = () => userAgent ?? app.userAgentFallback
  const network = createNetwork({
    cookies,
    handlerFor,
    askHooks,
    tellOfAnswer,
    getUserAgent,
    hasProxy: context.hasProxy,
    getVerifyProcedure: () => deciders.certificate,
  })

  const downloads = createDownloads(contextId)

  const members: Partial<DevshellSession> = {
    extensions: createExtensions(() => created),
    cookies: cookies.cookies,
    protocol,
    webRequest,
    isPersistent: () => partition === '' || partition.startsWith('persist:'),
    fetch: (input, init) => fetchThrough(network, input, init),
    closeAllConnections: async () => network.closeAllConnections(),
    async setProxy({ proxyRules, proxyBypassRules, ...others }) {
      if (!proxyRules || Object.keys(others).length) throw gap('setProxy without plain rules')
      context.setProxy(proxyRules, proxyBypassRules)
    },
    resolveProxy: async () => 'DIRECT', // `net` uses no proxy here
    clearHostResolverCache: async () => {}, // the system's own cache is the only one
    flushStorageData: () => void localStorage?.write().catch(() => {}), // Chromium has ended
    async clearStorageData(options) {
      const storages = options?.origin ? undefined : options?.storages
      if (storages && !storages.some(name => KEPT_STORAGES.includes(name))) return
      const isUsed = webContents.getAllWebContents().some(({ session }) => session === created)
      if (options || isUsed) throw gap('clearStorageData with options, or while a page is open')
      await context.clear()
    },

    getUserAgent,
    setUserAgent(text) {
      userAgent = text
    },

    deciders,
    setPermissionRequestHandler(handler) {
      deciders.permissionRequest = handler
    },
    setPermissionCheckHandler(handler) {
      deciders.permissionCheck = handler
    },
    setCertificateVerifyProc(procedure) {
      deciders.certificate = procedure
    },
  }
  const created: DevshellSession = shellObject('session', members, { events: downloads.events })
  const zoom = createZoomMemory(folder)
  parts.set(created, {
    contextId,
    handlerFor,
    askHooks,
    tellOfError,
    network,
    downloads,
    zoom,
    localStorage,
  })
  return created
}
