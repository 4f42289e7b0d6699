/** What the address of a quick-chat page says, and which changes of it leave the page what it was. */
import type { QuickChatSurface } from '../records'

const SURFACE_KEY = 'orvodesk_surface'
const WORK_SURFACE = 'floating_work'
/** The page adds these by itself once it has begun a conversation about an image. */
const IMAGE_ROUTE_KEYS = ['sid', 'session']

export const originOf = (url: string) => URL.parse(url)?.origin

export function surfaceOf(url: string): QuickChatSurface {
  return URL.parse(url)?.searchParams.get(SURFACE_KEY) === WORK_SURFACE
    ? WORK_SURFACE
    : 'floating_qa'
}

/** A text that is no address stays as it is. */
export function withWorkSurfaceFlag(text: string): string {
  const url = URL.parse(text)
  url?.searchParams.set(SURFACE_KEY, WORK_SURFACE)
  return url?.href ?? text
}

export function isExpectedImageInPageNavigation(entryUrl: string, targetUrl: string): boolean {
  const entry = URL.parse(entryUrl)
  const target = URL.parse(targetUrl)
  if (!entry || !target) return false
  const surfaces = target.searchParams.getAll(SURFACE_KEY)
  return (
    entry.origin === target.origin &&
    entry.hash === target.hash &&
    [entry.pathname, entry.pathname.replace(/\/chat\/?$/, '/')].includes(target.pathname) &&
    surfaces.length === 1 &&
    surfaces[0] === WORK_SURFACE &&
    IMAGE_ROUTE_KEYS.every(key => target.searchParams.getAll(key).length <= 1) &&
    fixedRouteOf(entry) === fixedRouteOf(target)
  )
}

function fixedRouteOf({ searchParams }: URL): string {
  const fixed = [...searchParams].filter(([key]) => !IMAGE_ROUTE_KEYS.includes(key))
  return fixed
    .map(pair => JSON.stringify(pair))
    .sort()
    .join()
}
