/** The request and the answer in the form that all parts of the interception use. */

/** Names are in lower case. */
export type RequestHeaders = Record<string, string>
export type ResponseHeaders = Record<string, string | string[]>

export interface InterceptedRequest {
  url: string
  method: string
  headers: RequestHeaders
  body?: ReadableStream<Uint8Array> | null
  signal?: AbortSignal
  /** When the page has asked, by `performance.now()`. The request belongs to the login of that time. */
  askedAt?: number
  /**
   * The page isn't the workspace's. It gets nothing that the client adds for the workspace's pages, and its redirects
   * back: Chromium then judges each step, which could lead to a program on this computer.
   */
  isUntrusted?: boolean
  /**
   * An untrusted page asks another site. Such a request carries none of the user's cookies but those marked for it
   * (SameSite=None).
   */
  isForeign?: boolean
}

export interface InterceptedResponse {
  status: number
  statusText?: string
  headers: ResponseHeaders
  body: Uint8Array | ReadableStream<Uint8Array> | null
  /** The final address, if the forwarder has followed redirects that the page doesn't see. */
  redirectedTo?: string
  /** Probably somebody's notice where the workspace's page should be. */
  isNotice?: boolean
  /** The request that a redirect asks for. Its `location` header contains the same absolute address. */
  next?: NextRequest
}

export interface NextRequest {
  method: string
  url: string
  /** Undefined if the body was too long to be kept. */
  body: Uint8Array | null | undefined
}

/** If it rejects, the page gets a network error. */
export type Forwarder = (request: InterceptedRequest) => Promise<InterceptedResponse>

export type Log = (message: string) => void

export const offlineCacheLog: Log = message => console.log(`[offline-cache] ${message}`)

/** The only form in which an address is logged or reported: queries hold signatures and login parameters. */
export function safeUrl(text: string): string {
  const url = URL.parse(text)
  return url ? url.origin + url.pathname : '(invalid-url)'
}

export const isReadOnly = (method: string) => method === 'GET' || method === 'HEAD'

export const isBodyless = (status: number) => status < 200 || status === 204 || status === 304

/** The header's value, whatever the case of its name; empty when it is absent. */
export function headerOf(headers: ResponseHeaders, name: string): string {
  const value = Object.entries(headers).find(([key]) => key.toLowerCase() === name)?.[1]
  return [value ?? []].flat().join(', ')
}

export function withoutHeaders<Value>(
  headers: Record<string, Value>,
  lowerCaseNames: readonly string[],
): Record<string, Value> {
  return Object.fromEntries(
    Object.entries(headers).filter(([name]) => !lowerCaseNames.includes(name.toLowerCase())),
  )
}

export async function readWhole(body: InterceptedResponse['body'] | undefined): Promise<Buffer> {
  if (body instanceof Uint8Array) return Buffer.from(body.buffer, body.byteOffset, body.length)
  const chunks: Uint8Array[] = []
  for await (const chunk of body ?? []) chunks.push(chunk)
  return Buffer.concat(chunks)
}

/** An answer that is still arriving after this time may be one that never ends, such as a stream of events. */
export const HOLD_MS = 1000

/**
 * The whole body, or a stream when it is longer than `maxBytes` or takes longer than `maxMs`: a body may be endless. The
 * stream ends the upstream request when its reader stops.
 */
export async function readWithin(
  maxBytes: number,
  body: InterceptedResponse['body'],
  { maxMs, onPiece }: { maxMs?: number; onPiece?: () => void } = {},
): Promise<Buffer | ReadableStream<Uint8Array>> {
  if (!(body instanceof ReadableStream)) return readWhole(body)
  const reader = body.getReader()
  const held: Uint8Array[] = []
  let next = reader.read()
  const late = new Promise<void>(resolve => {
    if (maxMs !== undefined) setTimeout(resolve, maxMs).unref()
  })
  for (let size = 0; size <= maxBytes; size += held.at(-1)!.length) {
    const read = await Promise.race([next, late])
    if (!read) break
    if (read.done) return Buffer.concat(held)
    held.push(read.value)
    onPiece?.()
    next = reader.read()
    next.catch(() => {}) // the reader of the stream gets the error
  }
  return new ReadableStream({
    async pull(controller) {
      const first = held.shift()
      if (first) return controller.enqueue(first)
      const { done, value } = await next
      if (done) return controller.close()
      controller.enqueue(value)
      next = reader.read()
      next.catch(() => {})
    },
    cancel: reason => reader.cancel(reason),
  })
}

/** Ends the upstream request if nobody will read its body. */
export function discard(body: InterceptedResponse['body']): void {
  if (body instanceof ReadableStream) body.cancel().catch(() => {}) // the request has already failed
}
