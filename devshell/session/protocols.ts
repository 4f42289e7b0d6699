/**
 * Which addresses the client answers itself. Chromium cannot be told of further schemes, so a page sees each own scheme
 * as an https host of devshell's: `orvo-video://name/path` is `https://name.orvo-video.devshell/path` there.
 */
import type { CustomScheme, Protocol } from 'electron'
import { app } from '../app/app.ts'
import { shellObject } from '../shell-object.ts'

export type ProtocolHandler = Parameters<Protocol['handle']>[1]

const KNOWN_TO_CHROMIUM = ['http', 'https', 'file', 'data', 'blob', 'about', 'ws', 'wss']
const ownSchemes = new Set<string>()
const corsSchemes = new Set<string>()
let hasPrivilegedOnes = false

export function registerSchemesAsPrivileged(schemes: CustomScheme[]): void {
  if (app.isReady())
    throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready')
  if (hasPrivilegedOnes) throw new Error('protocol.registerSchemesAsPrivileged was called twice')
  hasPrivilegedOnes = true
  for (const { scheme, privileges } of schemes) {
    addScheme(scheme)
    if (privileges?.corsEnabled) corsSchemes.add(scheme)
  }
}

export function createProtocols() {
  const handlers = new Map<string, ProtocolHandler>()
  return {
    protocol: shellObject<Protocol>('protocol', {
      handle(scheme, handler) {
        if (handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`)
        addScheme(scheme)
        handlers.set(scheme, handler)
      },
      unhandle(scheme) {
        if (!handlers.delete(scheme)) throw new Error(`Failed to unhandle protocol: ${scheme}`)
      },
    }),

    handlerFor: (url: string) => handlers.get(schemeOf(url)),
  }
}

export function toPageUrl(url: string): string {
  const [, scheme = '', rest = ''] = /^([a-z][\w+.-]*):(.*)$/is.exec(url) ?? []
  if (!ownSchemes.has(scheme.toLowerCase())) return url
  const [, host, path] = /^\/\/([^/?#]+)(.*)$/s.exec(rest) ?? []
  return host
    ? `https://${host}.${scheme}.devshell${path || '/'}`
    : `https://${scheme}.devshell/${rest}`
}

export const isOwnScheme = (url: string) => ownSchemes.has(schemeOf(url))

/** Whether a page of another origin may ask for it in a way that lets its scripts read the answer. */
export const isCorsEnabled = (url: string) => !isOwnScheme(url) || corsSchemes.has(schemeOf(url))

const schemeOf = (url: string) => url.slice(0, url.indexOf(':')).toLowerCase()

/** A file page's content policy that names an own scheme has to name the hosts that stand for it. */
export function toPagePolicy(html: string): string {
  return html.replace(/<meta[^>]+Content-Security-Policy[^>]+>/i, tag =>
    tag.replace(/ ([a-z][\w+.-]*):(?=[ ;"])/g, (all, scheme) =>
      ownSchemes.has(scheme) ? ` https://*.${scheme}.devshell` : all,
    ),
  )
}

export function fromPageUrl(url: string): string {
  const [, host, scheme, path = ''] =
    /^https:\/\/(?:([^/]+)\.)?([^./]+)\.devshell(\/.*)?$/s.exec(url) ?? []
  if (!scheme) return url
  return host ? `${scheme}://${host}${path}` : `${scheme}:${path.slice(1)}`
}

function addScheme(scheme: string) {
  if (!KNOWN_TO_CHROMIUM.includes(scheme)) ownSchemes.add(scheme)
}
