/** The one way to answer pages: whoever registers a handler must say who may use it and what everybody else gets. */
import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'
import { errorMessage } from './coded-error'
import { type FrameSnapshot, readFrameSnapshot } from './frames'
import type { NoticeChannel, QueryChannel, RequestChannel } from './messages'

export interface Sender extends FrameSnapshot {
  contents: WebContents
}

/** Judges the frame that really sent the message, never what the message says. */
export type SenderCheck = (sender: Sender) => boolean

type Stop = () => void

export function createMessageHandlers(
  ipcMain: Pick<IpcMain, 'handle' | 'removeHandler' | 'on' | 'off'>,
) {
  return {
    /** Answers a request. A refused sender gets `refused` and no handler runs. */
    answer<Payload, Answer>(
      channel: RequestChannel<Payload, Answer>,
      mayUse: SenderCheck,
      refused: Answer,
      handler: (payload: Payload, sender: Sender) => Answer | Promise<Answer>,
    ): Stop {
      ipcMain.handle(channel.name, (event, payload: Payload) => {
        const sender = allowedSender(event, mayUse)
        return sender ? handler(payload, sender) : refused
      })
      return () => ipcMain.removeHandler(channel.name)
    },

    /** Answers a page that stands still meanwhile: from memory, or from one small read. */
    answerNow<Payload, Answer>(
      channel: QueryChannel<Payload, Answer>,
      mayUse: SenderCheck,
      refused: Answer,
      handler: (payload: Payload, sender: Sender) => Answer,
    ): Stop {
      return listenTo(channel.name, (event, payload) => {
        let answer = refused
        try {
          const sender = allowedSender(event, mayUse)
          if (sender) answer = handler(payload as Payload, sender)
        } finally {
          event.returnValue = answer // also when the handler fails: the page must never wait for ever
        }
      })
    },

    /** Takes a notice; one from a refused sender is dropped. */
    listen<Payload>(
      channel: NoticeChannel<Payload>,
      mayUse: SenderCheck,
      handler: (payload: Payload, sender: Sender) => void,
    ): Stop {
      return listenTo(channel.name, (event, payload) => {
        const sender = allowedSender(event, mayUse)
        if (sender) handler(payload as Payload, sender)
      })
    },
  }

  /** A failing handler costs its own message, not the client. */
  function listenTo(name: string, handler: (event: IpcMainEvent, payload: unknown) => void): Stop {
    const listener = (event: IpcMainEvent, payload: unknown) => {
      try {
        handler(event, payload)
      } catch (error) {
        console.error(`[messages] ${name} failed: ${errorMessage(error)}`)
      }
    }
    ipcMain.on(name, listener)
    return () => ipcMain.off(name, listener)
  }
}

export type MessageHandlers = ReturnType<typeof createMessageHandlers>

function allowedSender(event: IpcMainEvent | IpcMainInvokeEvent, mayUse: SenderCheck) {
  const snapshot = readFrameSnapshot(event.senderFrame)
  const sender = snapshot && { ...snapshot, contents: event.sender }
  return sender && mayUse(sender) ? sender : undefined
}
