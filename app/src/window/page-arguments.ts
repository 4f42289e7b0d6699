/**
 * What a window's bridge script must know before its page runs, such as the token of the window's requests. Electron's
 * `additionalArguments` won't do: they belong to the page's process, and when there are many, Chromium puts a new window
 * into the process of an earlier one.
 */
import type { WebContents } from 'electron'
import type { MessageHandlers } from '../lib/message-handlers'
import { query } from '../lib/messages'

export const PAGE_ARGUMENTS = query<void, string[]>('window:page-arguments')

export type GivePageArguments = ReturnType<typeof createPageArguments>

/** Returns how to give a window its arguments, which has to happen before it loads its page. */
export function createPageArguments(handlers: Pick<MessageHandlers, 'answerWindowNow'>) {
  const given = new WeakMap<WebContents, string[]>()
  handlers.answerWindowNow(PAGE_ARGUMENTS, [], contents => given.get(contents) ?? [])
  return ({ webContents }: { webContents: WebContents }, list: string[]) =>
    void given.set(webContents, list)
}
