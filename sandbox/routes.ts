/** The sample service's routing table, and what the files in `services/` write their endpoints with. */
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import deployment from '../app/deployment.json' with { type: 'json' }
import type { SampleDevice } from './samples.ts'

/** What a test may change at any time; the next request sees it. */
export interface Behaviour {
  /** By path: another status or body, a late answer, or with `hang` none at all. */
  answers: Record<string, { status?: number; body?: string; delayMs?: number; hang?: boolean }>
  /** Every request breaks off without an answer, as when the network goes. */
  offline: boolean
  /** The login cookies no longer count. */
  loggedOut: boolean
  /** Every answer to a user renews his login, as the real service does now and then. */
  renewsLogin: boolean
  devices: SampleDevice[]
  cloudConfig: Record<string, object>
  /** The device page begins with a task's chat, as the real one does, and not with the board of single functions. */
  startsInChat: boolean
  /** Where the chats outlast the service. From the start only. */
  chatFile?: string
  /** With `silent` the device page sends no heartbeat; with `blank` no page shows anything. */
  pages: 'normal' | 'silent' | 'blank'
  /**
   * From the start only. With it the entry site binds the computer, whose credential the key opens; without it that
   * site shows the launcher, which needs no core. The bindings outlast the service in `stateFile`.
   */
  binding?: { credentialKey: string; stateFile?: string }
}

export interface Question {
  method: string
  url: URL
  headers: IncomingHttpHeaders
  /** Carries the login cookies, and they still count. */
  isLoggedIn: boolean
  /** The unread body: `text`, `json` or `buffer` of node:stream/consumers read it. */
  request: IncomingMessage
}

export interface Answer {
  status?: number
  headers?: Record<string, string | string[] | number>
  /** A stream or an async generator is sent piece by piece, and ended when the client leaves. */
  body?: string | Uint8Array | AsyncIterable<string | Uint8Array>
}

/** Returns nothing when it has answered on `response` itself. */
export type Endpoint = (
  question: Question,
  response: ServerResponse,
) => Answer | undefined | Promise<Answer | undefined>

export type Upgrade = (question: Question, socket: Duplex, head: Buffer) => void

/** What the default export of each file in `services/` is called with, once for each started service. */
export interface Sandbox {
  behaviour: Behaviour
  /** "GET host/path" for https, "GET http://host/path" for plain http; "*" stands for anything. */
  route(pattern: string, endpoint: Endpoint): void
  /** A WebSocket handshake at "host/path" or "http://host/path". */
  upgrade(pattern: string, accept: Upgrade): void
}

/** Of the patterns that fit a request the one with the most literal characters wins, and of equal ones the latest. */
export function createRoutes<Target>() {
  const routes: { expression: RegExp; weight: number; target: Target }[] = []
  const hosts = new Set<string>()

  function add(pattern: string, target: Target) {
    const [, method = '*', scheme = 'https://', host, path] =
      /^(?:(\S+) )?(https?:\/\/)?([^/ ]+)(\/.*)$/.exec(pattern) ?? []
    if (!host || !path) throw new Error(`not a route: ${pattern}`)
    const source = `${wildcard(method, '\\S+')} ${scheme}${wildcard(host, '[^/]+')}${wildcard(path, '.*')}`
    const weight = `${host}${path}`.replaceAll('*', '').length
    routes.unshift({ expression: RegExp(`^${source}$`), weight, target })
    routes.sort((one, other) => other.weight - one.weight)
    if (host !== '*') hosts.add(host)
  }

  function find({ method, url }: Question): Target | undefined {
    const place = `${method} ${url.protocol}//${placeOf(url)}`
    return routes.find(({ expression }) => expression.test(place))?.target
  }

  return { add, find, hosts }
}

/** A device page reaches the work site's APIs through its own host, with or without "/orvo" in front. */
function placeOf({ hostname, pathname }: URL): string {
  const isDeviceApi =
    hostname.endsWith(`.${deployment.workHost}`) && /^(\/orvo)?\/api\//.test(pathname)
  return isDeviceApi ? deployment.workHost + pathname.replace(/^\/orvo/, '') : hostname + pathname
}

function wildcard(pattern: string, anything: string): string {
  return pattern.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', anything)
}

export const json = (value: unknown, status = 200): Answer => ({
  status,
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify(value),
})

export const html = (body: string): Answer => ({
  headers: { 'content-type': 'text/html; charset=utf-8' },
  body,
})

/** The business APIs' envelope around `data`, or their refusal of a caller who is not logged in. */
export function forUser({ isLoggedIn }: Question, data: unknown): Answer {
  return isLoggedIn ? json({ code: 0, msg: '', data }) : json({ code: 401, msg: '请先登录' }, 401)
}

/** The whole file, or the one byte range of it that the request asks for. */
export function ranged(question: Question, file: Uint8Array, more: Answer['headers'] = {}): Answer {
  const headers = { 'accept-ranges': 'bytes', ...more }
  const size = file.length
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(question.headers.range ?? '') ?? []
  if (!from && !to) return { headers: { 'content-length': size, ...headers }, body: file }
  const start = from ? Number(from) : Math.max(0, size - Number(to))
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1
  if (start > end) return { status: 416, headers: { 'content-range': `bytes */${size}` } }
  const body = file.subarray(start, end + 1)
  const range = { 'content-range': `bytes ${start}-${end}/${size}`, 'content-length': body.length }
  return { status: 206, headers: { ...headers, ...range }, body }
}
