/** The hooks through which the client sees and changes requests: one listener for each, and the last one wins. */
import type { WebRequest, WebRequestFilter } from 'electron'
import { withClearGaps } from '../unavailable.ts'
import { wildcard } from './wildcard.ts'

export interface RequestDetails {
  id: number
  url: string
  method: string
  resourceType: string
  [name: string]: unknown
}

export interface HookAnswer {
  cancel?: boolean
  redirectURL?: string
  requestHeaders?: HeaderRecord
  responseHeaders?: HeaderRecord
  statusLine?: string
}
export type HeaderRecord = Record<string, string | string[]>

type HookName = 'onBeforeRequest' | 'onBeforeSendHeaders' | 'onHeadersReceived'
type Listener = (details: RequestDetails, answer: (answer: HookAnswer) => void) => void

export function createWebRequest() {
  const hooks = new Map<
    HookName,
    { applies: (details: RequestDetails) => boolean; listener: Listener }
  >()

  const setter =
    (name: HookName) =>
    (...given: unknown[]) => {
      const listener = given.pop() as Listener | null
      const filter = given.pop() as WebRequestFilter | undefined
      if (listener) hooks.set(name, { applies: createFilter(filter), listener })
      else hooks.delete(name)
    }

  /** What the listener answers; nothing when none is meant for this request. */
  function ask(name: HookName, details: RequestDetails): Promise<HookAnswer> {
    const hook = hooks.get(name)
    if (!hook?.applies(details)) return Promise.resolve({})
    return new Promise(resolve => hook.listener(details, answer => resolve(answer ?? {})))
  }

  return {
    webRequest: withClearGaps('session.webRequest', {
      onBeforeRequest: setter('onBeforeRequest'),
      onBeforeSendHeaders: setter('onBeforeSendHeaders'),
      onHeadersReceived: setter('onHeadersReceived'),
    } satisfies Partial<WebRequest>),

    /** The first two hooks; the second is not asked about a request that the first ends. */
    async beforeSending(details: RequestDetails, requestHeaders: Record<string, string>) {
      const answer = await ask('onBeforeRequest', details)
      if (answer.cancel || answer.redirectURL) return answer
      return ask('onBeforeSendHeaders', { ...details, requestHeaders })
    },

    waitsForHeaders: (details: RequestDetails) =>
      !!hooks.get('onHeadersReceived')?.applies(details),
    onceReceived: (details: RequestDetails, received: ReceivedHeaders) =>
      ask('onHeadersReceived', { ...details, ...received }),
  }
}

export interface ReceivedHeaders {
  statusCode: number
  statusLine: string
  responseHeaders: Record<string, string[]>
}

let lastId = 0

/** What all hooks are told of a request. */
export function createDetails(
  known: Pick<RequestDetails, 'url' | 'method' | 'resourceType'> & Record<string, unknown>,
): RequestDetails {
  return { id: ++lastId, referrer: '', timestamp: Date.now(), uploadData: [], ...known }
}

/** The hooks see the usual spelling, such as "User-Agent". */
export function shownHeaders(headers: Headers): Record<string, string> {
  return Object.fromEntries(
    [...headers].map(([name, value]) => [
      name.replace(/\b[a-z]/g, letter => letter.toUpperCase()),
      value,
    ]),
  )
}

export function toLists(headers: Iterable<[string, string]>): Record<string, string[]> {
  const lists: Record<string, string[]> = {}
  for (const [name, value] of headers) lists[name] = [...(lists[name] ?? []), value]
  return lists
}

export function toHeaders(record: HeaderRecord): Headers {
  const headers = new Headers()
  for (const [name, value] of Object.entries(record))
    for (const one of [value].flat()) headers.append(name, one)
  return headers
}

function createFilter(filter?: WebRequestFilter) {
  const wanted = filter?.urls.map(toExpression) ?? []
  const excluded = filter?.excludeUrls?.map(toExpression) ?? []
  return ({ url, resourceType }: RequestDetails) =>
    (!wanted.length || wanted.some(pattern => pattern.test(url))) &&
    !excluded.some(pattern => pattern.test(url)) &&
    (!filter?.types || filter.types.some(type => type === resourceType))
}

/** `*://*.host.example/path*`, as browser extensions write it. */
export function toExpression(pattern: string): RegExp {
  if (pattern === '<all_urls>') return /^/
  const [, scheme, host, port, path] =
    /^(\*|[\w+.-]+):\/\/([^/:]*)(?::(\d+|\*))?(\/.*)$/.exec(pattern) ?? []
  if (!scheme || host === undefined || !path) throw new TypeError(`Invalid url pattern ${pattern}`)
  return RegExp(
    [
      scheme === '*' ? '^(https?|wss?)://' : `^${wildcard(scheme)}://`,
      host.startsWith('*.') ? `([^/]+\\.)?${wildcard(host.slice(2))}` : wildcard(host, '[^/:]*'),
      port && port !== '*' ? `:${port}` : '(:\\d+)?',
      `${wildcard(path)}$`,
    ].join(''),
  )
}
