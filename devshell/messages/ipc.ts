/** The main process's end of the messages from pages. What goes back to a page is text, see wire.ts. */
import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'
import type { FrameDocument } from '../page/frames.ts'
import { toPageUrl } from '../session/protocols.ts'
import { createEvent, emit, shellObject } from '../shell-object.ts'
import { type Message, toMessage, toText } from './wire.ts'

interface Call {
  sender: WebContents
  document: FrameDocument
  channel: string
  args: unknown[]
}

const handlers = new Map<string, Parameters<IpcMain['handle']>[1]>()

export const ipcMain = shellObject<IpcMain>('ipcMain', {
  handle(channel, handler) {
    if (handlers.has(channel))
      throw new Error(`Attempted to register a second handler for '${channel}'`)
    handlers.set(channel, handler)
  },
  removeHandler: channel => void handlers.delete(channel),
})

/** Returns what the page's `invoke` resolves or rejects with, as a value or an error. */
export async function invokeHandler({ channel, args, ...from }: Call): Promise<Message> {
  try {
    const handler = handlers.get(channel)
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    const answer = await handler(createMessageEvent(from) as IpcMainInvokeEvent, ...args)
    return toMessage({ value: answer }, toPageUrl) // the page may load the address in a frame
  } catch (error) {
    console.error(`Error occurred in handler for '${channel}':`, error)
    return toMessage({ error: `Error invoking remote method '${channel}': ${error}` })
  }
}

export function tellListeners({ channel, args, ...from }: Call): void {
  const event = createMessageEvent(from)
  emit(from.sender, 'ipc-message', event, channel, ...args)
  emit(ipcMain, channel, event, ...args)
}

/** The page stays blocked until a listener sets the event's `returnValue`, at once or later. */
export function askListeners({ channel, args, ...from }: Call): Promise<string> {
  return new Promise(resolve => {
    const answer = (value: unknown) => resolve(toText(value))
    const event = Object.defineProperty(createMessageEvent(from), 'returnValue', { set: answer })
    if (!emit(ipcMain, channel, event, ...args)) answer(undefined)
  })
}

function createMessageEvent({ sender, document }: Pick<Call, 'sender' | 'document'>) {
  const { processId, routingId, webFrame } = document
  return createEvent({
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
  } satisfies Partial<IpcMainEvent>) as unknown
}
