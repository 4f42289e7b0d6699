/**
 * What the layer puts into the page's own world, before the page's scripts. All of it is sent there
 * as text: each function uses nothing from outside but its arguments.
 */

type Bridge = (...args: unknown[]) => unknown

interface PageWorldOptions {
  createBridge: typeof createBridge
  /** The event with which the preload world makes itself known; no page can guess its name. */
  greeting: string
  /** Blocks until the layer gives the answer to the question with this id. */
  waitFor: (id: string) => unknown
}

/** Serves the preload world, and passes on what the shell's pages do differently from Chromium's. */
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
  window.open = (url = '', name = '', features = '') => {
    const opensWindow = !/^_(self|parent|top)$/i.test(name)
    const address = url && new URL(url, document.baseURI).href
    if (opensWindow && !toPreload('mayOpen', address, name, features)) return null
    return open.call(window, url || 'about:blank', name, features)
  }

  // Every page may close its window, not only one that another page has opened.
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
 * A way for calls between the two worlds of a frame, which share events and nothing else. An event
 * is handled at once, and what it carries is cloned. Functions and promises are made callable from
 * the other side; of errors, the text arrives.
 */
export function createBridge({ node, from, to, serve }: BridgeOptions): Bridge {
  const { CustomEvent } = window
  const dispatch = node.dispatchEvent.bind(node)
  const functions = [serve]
  let answer: Packed | undefined

  node.addEventListener(from, event => {
    const { detail } = event as CustomEvent
    if (detail?.answer) answer = detail.answer
    else if (detail) dispatch(new CustomEvent(to, { detail: { answer: run(detail) } }))
  })

  function run({ id, args }: { id: number; args: Packed }): Packed {
    try {
      return pack(functions[id]!(...(unpack(args) as unknown[])))
    } catch (error) {
      return ['thrown', pack(error)]
    }
  }

  function call(id: number, args: unknown[]): unknown {
    answer = undefined
    dispatch(new CustomEvent(to, { detail: { id, args: pack(args) } }))
    if (!answer) throw new Error('An object could not be cloned.')
    const [kind, data] = answer as Packed
    if (kind === 'thrown') throw unpack(data as Packed)
    return unpack(answer)
  }

  function pack(value: unknown): Packed {
    if (typeof value === 'function') return ['function', functions.push(value as Bridge) - 1]
    if (value instanceof Error) return ['error', value.message]
    if (Array.isArray(value)) return ['array', value.map(pack)]
    if (isPromise(value)) return ['promise', pack((...how: []) => void value.then(...how))]
    if (Object.prototype.toString.call(value) !== '[object Object]') return ['cloned', value]
    return ['object', Object.entries(value as object).map(([name, part]) => [name, pack(part)])]
  }

  function unpack([kind, data]: Packed): unknown {
    switch (kind) {
      case 'function':
        return (...args: unknown[]) => call(data as number, args)
      case 'error':
        return new Error(data as string)
      case 'array':
        return (data as Packed[]).map(unpack)
      case 'promise':
        return new Promise(unpack(data as Packed) as ConstructorParameters<typeof Promise>[0])
      case 'object':
        return Object.fromEntries(
          (data as [string, Packed][]).map(([name, part]) => [name, unpack(part)]),
        )
      default:
        return data
    }
  }

  function isPromise(value: unknown): value is Promise<unknown> {
    return typeof (value as PromiseLike<unknown>)?.then === 'function'
  }

  return (...args) => call(0, args)
}
