/** What `net.request` returns: a writable stream that takes a request through its redirects, with Electron's events. */
import { PassThrough, Readable, Writable } from 'node:stream'
import type { ClientRequestConstructorOptions } from 'electron'
import { gap } from '../shell-object.ts'
import type { StepAnswer } from './http-cache.ts'
import { isRedirect, type Network, type Step } from './network.ts'

const MOST_REDIRECTS = 20
/** Chromium fails the whole request for one of these. */
const RESTRICTED = /^(content-length|host|trailer|te|upgrade|cookie2|keep-alive|transfer-encoding)$/

/** What went wrong, in Chromium's words. */
const ERRORS: Record<string, string> = {
  ECONNREFUSED: 'ERR_CONNECTION_REFUSED',
  ECONNRESET: 'ERR_CONNECTION_RESET',
  ENOTFOUND: 'ERR_NAME_NOT_RESOLVED',
  EAI_AGAIN: 'ERR_NAME_NOT_RESOLVED',
  ETIMEDOUT: 'ERR_CONNECTION_TIMED_OUT',
  ENETUNREACH: 'ERR_INTERNET_DISCONNECTED',
  ENOENT: 'ERR_FILE_NOT_FOUND',
  Z_DATA_ERROR: 'ERR_CONTENT_DECODING_FAILED',
}

export class ClientRequest extends Writable {
  /** Without it the whole body is collected first, and sent with its length. */
  chunkedEncoding = false
  readonly #network: Network
  readonly #options: ClientRequestConstructorOptions
  readonly #headers: Step['headers'] = {}
  readonly #chunks: Buffer[] = []
  readonly #life = new AbortController()
  #streamedBody: PassThrough | undefined
  #response: Readable | undefined
  #follow: (() => void) | undefined
  #isAborted = false

  constructor(network: Network, options: ClientRequestConstructorOptions) {
    super({ autoDestroy: false })
    if (!options.url) throw gap('net.request without url')
    if (options.credentials === 'same-origin' && !options.origin)
      throw new Error('credentials: same-origin requires origin to be set')
    this.#network = network
    this.#options = { ...options, url: new URL(options.url).href }
    for (const [name, value] of Object.entries(options.headers ?? {}))
      this.setHeader(name, String(value))
  }

  setHeader(name: string, value: string) {
    if (this.#streamedBody || this.#chunks.length)
      throw new Error("Can't set headers after they are sent")
    if (!/^[\w!#$%&'*+.^`|~-]+$/.test(name)) throw new Error(`Invalid header name: '${name}'`)
    if (/[\0\r\n]/.test(value)) throw new Error(`Invalid value for header '${name}': ${value}`)
    this.#headers[name.toLowerCase()] = value
  }

  getHeader(name: string) {
    return this.#headers[name.toLowerCase()]
  }

  followRedirect() {
    if (!this.#follow)
      throw new Error('followRedirect() called, but was not waiting for a redirect')
    this.#follow()
  }

  abort() {
    if (!this.#isAborted) process.nextTick(() => this.emit('abort'))
    this.#isAborted = true
    this.#die()
  }

  override _write(chunk: Buffer, _encoding: string, done: (error?: Error | null) => void) {
    if (!this.chunkedEncoding) {
      // Electron copies all that it holds at each write.
      this.#chunks.splice(0, Infinity, Buffer.concat([...this.#chunks, chunk]))
      return done()
    }
    if (!this.#streamedBody) {
      this.#streamedBody = new PassThrough()
      this.#start(this.#streamedBody)
    }
    this.#streamedBody.write(chunk, done)
  }

  override _final(done: () => void) {
    if (this.#streamedBody) this.#streamedBody.end()
    else this.#start(this.#chunks.length ? Buffer.concat(this.#chunks.splice(0)) : undefined)
    done()
  }

  #start(body: Step['body']) {
    const { 'sec-fetch-dest': destination = '', 'sec-fetch-mode': mode } = this.#headers
    if (['document', 'iframe'].includes(destination) && mode !== 'navigate')
      throw new Error(`Sec-Fetch-Dest ${destination} needs the mode navigate`)
    this.#run(body).catch(error => this.#die(inChromiumsWords(error)))
  }

  async #run(body: Step['body']) {
    const { url = '', method = 'GET', priority = 'idle' } = this.#options
    const { bypassCustomProtocolHandlers: bypassesHandlers = false, cache } = this.#options
    const mayComeFromCache = !/^(no-cache|no-store|reload)$/.test(cache ?? '')
    const headers = this.#headers
    if (Object.keys(headers).some(name => RESTRICTED.test(name)))
      throw new Error('net::ERR_INVALID_ARGUMENT')
    const { signal } = this.#life
    let target = { url, method: method.toUpperCase(), headers, body }
    let first: StepAnswer | undefined
    for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
      const usesCookies = this.#usesCookies(target.url)
      const how = { usesCookies, bypassesHandlers, priority, mayComeFromCache, signal }
      const answer = await this.#network.take({ ...target, ...how })
      if (answer.isFromHandler) first ??= answer
      // After a handler's redirect, Electron gives its status and headers with the final body, as it does to pages.
      if (!signal.aborted && !isRedirect(answer))
        return this.#respond({ ...answer, ...(answer.isFromHandler && headOf(first!)) })
      answer.body.destroy()
      if (signal.aborted) return
      target = afterRedirect(target, answer)
      if (!this.#mayFollow(answer, target)) return
    }
    throw new Error('net::ERR_TOO_MANY_REDIRECTS')
  }

  #usesCookies(url: string): boolean {
    const { credentials, useSessionCookies = false, origin } = this.#options
    if (!credentials) return useSessionCookies
    return (
      credentials === 'include' || (credentials === 'same-origin' && origin === new URL(url).origin)
    )
  }

  #mayFollow({ status, headers }: StepAnswer, { method, url }: Pick<Step, 'method' | 'url'>) {
    const { redirect = 'follow' } = this.#options
    if (redirect === 'error') {
      this.#die(new Error("Attempted to redirect, but redirect policy was 'error'"))
      return false
    }
    let follows = redirect === 'follow'
    this.#follow = () => {
      follows = true
    }
    const { 'set-cookie': _hidden, ...shown } = headers
    this.emit('redirect', status, method, url, shown)
    this.#follow = undefined
    if (!follows && !this.#isAborted) this.#die(new Error('Redirect was cancelled'))
    return follows && !this.#isAborted
  }

  #respond({ status, statusText, headers, body }: StepAnswer) {
    const response = new Readable({ read: () => void body.resume() })
    body.on('data', chunk => response.push(chunk) || body.pause())
    body.on('end', () => response.push(null))
    body.on('error', error => this.#die(inChromiumsWords(error)))
    // As in Electron, only aborting the request ends the connection; destroying its response does not.
    this.#life.signal.addEventListener('abort', () => body.destroy())
    const joined = Object.entries(headers).map(([name, values]) => [
      name,
      name === 'set-cookie' ? values : values.join(', '),
    ])
    Object.assign(response, {
      statusCode: status,
      statusMessage: statusText,
      headers: Object.fromEntries(joined),
    })
    // Emitted outside of any caller, so that what a listener throws is an uncaught exception.
    process.nextTick(() => {
      if (this.#life.signal.aborted) return
      this.#response = response
      this.emit('response', response)
      if (body.errored) this.#die(inChromiumsWords(body.errored))
    })
  }

  #die(error?: Error) {
    if (this.#life.signal.aborted) return
    this.#life.abort()
    this.#streamedBody?.destroy()
    this.#response?.destroy(error)
    this.destroy(error)
  }
}

const headOf = ({ status, statusText, headers }: StepAnswer) => ({ status, statusText, headers })

/** The request that a redirect asks for. A Cookie header that was set by hand goes along, whatever the host. */
function afterRedirect<Target extends Pick<Step, 'url' | 'method' | 'headers' | 'body'>>(
  from: Target,
  { status, headers: { location } }: StepAnswer,
): Target {
  const url = new URL(location![0]!, from.url)
  const becomesGet =
    (status === 303 && from.method !== 'HEAD') || (status < 303 && from.method === 'POST')
  const headers = { ...from.headers }
  if (becomesGet) delete headers['content-type']
  if (url.origin !== new URL(from.url).origin) delete headers.authorization
  return { ...from, url: url.href, headers, ...(becomesGet && { method: 'GET', body: undefined }) }
}

function inChromiumsWords(error: Error & { code?: string }): Error {
  if (error.message.startsWith('net::')) return error
  const isClosed = ['socket hang up', 'aborted'].includes(error.message)
  const name = isClosed ? 'ERR_CONNECTION_CLOSED' : (ERRORS[error.code ?? ''] ?? 'ERR_FAILED')
  return new Error(`net::${name}`)
}
