/**
 * What devshell runs in the page's own world before the page's scripts: the far end of `contextBridge`, `window.open`
 * and `window.close`. Sent there as text, so each function uses nothing from outside but its arguments.
 */

type Bridge = (...args: unknown[]) => unknown

interface PageWorldOptions {
  createBridge: typeof createBridge
  /** The event with which the preload world makes itself known; no page can guess its name. */
  greeting: string
  /** Blocks until the main process replies to the question with this id. */
  waitFor: (id: string) => unknown
}

/** Serves calls from the preload world, and replaces what Electron's pages do differently from Chromium's. */
export function pageWorld({ createBridge, greeting, waitFor }: PageWorldOptions): void {
  let toPreload: Bridge
  addEventListener(greeting, greet, { once: true })

  function greet(event: Event) {
    const node = (event as MouseEvent).relatedTarget!
    toPreload = createBridge({ node, from: 'page', to: 'preload', serve })
  }

  function serve(action: unknown, ...args: unknown[]): unknown {
    if (action === 'expose') return expose(args[0] as string, args[1])
    const [id, values] = args as [string, unknown[]]
    return (waitFor(id) as (...args: unknown[]) => unknown)(...values)
  }

  function expose(name: string, value: unknown) {
    if (name in window)
      throw new Error('Cannot bind an API on top of an existing property on the window object')
    Object.defineProperty(window, name, { value: freeze(value), enumerable: true })
  }

  function freeze(value: unknown): unknown {
    if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return value
    for (const part of Object.values(value)) freeze(part)
    return Object.freeze(value)
  }

  // The client is asked before there is a new window, so that a refusal reaches the page as null.
  const { open } = window
  // Chromium refuses the popup of a sandboxed document before Electron hears of it.
  const isSandboxed = origin === 'null' && location.protocol.startsWith('http')
  window.open = (url = '', name = '', features = '') => {
    const opensWindow = !isSandboxed && !/^_(self|parent|top)$/i.test(name)
    const address = url && new URL(url, document.baseURI).href
    const verdict = opensWindow ? toPreload('mayOpen', address, name, features) : 'connected'
    if (verdict === 'denied') return null
    return open.call(
      window,
      url || 'about:blank',
      name,
      verdict === 'apart' ? 'noopener' : features,
    )
  }

  // Chromium can't ask the client whether a page may read the clipboard, so its script does.
  const clipboard = globalThis.Clipboard?.prototype // only secure pages have one
  for (const name of clipboard ? (['read', 'readText'] as const) : []) {
    const read: () => Promise<unknown> = clipboard[name]
    const readIfAllowed = async function (this: Clipboard) {
      if (toPreload('mayRead')) return read.call(this)
      throw new DOMException('Read permission denied.', 'NotAllowedError')
    }
    Object.assign(clipboard, { [name]: readIfAllowed })
  }

  // Electron lets every page close its window; Chromium only a page that a script has opened.
  if (window === top) window.close = () => void toPreload('close')
}

interface BridgeOptions {
  /** Known to both worlds and to no page. */
  node: EventTarget
  from: string
  to: string
  /** What a call from the other world runs. */
  serve: Bridge
}

type Packed = [kind: string, data: unknown]

/**
 * Calls between the two worlds of a frame, which share DOM events and nothing else: an event is handled
 * synchronously and its detail is cloned. As with Electron's `contextBridge`, functions and promises are proxied,
 * objects lose their prototype, and an error keeps only its message.
 */
export function createBridge({ node, from, to, serve }: BridgeOptions): Bridge {
  const { CustomEvent } = window
  const dispatch = node.dispatchEvent.bind(node)
  const functions = new Map([[0, serve]])
  let lastId = 0
  let answer: Packed | undefined
  const unused = new FinalizationRegistry((id: number) =>
    dispatch(new CustomEvent(to, { detail: { unused: id } })),
  )

  node.addEventListener(from, event => {
    const { detail } = event as CustomEvent
    if (detail?.answer) answer = detail.answer
    else if (detail?.unused) functions.delete(detail.unused)
    else if (detail) dispatch(new CustomEvent(to, { detail: { answer: run(detail) } }))
  })

  function run({ id, args }: { id: number; args: Packed }): Packed {
    try {
      return pack(functions.get(id)!(...(unpack(args) as unknown[])))
    } catch (error) {
      return ['thrown', pack(error)]
    }
  }

  function call(id: number, args: unknown[]): unknown {
    answer = undefined
    dispatch(new CustomEvent(to, { detail: { id, args: pack(args) } }))
    const result = answer as Packed | undefined
    answer = undefined // or a call that surrounds this one would take it for its own
    if (!result) throw new Error('An object could not be cloned.')
    if (result[0] === 'thrown') throw unpack(result[1] as Packed)
    return unpack(result)
  }

  function pack(value: unknown): Packed {
    if (typeof value === 'function') {
      functions.set(++lastId, value as Bridge)
      return ['function', lastId]
    }
    if (value instanceof Error) return ['error', value.message]
    if (Array.isArray(value)) return ['array', value.map(pack)]
    if (value instanceof Promise) return ['promise', pack((...how: []) => void value.then(...how))]
    if (Object.prototype.toString.call(value) !== '[object Object]') return ['cloned', value]
    return ['object', Object.entries(value as object).map(([name, part]) => [name, pack(part)])]
  }

  function unpack([kind, data]: Packed): unknown {
    switch (kind) {
      case 'function': {
        const proxy = (...args: unknown[]) => call(data as number, args)
        unused.register(proxy, data as number)
        return proxy
      }
      case 'error':
        return new Error(data as string)
      case 'array':
        return (data as Packed[]).map(unpack)
      case 'promise':
        return new Promise(unpack(data as Packed) as ConstructorParameters<PromiseConstructor>[0])
      case 'object':
        return Object.fromEntries(
          (data as [string, Packed][]).map(([name, part]) => [name, unpack(part)]),
        )
      default:
        return data
    }
  }

  return (...args) => call(0, args)
}
