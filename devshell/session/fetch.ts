/** Requests that the client makes itself, with the cookies, hooks and handlers of a session. */
import fs from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Session } from 'electron'
import { createAgent } from './connections.ts'
import type { createCookies } from './cookies.ts'
import type { createProtocols } from './protocols.ts'
import type { createWebRequest } from './web-request.ts'

interface FetchOptions {
  cookies: ReturnType<typeof createCookies>
  handlerFor: ReturnType<typeof createProtocols>['handlerFor']
  askHooks: ReturnType<typeof createWebRequest>['askHooks']
  getUserAgent: () => string
}

const MOST_REDIRECTS = 20
const WITHOUT_BODY = [101, 204, 205, 304]

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.mp4': 'video/mp4',
}

/** What went wrong, in Chromium's words. */
const ERRORS: Record<string, string> = {
  ECONNREFUSED: 'ERR_CONNECTION_REFUSED',
  ECONNRESET: 'ERR_CONNECTION_RESET',
  UND_ERR_SOCKET: 'ERR_CONNECTION_CLOSED',
  ENOTFOUND: 'ERR_NAME_NOT_RESOLVED',
  EAI_AGAIN: 'ERR_NAME_NOT_RESOLVED',
  ETIMEDOUT: 'ERR_CONNECTION_TIMED_OUT',
  ENETUNREACH: 'ERR_INTERNET_DISCONNECTED',
  ENOENT: 'ERR_FILE_NOT_FOUND',
  CERT_HAS_EXPIRED: 'ERR_CERT_DATE_INVALID',
  ERR_TLS_CERT_ALTNAME_INVALID: 'ERR_CERT_COMMON_NAME_INVALID',
  DEPTH_ZERO_SELF_SIGNED_CERT: 'ERR_CERT_AUTHORITY_INVALID',
  SELF_SIGNED_CERT_IN_CHAIN: 'ERR_CERT_AUTHORITY_INVALID',
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: 'ERR_CERT_AUTHORITY_INVALID',
}

export function createFetch({ cookies, handlerFor, askHooks, getUserAgent }: FetchOptions) {
  let agent: ReturnType<typeof createAgent> | undefined

  const fetchInSession: Session['fetch'] = async (input, init) => {
    const request = new Request(input, init)
    // The caller's own: that of a copied request stops following it once the copy is collected.
    const signal = init?.signal ?? (input instanceof Request ? input.signal : request.signal)
    signal.throwIfAborted()
    const handler = handlerFor(request.url)
    if (handler && !init?.bypassCustomProtocolHandlers) return handler(request)
    try {
      return await (request.url.startsWith('file:')
        ? readFile(request.url)
        : follow(request, signal))
    } catch (error) {
      throw signal.aborted ? signal.reason : inChromiumsWords(error as Error)
    }
  }

  async function follow(request: Request, signal: AbortSignal, redirects = 0): Promise<Response> {
    const response = await send(request, signal)
    const next = afterRedirect(request, response)
    if (!next || request.redirect === 'manual') {
      const body = WITHOUT_BODY.includes(response.status) ? null : response.body
      return new Response(body, response) // as in the shell, its headers can be changed
    }
    if (request.redirect === 'error') throw new Error('net::ERR_FAILED')
    if (redirects === MOST_REDIRECTS) throw new Error('net::ERR_TOO_MANY_REDIRECTS')
    await response.body?.cancel()
    return follow(next, signal, redirects + 1)
  }

  async function send(request: Request, signal: AbortSignal): Promise<Response> {
    const url = new URL(request.url)
    const headers = new Headers(request.headers)
    if (!headers.has('user-agent')) headers.set('user-agent', getUserAgent())
    const cookieHeader = usesCookies(request, url) && (await cookies.headerFor(url))
    if (cookieHeader) headers.set('cookie', cookieHeader)

    const details = { url: url.href, method: request.method, resourceType: 'other' }
    const decision = await askHooks(details, inUsualSpelling(headers))
    if (decision.cancel) throw new Error('net::ERR_BLOCKED_BY_CLIENT')
    if (decision.redirectURL) return Response.redirect(decision.redirectURL, 307)

    agent ??= createAgent()
    const response = await fetch(request.clone(), {
      headers: decision.requestHeaders ?? headers,
      redirect: 'manual',
      signal,
      dispatcher: agent,
    } as RequestInit)
    if (usesCookies(request, url)) await cookies.keep(url, response.headers.getSetCookie())
    return response
  }

  return {
    fetch: fetchInSession,
    async closeAllConnections() {
      const old = agent
      agent = undefined
      await old?.destroy()
    },
  }
}

/** "same-origin" needs an origin to compare with, which only a page's request has. */
function usesCookies({ credentials, headers }: Request, url: URL): boolean {
  const origin = headers.get('origin')
  return (
    credentials === 'include' ||
    (credentials === 'same-origin' && (!origin || origin === url.origin))
  )
}

/** The request that a redirect asks for; undefined when the answer is none. */
function afterRedirect(request: Request, { status, headers }: Response): Request | undefined {
  const location = headers.get('location')
  if (!location || ![301, 302, 303, 307, 308].includes(status)) return undefined
  const becomesGet =
    (status === 303 && request.method !== 'HEAD') || (status < 303 && request.method === 'POST')
  const { credentials, redirect } = request
  const target = new URL(location, request.url)
  const next = new Request(
    target,
    becomesGet ? { headers: request.headers, credentials, redirect } : request,
  )
  if (becomesGet) next.headers.delete('content-type')
  if (target.origin !== new URL(request.url).origin) next.headers.delete('authorization')
  return next
}

/** For the hooks, such as "User-Agent". */
function inUsualSpelling(headers: Headers): Record<string, string> {
  const capitalised = (name: string) => name.replace(/\b[a-z]/g, letter => letter.toUpperCase())
  return Object.fromEntries([...headers].map(([name, value]) => [capitalised(name), value]))
}

async function readFile(url: string): Promise<Response> {
  const file = fileURLToPath(url)
  const type = CONTENT_TYPES[path.extname(file).toLowerCase()]
  return new Response(await fs.openAsBlob(file), { headers: type ? { 'content-type': type } : {} })
}

function inChromiumsWords(error: Error & { code?: string }): Error {
  if (error.message.startsWith('net::')) return error
  const cause = error.cause as typeof error | undefined
  const name = ERRORS[cause?.code ?? error.code ?? ''] ?? 'ERR_FAILED'
  return new Error(`net::${name}`, { cause: error })
}
