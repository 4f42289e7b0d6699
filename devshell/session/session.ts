/** Browsing sessions: each with its own cookies and storage, and with the client's say over its requests. */
import type { Net, Protocol, Session } from 'electron'
import { app } from '../app/app.ts'
import { shellObject } from '../shell-object.ts'
import { createBrowserContext } from './browser-context.ts'
import { createCookies } from './cookies.ts'
import { createFetch } from './fetch.ts'
import { createProtocols, registerSchemesAsPrivileged } from './protocols.ts'
import { createWebRequest } from './web-request.ts'
import { createZoomMemory } from './zoom-memory.ts'

export interface DevshellSession extends Session {
  /** Recorded only: Chromium asks none of them and decides by its own defaults. A test can ask them. */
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
  zoom: ReturnType<typeof createZoomMemory>
}

const sessions = new Map<string, DevshellSession>()
const parts = new WeakMap<Session, SessionParts>()

export const partsOf = (session: Session): SessionParts => parts.get(session)!

export const session = shellObject<typeof import('electron').session>('session', {
  get defaultSession() {
    return fromPartition('')
  },
  fromPartition,
})

/** That of the default session, and the one thing to be said before there is any. */
export const protocol = shellObject<Protocol>('protocol', {
  registerSchemesAsPrivileged,
  handle: (...given) => session.defaultSession.protocol.handle(...given),
  unhandle: scheme => session.defaultSession.protocol.unhandle(scheme),
})

/** Requests in the default session. */
export const net = shellObject<Net>('net', {
  fetch: async (input, init) => session.defaultSession.fetch(input, init),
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
  const { id: contextId, folder, cookieStore } = createBrowserContext(partition)
  const { protocol, handlerFor } = createProtocols()
  const { webRequest, askHooks } = createWebRequest()
  const cookies = createCookies(cookieStore)
  const deciders: DevshellSession['deciders'] = {}
  let userAgent: string | undefined
  const getUserAgent = () => userAgent ?? app.userAgentFallback

  const created = shellObject<DevshellSession>('session', {
    cookies: cookies.cookies,
    protocol,
    webRequest,
    ...createFetch({ cookies, handlerFor, askHooks, getUserAgent }),
    clearHostResolverCache: async () => {}, // the system's own cache is the only one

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
  })
  parts.set(created, { contextId, handlerFor, askHooks, zoom: createZoomMemory(folder) })
  return created
}
