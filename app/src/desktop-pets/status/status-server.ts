/**
 * The loopback endpoint through which other programs report task status and register generated
 * pets. They find its address and token in `bridge.json`.
 */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import { type Result, refusal } from '../../floating-ball/records'
import { deployment } from '../../foundation/deployment'
import { writeFileAtomic } from '../../lib/atomic-file'
import {
  createLoopbackServer,
  LOOPBACK_HOST,
  newBearerToken,
  passesChecks,
  readBody,
  removeOwnDescriptor,
} from '../../lib/loopback-server'
import { quietly } from '../../lib/quietly'
import { MAX_ARCHIVE } from '../package/limits'
import type { SettingsReply } from '../records'

const DEFAULT_PORT = 49163
const MAX_STATUS_BYTES = 8192
const MAX_CONNECTIONS = 8
const TIME_LIMITS = { headersMs: 2000, requestMs: 30_000 }
const PREFLIGHT_HEADERS = {
  'Access-Control-Allow-Methods': 'POST',
  'Access-Control-Allow-Headers': 'Authorization, Content-Type',
}

export interface PetStatusServerOptions {
  onStatus(status: unknown): Result | Promise<Result>
  /** Without it there is no registration route. */
  onRegisterPet?(archive: Buffer): Promise<SettingsReply>
  /** Where `bridge.json` is written. */
  directory: string
  port?: number
}

type Reply = [status: number, body: object]

/**
 * What sets one POST route apart. `answer` below makes the shared checks first, so a route's own
 * `answer` receives a complete body within `maxBytes`. If it throws, the caller gets a 400 with
 * `failureCode`.
 */
interface Route {
  mediaType: string
  maxBytes: number
  failureCode: string
  answer(body: Buffer): Promise<Reply>
}

const UNAUTHORIZED: Reply = [401, refusal('UNAUTHORIZED')]
/**
 * `send` recognises this reply by identity, so return this very constant and not an equal copy.
 */
const TOO_LARGE: Reply = [413, refusal('TOO_LARGE')]

export type PetStatusServer = Awaited<ReturnType<typeof createPetStatusServer>>

/** Fails when the port is taken or `bridge.json` can't be written. */
export async function createPetStatusServer(options: PetStatusServerOptions) {
  const credentialFile = path.join(options.directory, 'bridge.json')
  const routes = createRoutes(options)
  // Both variables are read anew by each request, which is how a rotation or a close reaches
  // requests already under way.
  let token = newBearerToken()
  let closed = false

  const server = createLoopbackServer({
    onRequest,
    onError() {}, // a failed connection concerns only its caller
    timeLimits: TIME_LIMITS,
    maxConnections: MAX_CONNECTIONS,
  })
  // Listening comes before writing the file. The file needs the actual port, which is unknown
  // beforehand when 0 was asked for, and a taken port fails here without overwriting the file of
  // the run that holds it.
  const port = await server.listen(options.port ?? DEFAULT_PORT)
  try {
    writeCredential()
  } catch (error) {
    // The caller gets no handle when this function throws, so nobody else could free the port.
    await server.close()
    throw error
  }

  return {
    port,

    /** For a change of account. The old token is void at once, also when the write fails. */
    async rotate() {
      if (closed) return
      token = newBearerToken()
      writeCredential()
    },

    async close() {
      if (closed) return
      // Set before anything is awaited, so an upload that finishes during the shutdown is refused,
      // and a second call returns at once.
      closed = true
      // The token is passed along because the folder may by now hold the file of another run,
      // which has to stay.
      quietly(() => removeOwnDescriptor(credentialFile, token))
      await server.close()
    },
  }

  function writeCredential() {
    const credential = JSON.stringify({ url: `http://${LOOPBACK_HOST}:${port}`, token })
    writeFileAtomic(credentialFile, credential, { tag: randomUUID() })
  }

  async function onRequest(request: IncomingMessage, response: ServerResponse) {
    const { origin } = request.headers
    if (!passesChecks(request, { origin: allowedOrigin })) {
      // The origin is judged before token and route, so a foreign page learns nothing about
      // either. A request without an `Origin` header passes this step.
      return send(response, [403, refusal('ORIGIN_DENIED')])
    }
    // Set before the answer is known, so that an allowed page can read refusals too. The header
    // repeats the caller's origin, hence `Vary`, which keeps caches from serving it to another
    // one.
    if (origin)
      response.setHeader('Access-Control-Allow-Origin', origin).setHeader('Vary', 'Origin')
    // The whole request target is the key, so a query string makes a route unknown: `/health?a`
    // ends in 404.
    const route = routes.get(request.url)
    if (route && request.method === 'OPTIONS') response.writeHead(204, PREFLIGHT_HEADERS).end()
    else send(response, await answer(request, route))
  }

  // The checks run from cheap to costly: token, route, media type, declared length. The body is
  // read after they have passed.
  async function answer(request: IncomingMessage, route: Route | undefined): Promise<Reply> {
    const { method, url, headers } = request
    // Reading the body takes time, in which `rotate()` may replace `token`. This copy makes the
    // change visible afterwards.
    const tokenAtStart = token
    if (!passesChecks(request, { token })) return UNAUTHORIZED
    if (method === 'GET' && url === '/health') return [200, { ok: true }]
    if (method !== 'POST' || !route) return [404, refusal('NOT_FOUND')]
    // Parameters are cut off, so `application/json; charset=utf-8` compares as `application/json`.
    const mediaType = headers['content-type']?.split(';')[0]?.trim()
    if (mediaType !== route.mediaType) return [415, refusal('INVALID_CONTENT_TYPE')]
    // Without the header this compares `NaN`, which is not greater than anything, so a chunked
    // body goes on to the limit in `readBody`.
    if (Number(headers['content-length']) > route.maxBytes) return TOO_LARGE
    try {
      const body = await readBody(request, route.maxBytes)
      if (!body) return TOO_LARGE
      // An upload begun under the previous account is not accepted.
      if (closed || token !== tokenAtStart) return UNAUTHORIZED
      // The `await` matters: without it a rejected promise would leave the function past the
      // `catch`, and the caller would not get the route's failure code.
      return await route.answer(body)
    } catch {
      return [400, refusal(route.failureCode)]
    }
  }
}

function createRoutes({ onStatus, onRegisterPet }: PetStatusServerOptions) {
  const routes = new Map<string | undefined, Route>()
  routes.set('/status', {
    mediaType: 'application/json',
    maxBytes: MAX_STATUS_BYTES,
    failureCode: 'INVALID_STATUS',
    // Malformed JSON throws here and so becomes `INVALID_STATUS`. A refusal from `onStatus` is
    // passed on whole, with 409 for a competing publisher and 400 for the rest.
    async answer(body) {
      const result = await onStatus(JSON.parse(body.toString()))
      if (result.ok) return [200, result]
      return [result.code === 'ACTIVE_PUBLISHER' ? 409 : 400, result]
    },
  })
  if (!onRegisterPet) return routes
  return routes.set('/pets/register', {
    mediaType: 'application/zip',
    maxBytes: MAX_ARCHIVE,
    failureCode: 'INVALID_PACKAGE',
    async answer(body) {
      const reply = await onRegisterPet(body)
      if (reply.succ) return [200, { ok: true, petId: reply.pet?.id }]
      return [400, refusal(reply.error.code || 'NOT_AVAILABLE')]
    },
  })
}

/**
 * Accepts the work host and its subdomains over https on the default port. Comparing with the
 * parsed origin refuses text in any other than its normal form, such as a spelled-out `:443`. The
 * added dots make the match end at a label: with the host `work.test`, `a.work.test` passes and
 * `notwork.test` does not.
 */
function allowedOrigin(origin: string): boolean {
  const url = URL.parse(origin)
  if (url?.origin !== origin || url.protocol !== 'https:' || url.port) return false
  return `.${url.hostname}`.endsWith(`.${deployment().workHost}`)
}

function send(response: ServerResponse, reply: Reply) {
  const [status, body] = reply
  // Otherwise Node.js would go on reading the refused body.
  if (reply === TOO_LARGE) response.setHeader('Connection', 'close')
  response.writeHead(status, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' })
  response.end(JSON.stringify(body))
}
