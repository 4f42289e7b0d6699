/**
 * What reaches the layer from inside a page: the messages of its preload scripts, its console, and
 * its questions.
 */
import { Script } from 'node:vm'
import type { ContextMenuParams, WebContents } from 'electron'
import { createAppEvent } from '../app/app-event.ts'
import type { FrameDocument, Frames } from '../page/frames.ts'
import type { Page, PageHandlers } from '../page/page.ts'
import { askListeners, invokeHandler, tellListeners } from './ipc.ts'
import { createAnswering } from './page-scripts.ts'
import { fromText } from './wire.ts'

interface MessagesOptions {
  page: Page
  frames: Frames
  contents: WebContents
  tell: (name: string, ...args: unknown[]) => void
  /** Whether a page gets the window that it wants to open. */
  mayOpen: (url: string, name: string, features: string, document: FrameDocument) => boolean
  setTitle: (title: string) => void
  close: () => void
}

// biome-ignore lint/suspicious/noExplicitAny: each kind of message has its own arguments
type Receiver = (document: FrameDocument, ...args: any[]) => unknown

const CONSOLE_LEVELS: Record<string, string> = {
  warning: 'warning',
  error: 'error',
  assert: 'error',
  debug: 'debug',
  verbose: 'debug',
}

export function createPageMessages({ page, frames, contents, tell, ...act }: MessagesOptions) {
  const answer = createAnswering(page)
  const read = (document: FrameDocument, channel: string, args: string) => ({
    sender: contents,
    document,
    channel,
    args: fromText(args) as unknown[],
  })

  /** By the names that preload-world.ts uses. */
  const receivers: Record<string, Receiver> = {
    send: (document, channel, args) => tellListeners(read(document, channel, args)),
    async invoke(document, channel, args, call) {
      const settle = (value: string | null, error = '') =>
        frames.callPreload(document, 'settle', call, value, error)
      await invokeHandler(read(document, channel, args)).then(settle, error =>
        settle(null, error.message),
      )
    },
    async ask(document, id, kind, ...args) {
      answer(id, JSON.stringify(await questions[kind]!(document, ...args)))
    },
    compile(_document, id, text) {
      try {
        new Script(`(${text})`)
        answer(id, `(${text})`)
      } catch (error) {
        answer(id, `() => { throw new SyntaxError(${JSON.stringify(String(error))}) }`)
      }
    },

    title: (_document, title) => act.setTitle(title),
    close: () => act.close(),
    'context menu': (document, params: Partial<ContextMenuParams>) =>
      tell('context-menu', createAppEvent(), {
        ...params,
        frame: document.webFrame,
        frameURL: document.url,
        pageURL: contents.getURL(),
      }),
    'preload error'(_document, file, error) {
      console.error(`Unable to load preload script: ${file}`, fromText(error))
      tell('preload-error', createAppEvent(), file, fromText(error))
    },
  }

  const questions: Record<string, Receiver> = {
    send: (document, channel, args) => askListeners(read(document, channel, args)),
    'may open': (document, url, name, features) => act.mayOpen(url, name, features, document),
  }

  function tellConsole(level: string, message: string, at: Place, document?: FrameDocument) {
    const details = {
      level: CONSOLE_LEVELS[level] ?? 'info',
      message,
      lineNumber: (at.lineNumber ?? -1) + 1,
      sourceId: at.url ?? '',
      frame: (document ?? frames.main.document).webFrame,
    }
    tell('console-message', Object.assign(createAppEvent(), details))
  }

  const handlers: PageHandlers = {
    'Runtime.bindingCalled'({ payload, executionContextId }) {
      const [kind, ...args] = JSON.parse(payload)
      const document = frames.byContext(executionContextId)
      if (document) void receivers[kind]!(document, ...args)
    },
    'Runtime.consoleAPICalled'({ type, args, executionContextId, stackTrace }) {
      const text = args.map(describeValue).join(' ')
      tellConsole(type, text, stackTrace?.callFrames[0] ?? {}, frames.byContext(executionContextId))
    },
    'Runtime.exceptionThrown'({ exceptionDetails: details }) {
      const text = `${details.text} ${details.exception?.description ?? ''}`
      tellConsole('error', text, details, frames.byContext(details.executionContextId))
    },
    'Log.entryAdded': ({ entry }) => tellConsole(entry.level, entry.text, entry),

    async 'Debugger.paused'({ callFrames: [{ functionName, callFrameId }] }) {
      if (functionName !== 'getPathForFile') return // the client's debugger
      await answerFilePath(callFrameId)
      page.order('Debugger.resume')
    },
  }

  async function answerFilePath(callFrameId: string) {
    const evaluate = (expression: string) =>
      page.send('Debugger.evaluateOnCallFrame', { callFrameId, expression })
    const { result } = await evaluate('question.file')
    const { path } = await page.send('DOM.getFileInfo', { objectId: result.objectId })
    await evaluate(`question.path = ${JSON.stringify(path)}`)
  }

  return handlers
}

interface Place {
  url?: string
  lineNumber?: number
}

function describeValue(value: { value?: unknown; description?: string; type: string }): string {
  return String(value.value ?? value.description ?? value.type)
}
