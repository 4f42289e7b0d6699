/** The one way to answer pages: whoever registers a handler must say who may use it and what everybody else gets. */
import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'
import { errorMessage } from './coded-error'
import { type FrameSnapshot, readFrameSnapshot } from './frames'
import type { NoticeChannel, QueryChannel, RequestChannel, Unchecked } from './messages'

export interface Sender extends FrameSnapshot {
  contents: WebContents
}

/** Judges the frame that really sent a message, never what the message says. Returns who is asking, or null. */
export type Check<Who extends object> = (sender: Sender) => Who | null
type AsyncCheck<Who extends object> = (sender: Sender) => Who | null | Promise<Who | null>

type Handler<Payload, Who, Answer> = (payload: Unchecked<Payload>, who: Who) => Answer
type Stop = () => void

/** The check for handlers that need to know no more than the sender itself. */
export function senderIf(mayUse: (sender: Sender) => boolean): Check<Sender> {
  return sender => (mayUse(sender) ? sender : null)
}

export function createMessageHandlers(
  ipcMain: Pick<IpcMain, 'handle' | 'removeHandler' | 'on' | 'off'>,
) {
  return {
    /** Answers a request. A refused sender gets `refused` and no handler runs. */
    answer<Payload, Answer, Who extends object>(
      channel: RequestChannel<Payload, Answer>,
      check: AsyncCheck<Who>,
      refused: NoInfer<Answer>,
      handler: Handler<Payload, Who, NoInfer<Answer> | Promise<NoInfer<Answer>>>,
    ): Stop {
      ipcMain.handle(channel.name, (event, payload) => {
        const serve = (who: Who | null) => (who ? handler(readable(payload), who) : refused)
        const who = identify(event, check)
        // After a synchronous check the handler runs in the same step, so the frame is still the one checked.
        return who instanceof Promise ? who.then(serve) : serve(who)
      })
      return () => ipcMain.removeHandler(channel.name)
    },

    /** Answers a page that is blocked meanwhile: from memory, or from one small read. */
    answerNow<Payload, Answer, Who extends object>(
      channel: QueryChannel<Payload, Answer>,
      check: Check<Who>,
      refused: NoInfer<Answer>,
      handler: Handler<Payload, Who, NoInfer<Answer>>,
    ): Stop {
      return replyNow(channel, refused, (event, payload) => {
        const who = identify(event, check)
        return who ? handler(readable(payload), who) : refused
      })
    },

    /**
     * Answers a bridge script that asks while its document is still arriving: its frame then has the address of the document
     * before, or none. So the window alone decides, and every page that it shows gets the answer.
     */
    answerWindowNow<Answer>(
      channel: QueryChannel<void, Answer>,
      refused: NoInfer<Answer>,
      handler: (contents: WebContents) => NoInfer<Answer>,
    ): Stop {
      return replyNow(channel, refused, ({ sender }) => handler(sender))
    },

    /** Takes a notice; one from a refused sender is dropped. */
    listen<Payload, Who extends object>(
      channel: NoticeChannel<Payload>,
      check: Check<Who>,
      handler: Handler<Payload, Who, void>,
    ): Stop {
      return listenTo(channel.name, (event, payload) => {
        const who = identify(event, check)
        if (who) handler(readable(payload), who)
      })
    },
  }

  function replyNow<Answer>(
    { name }: { name: string },
    refused: Answer,
    find: (event: IpcMainEvent, payload: unknown) => Answer,
  ): Stop {
    return listenTo(name, (event, payload) => {
      let answer = refused
      try {
        answer = find(event, payload)
      } finally {
        event.returnValue = answer // also when the handler fails: the page must never wait for ever
      }
    })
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

function identify<Who>(event: IpcMainEvent | IpcMainInvokeEvent, check: (sender: Sender) => Who) {
  const sender = readSender(event)
  return sender ? check(sender) : null
}

function readSender(event: IpcMainEvent | IpcMainInvokeEvent): Sender | undefined {
  try {
    const snapshot = readFrameSnapshot(event.senderFrame)
    if (!snapshot || isSandboxed(snapshot)) return
    return { ...snapshot, contents: event.sender }
  } catch {
    return // Electron can throw here for a frame that has navigated away
  }
}

/**
 * Every check judges a frame by its address, but a sandboxed frame shows somebody else's page there. A document of the
 * web has either its address's own origin or, like that frame, none.
 */
function isSandboxed({ url, frame }: FrameSnapshot): boolean {
  return /^https?:/.test(url) && frame.origin === 'null'
}

/** A missing payload reads as an empty record, so that a handler can always look at its fields. */
function readable<Payload>(payload: unknown) {
  return (payload ?? {}) as Unchecked<Payload>
}
