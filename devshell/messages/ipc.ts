/** The main process's end of the messages from pages. */
import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'
import { createAppEvent } from '../app/app-event.ts'
import { emit } from '../emit.ts'
import type { FrameDocument } from '../page/frames.ts'
import { withClearGaps, withEvents } from '../unavailable.ts'
import { toText } from './wire.ts'

interface PageMessage {
  sender: WebContents
  document: FrameDocument
  channel: string
  args: unknown[]
}

type Handler = Parameters<IpcMain['handle']>[1]

const handlers = new Map<string, Handler>()

export const ipcMain = withClearGaps(
  'ipcMain',
  withEvents({
    handle(channel, handler) {
      if (handlers.has(channel))
        throw new Error(`Attempted to register a second handler for '${channel}'`)
      handlers.set(channel, handler)
    },
    handleOnce(channel, handler) {
      ipcMain.handle(channel, (event, ...args) => {
        handlers.delete(channel)
        return handler(event, ...args)
      })
    },
    removeHandler: channel => void handlers.delete(channel),
  } satisfies Partial<IpcMain>),
) as unknown as IpcMain

/** The answer as text; it fails with what the page's `invoke` is to fail with. */
export async function invokeHandler({ channel, args, ...from }: PageMessage): Promise<string> {
  try {
    const handler = handlers.get(channel)
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    return toText(await handler(describeSender(from) as unknown as IpcMainInvokeEvent, ...args))
  } catch (error) {
    console.error(`Error occurred in handler for '${channel}':`, error)
    throw new Error(`Error invoking remote method '${channel}': ${error}`)
  }
}

export function tellListeners({ channel, args, ...from }: PageMessage): void {
  emit(ipcMain, channel, describeSender(from), ...args)
}

/**
 * The page waits until a listener has set the event's `returnValue`, at once or later; it comes as
 * text.
 */
export function askListeners({ channel, args, ...from }: PageMessage): Promise<string> {
  return new Promise(resolve => {
    const answer = (value: unknown) => resolve(toText(value))
    const event = Object.defineProperty(describeSender(from), 'returnValue', { set: answer })
    if (!emit(ipcMain, channel, event, ...args)) answer(undefined)
  })
}

function describeSender({ sender, document }: Pick<PageMessage, 'sender' | 'document'>) {
  const { processId, routingId, webFrame } = document
  const event = {
    type: 'frame',
    sender,
    get senderFrame() {
      return document.isGone ? null : webFrame
    },
    processId,
    frameId: routingId,
    ports: [],
    reply(channel, ...args) {
      if (!document.isGone) webFrame.send(channel, ...args)
    },
  } satisfies Partial<IpcMainEvent>
  return Object.defineProperties(createAppEvent(), Object.getOwnPropertyDescriptors(event))
}
