/** Browsing sessions: each with its own cookies and storage, and with the client's say over its requests. */
import { randomUUID } from 'node:crypto'
import type {
  ClearStorageDataOptions,
  PreloadScript,
  PreloadScriptRegistration,
  Protocol,
  Session,
} from 'electron'
import { app } from '../app/app.ts'
import { createBrowserContext } from '../chromium/browser-context.ts'
import { withClearGaps, withEvents } from '../unavailable.ts'
import { createCookies } from './cookies.ts'
import { createFetch } from './fetch.ts'
import { createProtocols, registerSchemesAsPrivileged } from './protocols.ts'
import { createWebRequest } from './web-request.ts'

export { answerRequest } from './page-requests.ts'
export { fromPageUrl, toPageUrl } from './protocols.ts'

/** Beyond the shell's own members, for the layer and for tests. */
interface Extras {
  /** Where Chromium is to open the session's pages; undefined for its own profile. */
  browserContextId(): Promise<string | undefined>
  /** Recorded only: Chromium asks none of them and decides by its own defaults. A test can ask them. */
  deciders: {
    permissionRequest?: Parameters<Session['setPermissionRequestHandler']>[0]
    permissionCheck?: Parameters<Session['setPermissionCheckHandler']>[0]
    certificate?: Parameters<Session['setCertificateVerifyProc']>[0]
  }
}
export type DevshellSession = Session & Extras

/** In Chromium's words, where they differ. */
const STORAGE_TYPES: Record<string, string> = {
  filesystem: 'file_systems',
  indexdb: 'indexeddb',
  localstorage: 'local_storage',
  shadercache: 'shader_cache',
  serviceworkers: 'service_workers',
  cachestorage: 'cache_storage',
}

const sessions = new Map<string, DevshellSession>()
const innerParts = new WeakMap<Session, InnerParts>()
type InnerParts = Pick<Parameters<typeof createFetch>[0], 'protocols' | 'webRequest'>

export const session = withClearGaps('session', {
  get defaultSession() {
    return fromPartition('')
  },
  fromPartition,
})

/** That of the default session, and the one thing to be said before there is any. */
export const protocol = withClearGaps('protocol', {
  registerSchemesAsPrivileged,
  handle: (scheme, handler) => session.defaultSession.protocol.handle(scheme, handler),
  unhandle: scheme => session.defaultSession.protocol.unhandle(scheme),
  isProtocolHandled: scheme => session.defaultSession.protocol.isProtocolHandled(scheme),
} satisfies Partial<Protocol>)

/** The halves of a session that its pages' requests go through. */
export function partsOf(session: Session): InnerParts {
  return innerParts.get(session)!
}

/** The empty name is the default session. */
function fromPartition(partition: string): DevshellSession {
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
  const protocols = createProtocols()
  const webRequest = createWebRequest()
  const cookies = createCookies(context.cookieStore)
  const preloadScripts = new Map<string, PreloadScript>()
  const deciders: Extras['deciders'] = {}
  let ownUserAgent: string | undefined
  const getUserAgent = () => ownUserAgent ?? app.userAgentFallback
  const requests = createFetch({ cookies, protocols, webRequest, userAgent: getUserAgent })

  const members = {
    cookies: cookies.cookies as Session['cookies'],
    protocol: protocols.protocol as Session['protocol'],
    webRequest: webRequest.webRequest as Session['webRequest'],
    fetch: requests.fetch,
    closeAllConnections: requests.closeAllConnections,
    clearHostResolverCache: async () => {}, // the system's own cache is the only one

    isPersistent: () => context.folder !== null,
    getStoragePath: () => context.folder,
    storagePath: context.folder,
    flushStorageData() {},
    clearCache: () => context.sendToPage('Network.clearBrowserCache'),
    clearStorageData: ({ origin = '*', storages }: ClearStorageDataOptions = {}) =>
      context.sendToPage('Storage.clearDataForOrigin', {
        origin,
        storageTypes: storages?.map(name => STORAGE_TYPES[name] ?? name).join() ?? 'all',
      }),

    getUserAgent,
    setUserAgent(userAgent: string) {
      ownUserAgent = userAgent
    },
    registerPreloadScript(script: PreloadScriptRegistration) {
      const id = script.id ?? randomUUID()
      preloadScripts.set(id, { ...script, id })
      return id
    },
    unregisterPreloadScript: (id: string) => void preloadScripts.delete(id),
    getPreloadScripts: () => [...preloadScripts.values()],

    setPermissionRequestHandler(handler) {
      deciders.permissionRequest = handler
    },
    setPermissionCheckHandler(handler) {
      deciders.permissionCheck = handler
    },
    setCertificateVerifyProc(procedure) {
      deciders.certificate = procedure
    },
  } satisfies Partial<Session>

  const extras: Extras = { browserContextId: context.id, deciders }
  const created = withClearGaps(
    'session',
    withEvents({ ...members, ...extras }),
  ) as unknown as DevshellSession
  innerParts.set(created, { protocols, webRequest })
  return created
}
