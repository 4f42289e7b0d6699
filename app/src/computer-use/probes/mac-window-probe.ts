/**
 * Watches one window on macOS through its accessibility element. It counts as closed only when that element has become
 * invalid and a complete scan of the application no longer lists its number; every doubt is "unknown".
 */
import { withTimeLimit } from '../../lib/time-limit'
import { accessibility, type Ref } from './mac-accessibility'
import { isPid } from './states'

const DEADLINE_MS = 700
const MESSAGING_LIMIT_S = 0.2
const UTF8 = 0x08000100
const INVALID_ELEMENT = -25202

export type WindowProbeState =
  | { status: 'present'; minimized: boolean | null; hidden: boolean | null }
  | { status: 'closed' }
  | { status: 'unknown'; invalidated?: true }

const UNKNOWN = { status: 'unknown' } as const

export function createMacWindowProbe(
  { pid, windowId }: { pid: number; windowId: number },
  ax = accessibility,
) {
  let application: Ref = 0
  let window: Ref = 0
  let reading: Promise<WindowProbeState> | undefined
  let isClosed = false
  let isDisposed = false

  return {
    /** Never rejects. A read that is late goes on, and serves a later call. */
    async observe(): Promise<WindowProbeState> {
      if (isDisposed || !isPid(pid, 2 ** 31 - 1) || !isPid(windowId, 2 ** 32 - 1)) return UNKNOWN
      reading ??= read()
        .catch(() => UNKNOWN)
        .finally(() => {
          reading = undefined
          if (isDisposed) release()
        })
      const state = await withTimeLimit(reading, DEADLINE_MS, () => UNKNOWN)
      return isDisposed ? UNKNOWN : state
    },

    dispose() {
      isDisposed = true
      if (!reading) release()
    },
  }

  /** Never while a worker thread still uses these references. */
  function release() {
    for (const element of [window, application]) if (element) ax.CFRelease(element)
    window = application = 0
  }

  async function read(): Promise<WindowProbeState> {
    if (isClosed) return { status: 'closed' }
    if (!ax.AXIsProcessTrusted() || !openApplication()) return UNKNOWN
    if (!window) await findWindow({ binds: true })
    if (isDisposed || !window) return UNKNOWN
    const role = await readAttribute(window, 'AXRole', () => true)
    if (isDisposed) return UNKNOWN
    if (role.error === INVALID_ELEMENT) {
      isClosed = (await findWindow({ binds: false })) === 'absent'
      return isClosed ? { status: 'closed' } : { status: 'unknown', invalidated: true }
    }
    if (!role.value) return UNKNOWN
    return {
      status: 'present',
      minimized: await readFlag(window, 'AXMinimized'),
      hidden: await readFlag(application, 'AXHidden'),
    }
  }

  function openApplication(): boolean {
    if (application) return true
    application = ax.AXUIElementCreateApplication(pid)
    if (application && ax.AXUIElementSetMessagingTimeout(application, MESSAGING_LIMIT_S) !== 0)
      release()
    return !!application
  }

  async function findWindow({ binds }: { binds: boolean }) {
    const scan = (list: Ref) =>
      ax.CFGetTypeID(list) === ax.CFArrayGetTypeID() ? scanWindows(list, binds) : undefined
    return (await readAttribute(application, 'AXWindows', scan)).value
  }

  async function scanWindows(list: Ref, binds: boolean): Promise<'found' | 'absent' | undefined> {
    const deadline = performance.now() + DEADLINE_MS
    let isComplete = true
    for (let index = 0; index < ax.CFArrayGetCount(list); index++) {
      if (isDisposed || performance.now() > deadline) return
      const element = ax.CFArrayGetValueAtIndex(list, index)
      const number = await numberOf(element)
      if (!number) isComplete = false
      if (number !== windowId) continue
      const owner = Buffer.alloc(4)
      if (ax.AXUIElementGetPid(element, owner) !== 0 || owner.readInt32LE() !== pid) return
      if (binds) window = ax.CFRetain(element)
      return 'found'
    }
    return isComplete ? 'absent' : undefined
  }

  /** 0 when it cannot be read. */
  async function numberOf(element: Ref): Promise<number> {
    if (!element || ax.AXUIElementSetMessagingTimeout(element, MESSAGING_LIMIT_S) !== 0) return 0
    const number = Buffer.alloc(4)
    return (await ax._AXUIElementGetWindow(element, number)) === 0 ? number.readUInt32LE() : 0
  }

  async function readFlag(element: Ref, name: string): Promise<boolean | null> {
    const toFlag = (value: Ref) =>
      ax.CFGetTypeID(value) === ax.CFBooleanGetTypeID() ? ax.CFBooleanGetValue(value) : null
    return (await readAttribute(element, name, toFlag)).value ?? null
  }

  /** The attribute's value is released right after its use, also one that was written despite an error. */
  async function readAttribute<Value>(
    element: Ref,
    name: string,
    use: (value: Ref) => Value,
  ): Promise<{ error: number; value?: Awaited<Value> }> {
    const attribute = ax.CFStringCreateWithCString(0, name, UTF8)
    if (!attribute) return { error: -1 }
    const slot = Buffer.alloc(8)
    try {
      const error = await ax.AXUIElementCopyAttributeValue(element, attribute, slot)
      const value = slot.readBigUInt64LE()
      return error || !value ? { error } : { error, value: await use(value) }
    } finally {
      if (slot.readBigUInt64LE()) ax.CFRelease(slot.readBigUInt64LE())
      ax.CFRelease(attribute)
    }
  }
}

export type MacWindowProbe = ReturnType<typeof createMacWindowProbe>
