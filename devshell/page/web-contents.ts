/** All pages of the client, and what only the window or view that holds one may do with it. */
import type { WebContents } from 'electron'
import { shellObject } from '../shell-object.ts'
import type { PageSurface } from './page-surface.ts'

interface ContentsControl {
  surface: PageSurface
  /** Whether the page let itself be closed. */
  requestClose(): Promise<boolean>
  destroy(): void
}

const all = new Set<WebContents>()
const controls = new WeakMap<WebContents, ContentsControl>()
let focused: WebContents | undefined

export const webContents = shellObject<typeof import('electron').webContents>('webContents', {
  getAllWebContents: () => [...all],
  getFocusedWebContents: () => focused ?? null,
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
