/** Electron's `webContents` module, and the operations on a page that only devshell itself may use. */
import type { WebContents, WebFrameMain, WebPreferences } from 'electron'
import { shellObject } from '../shell-object.ts'
import type { createElements } from './elements.ts'
import type { createInput } from './input.ts'
import type { PageSurface } from './page-surface.ts'

interface ContentsControl {
  surface: PageSurface
  input: ReturnType<typeof createInput>
  elements: ReturnType<typeof createElements>
  /** A view takes a popup's page over, with the view's preferences: without any, the page loses its preload script. */
  adopt(preferences?: WebPreferences): void
  /** Whether the user could see the page if nothing lay above it. */
  setInSight(isInSight: boolean): void
  /** Resolves with whether the page let itself be closed. */
  requestClose(): Promise<boolean>
  destroy(): void
}

const all = new Set<WebContents>()
const controls = new WeakMap<WebContents, ContentsControl>()
let focused: WebContents | undefined

export const webContents = shellObject<typeof import('electron').webContents>('webContents', {
  getAllWebContents: () => [...all],
  getFocusedWebContents: () => focused ?? null,
  fromId: (wanted: number) => [...all].find(({ id }) => id === wanted),
  fromFrame: (frame: WebFrameMain) => [...all].find(({ mainFrame }) => mainFrame === frame.top),
})

export const webFrameMain = shellObject<typeof import('electron').webFrameMain>('webFrameMain', {
  fromId: (processId: number, routingId: number) =>
    [...all]
      .flatMap(({ mainFrame }) => mainFrame.framesInSubtree)
      .find(frame => frame.processId === processId && frame.routingId === routingId),
})

export const controlOf = (contents: WebContents): ContentsControl => controls.get(contents)!

export function addContents(contents: WebContents, control: ContentsControl): void {
  all.add(contents)
  controls.set(contents, control)
}

export function removeContents(contents: WebContents): void {
  all.delete(contents)
  if (focused === contents) focused = undefined
}

export function focusContents(contents: WebContents | undefined): void {
  if (focused === contents) return
  focused?.emit('blur')
  focused = contents
  focused?.emit('focus')
}
