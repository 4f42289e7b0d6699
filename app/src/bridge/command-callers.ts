/** Tests for `onlyFor`: which pages may call a restricted command. A child frame never may. */
import { isSameFrame, topFrame } from '../lib/frames'
import { type CommandCall, failure } from './app-commands'
import {
  isDesktopAuthWorkVmUrl,
  isDesktopBootstrapEntryUrl,
  isDesktopWorkVmUrl,
} from './workspace-pages'

export const PERMISSION_DENIED = failure('PERMISSION_DENIED')

export const isEntryTop = topPageOn(isDesktopBootstrapEntryUrl)
export const isWorkVmTop = topPageOn(isDesktopWorkVmUrl)
export const isEntryOrWorkVmTop = topPageOn(isDesktopBootstrapEntryUrl, isDesktopWorkVmUrl)
export const isEntryOrAuthWorkVmTop = topPageOn(isDesktopBootstrapEntryUrl, isDesktopAuthWorkVmUrl)

/** The window's own page: neither a frame in it nor the page of a view above it. */
export function isTopLevelCaller({ window, sender }: CommandCall): boolean {
  return !!window && !window.isDestroyed() && isSameFrame(topFrame(window.webContents), sender)
}

function topPageOn(...addressTests: ((url: string) => boolean)[]) {
  return (call: CommandCall) =>
    isTopLevelCaller(call) && addressTests.some(passes => passes(call.sender.url))
}
