/**
 * A device's workspace opens as the window's own page, as it does when the start goes there directly. The launcher
 * page would show it in a child frame instead, so that frame's first navigation is moved to the top.
 */
import type {
  Event,
  WebContentsWillFrameNavigateEventParams as FrameNavigation,
  WebContents,
} from 'electron'
import { isExcludedPath, isSubpageHost } from '../../interception/page-hosts'

type Page = Pick<WebContents, 'isDestroyed' | 'on' | 'loadURL'>

export interface WorkPageEntryOptions {
  /** The hosts that serve the launcher page; the devices' pages lie directly below them. */
  launcherHosts: readonly string[]
  log?: (line: string) => void
}

export function attachWorkPageEntry(
  page: Page,
  { launcherHosts, log = console.log }: WorkPageEntryOptions,
) {
  page.on('will-frame-navigate', navigation => {
    const url = resolveWorkPageEntry(page, navigation, launcherHosts)
    if (!url) return
    navigation.preventDefault()
    log('[work-page-entry] first work document opens in main frame')
    page.loadURL(url).catch(() => {
      // The network-error page takes over.
    })
  })
}

/** The address that the main frame must load instead, or null if the navigation can stay where it is. */
export function resolveWorkPageEntry(
  page: Pick<Page, 'isDestroyed'>,
  navigation: Event<FrameNavigation>,
  launcherHosts: readonly string[],
): string | null {
  try {
    const { frame, isMainFrame, defaultPrevented } = navigation
    if (page.isDestroyed() || defaultPrevented || isMainFrame || !frame || frame.detached) {
      return null
    }
    const launcher = frame.parent
    if (!launcher || launcher.parent || !isLauncherPage(launcher.url, launcherHosts)) return null
    // If the frame already shows something, moving it would lose drafts and break running requests.
    if (frame.url && frame.url !== 'about:blank') return null

    const target = parseSecureUrl(navigation.url)
    if (!target || !isSubpageHost(target.hostname, launcherHosts)) return null
    if (isExcludedPath(target.pathname)) return null
    target.searchParams.set('vm_target', 'elec')
    return target.href
  } catch {
    return null // a frame went away meanwhile
  }
}

function isLauncherPage(text: string, launcherHosts: readonly string[]): boolean {
  const url = parseSecureUrl(text)
  return (
    !!url && launcherHosts.includes(url.hostname) && url.searchParams.get('vm_target') === 'elec'
  )
}

function parseSecureUrl(text: string): URL | null {
  const url = URL.parse(text)
  return url?.protocol === 'https:' && !url.username && !url.password ? url : null
}
