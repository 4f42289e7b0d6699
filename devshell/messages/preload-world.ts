/**
 * Electron's renderer half, in the isolated world of the preload script: what the script gets for `electron`, and the
 * page's end of all messages. Sent into every frame as text, so it uses nothing from outside but its argument.
 */
import type { IpcRendererEvent } from 'electron'
import type { nameGaps } from '../shell-object.ts'
import type { createNodeModules } from './node-modules.ts'
import type { createBridge } from './page-world.ts'
import type { createWire } from './wire.ts'

interface PreloadWorldOptions {
  createBridge: typeof createBridge
  createWire: typeof createWire
  nameGaps: typeof nameGaps
  greeting: string
  /** Blocks until the main process replies to the question with this id. */
  waitFor: (id: string) => unknown
  process: { workingFolder: string }
  /** Missing in a sandboxed page. */
  createNode?: (main: object, process: object) => ReturnType<typeof createNodeModules>
  /** Whether the preload scripts run in child frames too. */
  inSubFrames: boolean
}

type Listener = (event: IpcRendererEvent, ...args: unknown[]) => void
type PreloadScript = (...scope: unknown[]) => void

/** The result becomes the global `devshell` of that world, which the main process and the script's wrapper call. */
export function preloadWorld(options: PreloadWorldOptions) {
  const isTop = window === window.top
  // The empty page that a popup has before its first document; others still load when their scripts start.
  const isEmptyPopup = opener && isTop && document.readyState === 'complete'
  // That document would inherit the worlds of the empty page, and this function would not run for it.
  if (isEmptyPopup) {
    document.open()
    document.close()
  }

  const { nameGaps, createWire } = options
  const { toText, fromText } = createWire()
  const { devshellTell } = window as unknown as { devshellTell(text: string): void }

  /** page-messages.ts has a receiver for each kind of message. */
  const tell = (kind: string, ...args: unknown[]) => devshellTell(JSON.stringify([kind, ...args]))

  /** Blocks the page until the reply is there, like Electron's synchronous messages. */
  function ask(kind: string, ...args: unknown[]): unknown {
    const id = String(Math.random())
    tell(kind, id, ...args)
    return options.waitFor(id)
  }

  function request(kind: string, name: string, args: unknown[]): Promise<unknown> {
    const message = toMessage(args) // throws before anything waits for a reply
    const reply = Promise.withResolvers<unknown>()
    replies.set(++lastCall, reply)
    tell(kind, lastCall, name, message)
    return reply.promise
  }

  /**
   * The main process fetches large values as a Blob, see large-values.ts. The page goes on meanwhile: one that is paused
   * drops what the user types.
   */
  function toMessage(value: unknown) {
    const bytes: Uint8Array<ArrayBuffer>[] = []
    const text = createWire(bytes).toText(value)
    if (!bytes.length) return { text }
    blobs.set(++lastBlob, new Blob(bytes))
    return { text, sizes: bytes.map(({ length }) => length), blob: lastBlob }
  }

  /**
   * Handles what the main process sends in its order, also what comes behind large values. For those it returns the file
   * input into which the main process puts them.
   */
  function take(text: string, largeValues: number | undefined, handle: (value: unknown) => void) {
    const input = largeValues ? createFileInput() : undefined
    taken = taken
      .then(async () => handle(createWire(await input?.bytes).fromText(text)))
      .catch(reportError)
    return input
  }

  function createFileInput() {
    const input = document.createElement('input')
    const { promise: bytes, resolve } = Promise.withResolvers<Uint8Array[]>()
    /** Called by the main process: a page that `getPathForFile` pauses gets no events. */
    const read = () => {
      resolve(Promise.all([...input.files!].map(file => file.bytes())))
      return bytes
    }
    return Object.assign(input, { type: 'file', multiple: true, bytes, read })
  }

  const node = new EventTarget()
  dispatchEvent(new MouseEvent(options.greeting, { relatedTarget: node }))
  const toPage = options.createBridge({
    node,
    from: 'preload',
    to: 'page',
    serve: (kind, ...args) => (kind === 'close' ? tell('close') : ask(kind as string, ...args)),
  })

  let listeners: { channel: string; listener: Listener }[] = []
  const styles = new Map<string, CSSStyleSheet>()
  const replies = new Map<number, PromiseWithResolvers<unknown>>()
  const blobs = new Map<number, Blob>()
  let lastCall = 0
  let lastBlob = 0
  let taken = Promise.resolve()

  function on(channel: string, listener: Listener) {
    listeners = [...listeners, { channel, listener }]
    return ipcRenderer
  }

  function off(channel: string, listener: Listener) {
    listeners = listeners.filter(each => each.channel !== channel || each.listener !== listener)
    return ipcRenderer
  }

  function once(channel: string, listener: Listener) {
    return on(channel, function first(...args) {
      off(channel, first)
      listener(...args)
    })
  }

  const ipcRenderer: object = nameGaps('ipcRenderer', {
    on,
    once,
    off,
    removeListener: off,
    send: (channel: string, ...args: unknown[]) => tell('send', channel, toMessage(args)),
    sendSync: (channel: string, ...args: unknown[]) =>
      fromText(ask('sendSync', channel, { text: toText(args) }) as string),
    async invoke(channel: string, ...args: unknown[]) {
      const answer = (await request('invoke', channel, args)) as { value?: unknown; error?: string }
      if (answer.error !== undefined) throw new Error(answer.error)
      return answer.value
    },
  })

  const electron = nameGaps('electron', {
    ipcRenderer,
    contextBridge: nameGaps('contextBridge', {
      exposeInMainWorld: (name: string, api: unknown) => void toPage('expose', name, api),
      executeInMainWorld({ func, args = [] }: { func: unknown; args?: unknown[] }) {
        const id = String(Math.random())
        tell('compile', id, String(func)) // the content security policy may forbid `eval` here
        return toPage('run', id, args)
      },
    }),
    webUtils: nameGaps('webUtils', { getPathForFile }),
  })

  /** Only the main process can learn the path. It reads and sets `question` while the page is paused. */
  function getPathForFile(file: File): string {
    if (!(file instanceof Blob))
      throw new TypeError('getPathForFile expected to receive a File object')
    const question = { file, path: '' }
    // biome-ignore lint/suspicious/noDebugger: the pause is the point
    debugger
    return question.path
  }

  /** What a preload script finds in its scope: Node.js only where the page is not sandboxed. */
  function createScope() {
    const { workingFolder, ...described } = options.process
    const unsandboxed = options.createNode && { cwd: () => workingFolder }
    const process = nameGaps('process', { ...described, ...unsandboxed, isMainFrame: isTop })
    const main = {
      callNow: (name: string, args: unknown[]) =>
        fromText(ask('nodeSync', name, { text: toText(args) }) as string),
      call: (name: string, args: unknown[]) => request('node', name, args),
      evaluate: (expression: string) => ask('compile', expression),
    }
    const modules = options.createNode?.(main, process)
    function require(name: string) {
      if (/^electron(\/renderer)?$/.test(name)) return electron
      if (!modules) throw new Error(`module not found: ${name}`)
      return modules.require(name)
    }
    return { require, process, Buffer: modules?.Buffer }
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

  /** Chromium reports the window that a form opens, but not what the form sends there. */
  function tellForm({ target, formData }: FormDataEvent) {
    const form = target as HTMLFormElement
    if (form.method !== 'post') return
    const url = new URL(form.getAttribute('action') ?? '', document.baseURI).href
    const isEncoded = form.enctype === 'application/x-www-form-urlencoded'
    tell('form', url, isEncoded && String(new URLSearchParams([...formData] as [string, string][])))
  }

  addEventListener('formdata', tellForm)
  // A listener added during the capture phase runs after all of the page's own.
  const waitForMenu = () => addEventListener('contextmenu', tellContextMenu, { once: true })
  addEventListener('contextmenu', waitForMenu, { capture: true })
  if (isTop) watchTitle()

  return {
    run(file: string, script: PreloadScript) {
      if (isEmptyPopup) return
      // A blank child frame gets none even then.
      if (!isTop && (!options.inSubFrames || document.URL === 'about:blank')) return
      const module = { exports: {} }
      const { require, process, Buffer } = createScope()
      try {
        script(require, module, module.exports, process, Buffer, window)
      } catch (error) {
        tell('preloadError', file, { text: toText(error) })
      }
    },

    receive: (channel: string, text: string, largeValues?: number) =>
      take(text, largeValues, args => {
        const event = { sender: ipcRenderer, ports: [] } as unknown as IpcRendererEvent
        for (const each of listeners)
          if (each.channel === channel) each.listener(event, ...(args as unknown[]))
      }),

    settle: (call: number, text: string, largeValues?: number) =>
      take(text, largeValues, answer => {
        replies.get(call)?.resolve(answer)
        replies.delete(call)
      }),

    takeBlob(id: number) {
      const blob = blobs.get(id)
      blobs.delete(id)
      return blob
    },

    addStyle(key: string, text: string) {
      const style = new CSSStyleSheet()
      style.replaceSync(text)
      styles.set(key, style)
      document.adoptedStyleSheets.push(style) // no content security policy forbids these
    },
    removeStyle(key: string) {
      const kept = document.adoptedStyleSheets.filter(style => style !== styles.get(key))
      document.adoptedStyleSheets = kept
    },
  }
}
