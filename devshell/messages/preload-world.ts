/**
 * The renderer half of the shell, in the world of the preload scripts: what they get for `electron`, and the page's end
 * of all messages. Sent into every frame as text: it uses nothing from outside but its argument.
 */
import type { IpcRendererEvent } from 'electron'
import type { nameGaps } from '../shell-object.ts'
import type { createBridge } from './page-world.ts'
import type { createWire } from './wire.ts'

interface PreloadWorldOptions {
  createBridge: typeof createBridge
  createWire: typeof createWire
  nameGaps: typeof nameGaps
  greeting: string
  /** Blocks until the layer gives the answer to the question with this id. */
  waitFor: (id: string) => unknown
  process: object
  /** Whether the preload scripts run in child frames too. */
  inSubFrames: boolean
}

type Listener = (event: IpcRendererEvent, ...args: unknown[]) => void
type PreloadScript = (...scope: unknown[]) => void

/** What it returns is `devshell` in that world, for the main process and for the wrappers of the preload scripts. */
export function preloadWorld(options: PreloadWorldOptions) {
  const isTop = window === window.top
  // The blank page of a new window would share its worlds with the page to come, and keep this from
  // running there.
  if (opener && isTop && document.URL === 'about:blank') {
    document.open()
    document.close()
  }

  const { nameGaps } = options
  const { toText, fromText } = options.createWire()
  const { devshellTell } = window as unknown as { devshellTell(text: string): void }

  /** Each kind of message has its place in page-messages.ts. */
  const tell = (kind: string, ...args: unknown[]) => devshellTell(JSON.stringify([kind, ...args]))

  /** Blocks the page meanwhile, as in the shell. */
  function ask(kind: string, ...args: unknown[]): unknown {
    const id = String(Math.random())
    tell(kind, id, ...args)
    return options.waitFor(id)
  }

  const node = new EventTarget()
  dispatchEvent(new MouseEvent(options.greeting, { relatedTarget: node }))
  const toPage = options.createBridge({
    node,
    from: 'preload',
    to: 'page',
    serve: (kind, ...args) => (kind === 'close' ? tell('close') : ask('mayOpen', ...args)),
  })

  let listeners: { channel: string; listener: Listener }[] = []
  const styles = new Map<string, CSSStyleSheet>()
  const replies = new Map<number, PromiseWithResolvers<unknown>>()
  let lastCall = 0

  function on(channel: string, listener: Listener) {
    listeners = [...listeners, { channel, listener }]
    return ipcRenderer
  }

  function off(channel: string, listener: Listener) {
    listeners = listeners.filter(each => each.channel !== channel || each.listener !== listener)
    return ipcRenderer
  }

  const ipcRenderer: object = nameGaps('ipcRenderer', {
    on,
    off,
    removeListener: off,
    send: (channel: string, ...args: unknown[]) => tell('send', channel, toText(args)),
    sendSync: (channel: string, ...args: unknown[]) =>
      fromText(ask('sendSync', channel, toText(args)) as string),
    invoke(channel: string, ...args: unknown[]) {
      const reply = Promise.withResolvers<unknown>()
      replies.set(++lastCall, reply)
      tell('invoke', lastCall, channel, toText(args))
      return reply.promise
    },
  })

  const electron = nameGaps('electron', {
    ipcRenderer,
    contextBridge: nameGaps('contextBridge', {
      exposeInMainWorld: (name: string, api: unknown) => void toPage('expose', name, api),
      executeInMainWorld({ func, args = [] }: { func: unknown; args?: unknown[] }) {
        const id = String(Math.random())
        tell('compile', id, String(func)) // the page's security policy may forbid to do that here
        return toPage('run', id, args)
      },
    }),
    webUtils: nameGaps('webUtils', { getPathForFile }),
  })

  /** Only the layer knows the path. It looks at the variables here while the page is paused. */
  function getPathForFile(file: File): string {
    const question = { file, path: '' }
    // biome-ignore lint/suspicious/noDebugger: the pause is the point
    debugger
    return question.path
  }

  function watchTitle() {
    let last = ''
    const tellTitle = () => {
      if (document.title === last) return
      last = document.title
      tell('title', last)
    }
    const everything = { subtree: true, childList: true, characterData: true }
    new MutationObserver(tellTitle).observe(document, everything)
  }

  function tellContextMenu(event: MouseEvent) {
    if (event.defaultPrevented) return
    event.preventDefault() // Chromium would open a menu of its own
    const target = event.composedPath()[0] as HTMLElement
    const link = target.closest<HTMLAnchorElement>('a[href]')
    const isEditable = target.isContentEditable || target.matches('input, textarea')
    const selectionText = String(getSelection())
    tell('contextMenu', {
      x: event.clientX,
      y: event.clientY,
      linkURL: link?.href ?? '',
      linkText: link?.textContent ?? '',
      srcURL: (target as HTMLImageElement).currentSrc ?? '',
      mediaType: target.matches('img') ? 'image' : 'none',
      isEditable,
      selectionText,
      editFlags: {
        canCut: isEditable && selectionText !== '',
        canCopy: selectionText !== '',
        canPaste: isEditable,
        canSelectAll: true,
      },
    })
  }

  // Added while the event is under way, it is the last listener: after every one of the page.
  const waitForMenu = () => addEventListener('contextmenu', tellContextMenu, { once: true })
  addEventListener('contextmenu', waitForMenu, { capture: true })
  if (isTop) watchTitle()

  return {
    run(file: string, script: PreloadScript) {
      if (!isTop && !options.inSubFrames) return
      const module = { exports: {} }
      const process = nameGaps('process', { ...options.process, isMainFrame: isTop })
      const require = (name: string) => {
        if (/^electron(\/renderer)?$/.test(name)) return electron
        throw new Error(`not available in devshell: require('${name}') in a preload script`)
      }
      try {
        script(require, module, module.exports, process, window)
      } catch (error) {
        tell('preloadError', file, toText(error))
      }
    },

    receive(channel: string, args: string) {
      const event = { sender: ipcRenderer, ports: [] } as unknown as IpcRendererEvent
      try {
        for (const each of listeners)
          if (each.channel === channel) each.listener(event, ...(fromText(args) as unknown[]))
      } catch (error) {
        reportError(error)
      }
    },

    addStyle(key: string, text: string) {
      const style = new CSSStyleSheet()
      style.replaceSync(text)
      styles.set(key, style)
      document.adoptedStyleSheets.push(style) // which no security policy forbids
    },
    removeStyle(key: string) {
      const kept = document.adoptedStyleSheets.filter(style => style !== styles.get(key))
      document.adoptedStyleSheets = kept
    },

    settle(call: number, value: string | null, error: string) {
      const reply = replies.get(call)
      replies.delete(call)
      if (value === null) reply?.reject(new Error(error))
      else reply?.resolve(fromText(value))
    },
  }
}
