/**
 * The workspace's socket to its gateway. The cloud gateway and the local core speak the same protocol, so the socket
 * tries one, falls back once to the other when that fails before opening, and looks like one ordinary WebSocket.
 * The factory reaches the page's own world as text, so it uses nothing from outside itself.
 */
import type { SocketLike } from './local-socket.page'

export type VudeWsShim = ReturnType<typeof createVudeWsShimModule>

export interface FallbackSocketOptions {
  cloudUrl: string
  protocols?: string | string[]
  /** Only for showing: the main process makes the local connection. */
  localUrl: string
  /** The page's own constructor, for the cloud. */
  CloudSocket: new (
    url: string,
    protocols?: string | string[],
  ) => SocketLike
  createLocalWebSocket: () => SocketLike
  /** The class of which the socket is to count as an instance. */
  anchor: { prototype: object }
  /** One for all sockets of a page. */
  circuit: ReturnType<VudeWsShim['createFallbackCircuit']>
  preferLocal: () => unknown
  log: (message: string) => void
}

type Side = 'cloud' | 'local'
type Closure = Pick<CloseEvent, 'code' | 'reason' | 'wasClean'>

/** `vmDomains` are the domains directly below which the hosts of VMs lie. */
export function createVudeWsShimModule(vmDomains: readonly string[]) {
  const [CONNECTING, OPEN, CLOSING, CLOSED] = [0, 1, 2, 3]
  const BASE_COOLDOWN_MS = 1000
  const MAX_COOLDOWN_MS = 30_000
  const STABLE_CONNECTION_MS = 5000
  const RETRY_TIMER_MIN_MS = 10

  return { isCloudVudeWs, createFallbackCircuit, createVudeFallbackSocket }

  function isCloudVudeWs(address: string | URL): boolean {
    const url = URL.parse(address)
    if (url?.protocol !== 'wss:') return false
    if (['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname)) return false
    if (url.pathname !== '/') return /\/api\/vude(\/v\d+)?\/ws$/.test(url.pathname)
    const [, domain = ''] = /^[nc][\da-f]{32}\.(.+)$/.exec(url.hostname) ?? []
    return vmDomains.includes(domain)
  }

  /** Spaces out attempts after local failures, so that the page's reconnect loop does not hammer the core. */
  function createFallbackCircuit() {
    let failures = 0
    let blockedUntil = 0
    return {
      canAttempt: () => performance.now() >= blockedUntil,
      remainingMs: () => Math.max(0, blockedUntil - performance.now()),
      /** Returns the cooldown. */
      recordFailure() {
        const cooldown = Math.min(BASE_COOLDOWN_MS * 2 ** failures++, MAX_COOLDOWN_MS)
        blockedUntil = performance.now() + cooldown
        return cooldown
      },
      recordSuccess() {
        failures = 0
        blockedUntil = 0
      },
    }
  }

  function createVudeFallbackSocket(options: FallbackSocketOptions) {
    const { cloudUrl, protocols, localUrl, circuit, log } = options
    const requested = [protocols ?? []].flat()
    const isLocalFirst = options.preferLocal() === true && circuit.canAttempt()
    let connection: SocketLike | undefined
    let hasFallenBack = false
    let isClosedByPage = false
    let isLocalStable = false
    let hasLocalFailed = false
    let stableTimer: ReturnType<typeof setTimeout> | undefined
    let cloudTimer: ReturnType<typeof setTimeout> | undefined

    const socket = createLookAlike(options.anchor, () => connection, close)
    socket.url = isLocalFirst ? localUrl : cloudUrl
    // Only their number: the subprotocols carry the login ticket.
    const asked = `protocols=${protocols === undefined ? 'undefined' : requested.length}`
    const order = isLocalFirst ? 'local-first' : 'cloud-first'
    log(`construct ${order} cloud=${cloudUrl} local=${localUrl} ${asked}`)
    if (isLocalFirst) attach('local')
    else startCloudAttempt()
    return socket

    function startCloudAttempt() {
      if (circuit.canAttempt()) return attach('cloud')
      const wait = Math.max(RETRY_TIMER_MIN_MS, circuit.remainingMs())
      log(`cloud attempt deferred for ${wait}ms while local fallback circuit cools down`)
      cloudTimer = setTimeout(startCloudAttempt, wait)
    }

    function attach(side: Side) {
      const attached =
        side === 'local'
          ? options.createLocalWebSocket()
          : new options.CloudSocket(cloudUrl, requested)
      connection = attached
      attached.binaryType = socket.binaryType
      const on = <Given extends Event>(type: string, handle: (event: Given) => void) =>
        attached.addEventListener(type, event => connection === attached && handle(event as Given))
      on('open', () => opened(side, attached))
      on<MessageEvent>('message', ({ data, origin }) => {
        socket.bufferedAmount = attached.bufferedAmount
        socket.dispatchEvent(new MessageEvent('message', { data, origin }))
      })
      on('error', () => failed(side))
      on<CloseEvent>('close', event => closed(side, event))
    }

    function opened(side: Side, { protocol, extensions }: SocketLike) {
      socket.readyState = OPEN
      // The core echoes no subprotocol, and the page closes a socket that reports another than its first.
      socket.protocol = (side === 'local' && requested[0]) || protocol
      socket.extensions = extensions
      if (side === 'local') stableTimer = setTimeout(markLocalStable, STABLE_CONNECTION_MS)
      log(`${side} open`)
      socket.dispatchEvent(new Event('open'))
    }

    function markLocalStable() {
      isLocalStable = true
      circuit.recordSuccess()
      log('local connection stable (duration); circuit reset')
    }

    function failed(side: Side) {
      const mayFallBack = !hasFallenBack && socket.readyState === CONNECTING
      if (side === 'local') {
        recordLocalFailure(mayFallBack ? 'local-first failed' : 'local fallback failed')
      }
      if (mayFallBack && (side === 'local' || circuit.canAttempt())) return fallBack(side)
      log(
        mayFallBack
          ? `local fallback suppressed for ${circuit.remainingMs()}ms after recent failure`
          : `${side} error (readyState=${socket.readyState})`,
      )
      socket.dispatchEvent(new Event('error'))
    }

    function fallBack(from: Side) {
      const abandoned = connection
      hasFallenBack = true
      log(`${from} error before open → fallback to ${from === 'local' ? cloudUrl : localUrl}`)
      attach(from === 'local' ? 'cloud' : 'local')
      abandoned?.close()
    }

    function closed(side: Side, { code, reason, wasClean }: Closure) {
      if (socket.readyState === CLOSED) return
      clearTimeout(stableTimer)
      if (side === 'local' && !isClosedByPage && !(isLocalStable && code === 1000)) {
        recordLocalFailure('local fallback closed abnormally')
      }
      socket.readyState = CLOSED
      log(`${side} close code=${code} wasClean=${wasClean}`)
      socket.dispatchEvent(new CloseEvent('close', { code, reason, wasClean }))
    }

    /** An error and the close that follows it count as one failure. */
    function recordLocalFailure(what: string) {
      if (hasLocalFailed) return
      hasLocalFailed = true
      clearTimeout(stableTimer)
      log(`${what}; circuit cooldown ${circuit.recordFailure()}ms`)
    }

    function close(code?: number, reason?: string) {
      isClosedByPage = true
      clearTimeout(cloudTimer)
      clearTimeout(stableTimer)
      if (socket.readyState === CLOSED) return
      socket.readyState = CLOSING
      if (!connection) setTimeout(closed, 0, 'cloud', { code: 1006, reason: '', wasClean: false })
      try {
        if (code === undefined) connection?.close()
        else connection?.close(code, reason)
      } catch {
        connection?.close() // Chromium refuses most codes, and would leave the connection open
      }
    }
  }

  /** An event target that counts as a WebSocket. WebSocket's own accessors throw on it, so each is replaced. */
  function createLookAlike(
    anchor: { prototype: object },
    current: () => SocketLike | undefined,
    close: SocketLike['close'],
  ) {
    let binaryType = 'blob'

    class VudeFallbackSocket extends EventTarget {
      url = ''
      readyState = CONNECTING
      protocol = ''
      extensions = ''
      bufferedAmount = 0

      get binaryType() {
        return binaryType
      }

      set binaryType(value) {
        binaryType = value
        const connection = current()
        if (connection) connection.binaryType = value
      }

      send(data: unknown) {
        const connection = current()
        if (connection) connection.send(data)
        else if (this.readyState === CONNECTING) {
          throw new DOMException('WebSocket is not open', 'InvalidStateError')
        }
      }

      close(code?: number, reason?: string) {
        close(code, reason)
      }
    }

    Object.setPrototypeOf(VudeFallbackSocket.prototype, anchor.prototype)
    for (const type of ['open', 'message', 'error', 'close']) {
      Object.defineProperty(VudeFallbackSocket.prototype, `on${type}`, handlerSlot(type))
    }
    return new VudeFallbackSocket()
  }

  function handlerSlot(type: string): PropertyDescriptor {
    let handler: EventListener | null = null
    return {
      configurable: true,
      get: () => handler,
      set(this: EventTarget, value) {
        if (handler) this.removeEventListener(type, handler)
        handler = typeof value === 'function' ? value : null
        if (handler) this.addEventListener(type, handler)
      },
    }
  }
}
