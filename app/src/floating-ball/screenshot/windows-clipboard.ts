/** Hears of clipboard changes through the hidden lifetime window, for as long as the session guard allows it. No polling. */
import { OK, type Result, refusal } from '../records'
import type { HostBinding } from '../system/lifetime-host'
import type { ResumeEvent, SessionGuard } from '../system/session-guard'
import { type WindowsNativeAbi, WM_CLIPBOARDUPDATE } from '../system/windows-abi'
import {
  type ClipboardMonitorOptions,
  createImageGate,
  withClipboardImage,
} from './clipboard-image'

export interface WindowsClipboardOptions extends ClipboardMonitorOptions {
  guard: SessionGuard
  abi: WindowsNativeAbi
}

export function createWindowsImageClipboardMonitor(options: WindowsClipboardOptions) {
  const { abi, clipboard, guard, onStatus } = options
  const offer = createImageGate(options)
  /** Set while the monitor is started. */
  let unsubscribe: (() => void) | undefined
  let bound: HostBinding | undefined
  /** Counts the unbinds, so that a read which straddles one is dropped. */
  let generation = 0
  let baseline: number | undefined
  let lastSequence: number | undefined
  let isActive = false
  let isPending = false
  let isDraining = false
  let isDisposed = false

  return {
    async start(): Promise<Result<{ generation: number }>> {
      if (isDisposed) return refusal('DISABLED')
      const outcome = unsubscribe ? OK : await begin()
      return outcome.ok ? { ok: true, value: { generation } } : outcome
    },

    stop,

    async dispose() {
      if (isDisposed) return
      isDisposed = true
      await stop('DISPOSED')
    },
  }

  async function begin(): Promise<Result> {
    const acquired = await guard.acquire('clipboard')
    if (!acquired.ok) return acquired
    unsubscribe = guard.subscribe({ onPause, onResume })
    const binding = bind(acquired.value.host)
    const outcome = binding.ok ? guard.resumeFromLocalGesture() : binding
    if (!outcome.ok) {
      await stop('UNAVAILABLE')
      return outcome
    }
    listen()
    return OK
  }

  async function stop(reason = 'DISABLED') {
    if (unsubscribe) {
      unsubscribe()
      unsubscribe = undefined
      unbind()
      await guard.release('clipboard')
    }
    onStatus(reason)
  }

  function onPause() {
    unbind()
    onStatus('PAUSED_SESSION')
  }

  function onResume({ baselineSequence, host, signal }: ResumeEvent) {
    if (!unsubscribe || signal.aborted || !host?.isCurrent()) return
    baseline = baselineSequence
    if (bind(host).ok) return listen()
    onStatus('UNAVAILABLE')
    guard.pause('CLIPBOARD_LISTENER_UNAVAILABLE')
  }

  function listen() {
    isActive = true
    onStatus('LISTENING')
  }

  function bind(host: HostBinding): Result {
    if (!host.isCurrent()) return refusal('UNAVAILABLE')
    if (bound === host) return OK
    const hook = host.hookWindowMessage(WM_CLIPBOARDUPDATE, onUpdate)
    if (!hook.ok) return hook
    if (!abi.addClipboardFormatListener(host.hwnd).ok) {
      host.unhookWindowMessage(WM_CLIPBOARDUPDATE)
      return refusal('UNAVAILABLE')
    }
    bound = host
    return OK
  }

  function unbind() {
    const host = bound
    bound = undefined
    baseline = undefined
    isActive = false
    isPending = false
    generation++
    if (!host?.isCurrent()) return
    abi.removeClipboardFormatListener(host.hwnd)
    host.unhookWindowMessage(WM_CLIPBOARDUPDATE)
  }

  /** Runs inside the window procedure, so the work waits for the next turn. */
  function onUpdate() {
    if (!isActive) return
    isPending = true
    setImmediate(drain)
  }

  /** A burst of updates costs one read in progress and at most one after it. */
  async function drain() {
    if (isDraining || !isActive || !isPending) return
    isDraining = true
    isPending = false
    if ((await readOnce()) === 'moved') await readOnce()
    isDraining = false
    if (isPending && isActive) setImmediate(drain)
  }

  async function readOnce(): Promise<'moved' | undefined> {
    const generationAtStart = generation
    const isWanted = () => isActive && generation === generationAtStart && bound?.isCurrent()
    try {
      const sequence = abi.getClipboardSequenceNumber()
      return await withClipboardImage(clipboard, image => {
        if (!isWanted()) return
        if (abi.getClipboardSequenceNumber() !== sequence) return 'moved'
        if (noteSequence(sequence) && offer(image)) onStatus('IMAGE')
      })
    } catch {
      if (isWanted()) onStatus('UNAVAILABLE')
    }
  }

  /** Returns whether something was copied since the last read, and since listening resumed. */
  function noteSequence(sequence: number): boolean {
    const isNew = sequence !== baseline && sequence !== lastSequence
    if (sequence !== baseline) baseline = undefined
    lastSequence = sequence
    return isNew
  }
}
