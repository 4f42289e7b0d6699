/** Says which file a picked picture or video shows. */
import { animationSource } from 'lattice/host'
import type { VideoAnnotationMedia } from '../../shared/videoEdit'

type Media = HTMLImageElement | HTMLVideoElement

export const isMedia = (node: Element | null): node is Media =>
  node instanceof HTMLImageElement || node instanceof HTMLVideoElement

/**
 * Resolves to undefined when the source is empty or lies outside the page's own folder.
 */
export async function selectedMedia(node: Media): Promise<VideoAnnotationMedia | undefined> {
  const kind: Pick<VideoAnnotationMedia, 'kind' | 'sourceTimeSeconds'> =
    node instanceof HTMLVideoElement
      ? { kind: 'video', sourceTimeSeconds: node.currentTime }
      : { kind: 'image' }
  const source = animationSource(node) || node.currentSrc || node.src
  if (source.startsWith('data:')) return { ...kind, sha256: await hashOf(source) }
  // An empty source must not reach new URL, which would resolve it to the page's own address and
  // name the page as the media.
  const path = source && pathInPage(new URL(source, location.href))
  return path ? { ...kind, path } : undefined
}

/**
 * Hashes the decoded bytes, not the address, so the same content gives the same 64 hex digits
 * whether written as base64 or percent-encoded.
 */
async function hashOf(address: string): Promise<string> {
  const comma = address.indexOf(',')
  const body = address.slice(comma + 1)
  const bytes = address.slice(0, comma).endsWith(';base64')
    ? Uint8Array.from(atob(body), letter => letter.charCodeAt(0))
    : new TextEncoder().encode(decodeURIComponent(body))
  const hash = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
  // Without the padding a byte of 10 would give 'a' instead of '0a'.
  return [...hash].map(byte => byte.toString(16).padStart(2, '0')).join('')
}

/** The desktop serves the project's files at the root, the standalone host in a folder of each project. */
function pathInPage({ protocol, host, pathname }: URL): string | undefined {
  // '/a/index.html' leaves '/a/', so '/a/clips/my%20film.mp4' gives 'clips/my film.mp4'.
  const folder = location.pathname.replace(/[^/]*$/, '')
  const isOwn = protocol === location.protocol && host === location.host
  if (isOwn && pathname.startsWith(folder)) return decodeURIComponent(pathname.slice(folder.length))
}
