/** All pages of the client, and what the rest of the layer is told about them. */
import type { WebContents, WebFrameMain } from 'electron'
import type { Chromium } from '../chromium/chromium.ts'
import { withClearGaps } from '../unavailable.ts'
import type { PageSurface } from './page-surface.ts'

export { webFrameMain } from './frames.ts'

/** A request that waits for a decision, whichever page, frame or worker makes it. */
export interface PausedRequest {
  browser: Chromium
  sessionId: string
  requestId: string
  request: {
    url: string
    method: string
    headers: Record<string, string>
    hasPostData?: boolean
  }
  resourceType: string
  webContents: WebContents
  frame: WebFrameMain | undefined
}

/** What only the window or view that holds the contents may do with them. */
interface ContentsControl {
  surface: PageSurface
  /** Whether the page let itself be closed. */
  requestClose(): Promise<boolean>
  destroy(): void
}

const all = new Map<number, WebContents>()
const controls = new WeakMap<WebContents, ContentsControl>()
let focused: WebContents | undefined

export const webContents = withClearGaps('webContents', {
  getAllWebContents: () => [...all.values()],
  fromId: (id: number) => all.get(id),
  fromFrame: (frame: WebFrameMain) =>
    [...all.values()].find(({ mainFrame }) => mainFrame === frame.top),
  getFocusedWebContents: () => focused ?? null,
})

export const controlOf = (contents: WebContents): ContentsControl => controls.get(contents)!

export function addContents(contents: WebContents, control: ContentsControl): void {
  all.set(contents.id, contents)
  controls.set(contents, control)
}

export function removeContents(contents: WebContents): void {
  all.delete(contents.id)
  if (focused === contents) focused = undefined
}

export function focusContents(contents: WebContents | undefined): void {
  if (focused === contents) return
  focused?.emit('blur')
  focused = contents
  focused?.emit('focus')
}
