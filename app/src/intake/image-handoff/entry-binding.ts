/**
 * Ties the image handoff to the work frame of the main window that last set the floating ball's context. The binding
 * lasts while that frame keeps its document and its work source.
 */
import type { BrowserWindow } from 'electron'
import { allFrames, isSameFrame } from '../../lib/frames'
import type { Sender } from '../../lib/message-handlers'
import { fieldsOf, textOf } from '../../lib/values'
import { watchNavigations } from '../../window/navigation-watcher'
import { inspectTrustedWorkSource, sameUnderlyingFrame } from './work-source'

export interface EntryBindingOptions {
  getMainWindow: () => BrowserWindow | null
  /** The active binding has ended by itself. */
  onInvalidated: () => void
}

/** Once its binding has ended, a descriptor never returns a URL again. */
export interface EntryBindingDescriptor {
  readonly key: string
  getUrl(): string | null
  isValid(): boolean
}

interface WorkFrame {
  win: BrowserWindow
  sender: Sender
  userId: string
  sourceKey: string
}

/** A frame that has asked to be bound, and is watched until its turn has come. */
export interface EntryCandidate extends WorkFrame {
  getUrl(): string | null
  release(): void
}

interface Binding extends WorkFrame {
  descriptor: EntryBindingDescriptor
  stopWatching(): void
}

export function createImageHandoffEntryBinding({
  getMainWindow,
  onInvalidated,
}: EntryBindingOptions) {
  let active: Binding | undefined
  let commits = 0

  return {
    /** Null for a frame that cannot be bound. */
    capture(context: unknown, sender: Sender): EntryCandidate | null {
      const userId = textOf(fieldsOf(context).userId).trim()
      const sourceKey = inspectTrustedWorkSource(sender.url)?.sourceKey
      const win = getMainWindow()
      if (!userId || !sourceKey || !win) return null
      const frame = { win, sender, userId, sourceKey }
      if (!liveUrl(frame)) return null
      let isInvalidated = false
      const release = watchNavigationsOf(frame, () => {
        isInvalidated = true
      })
      return { ...frame, release, getUrl: () => (isInvalidated ? null : liveUrl(frame)) }
    },

    commit(candidate: EntryCandidate | null) {
      candidate?.release()
      if (!candidate?.getUrl()) return { ok: false, code: 'ENTRY_URL_UNAVAILABLE' } as const
      if (!active || !isSameActive(candidate)) {
        clear(false)
        active = bind(candidate)
      }
      return { ok: true, value: active.descriptor } as const
    },

    isSameActive,
    clear,
    dispose: () => void clear(false),
    getDescriptor: () => active?.descriptor ?? null,
  }

  function isSameActive(candidate: EntryCandidate | null): boolean {
    if (!candidate || !active || !liveUrl(active)) return false
    return (
      active.win === candidate.win &&
      active.userId === candidate.userId &&
      active.sourceKey === candidate.sourceKey &&
      sameUnderlyingFrame(active.sender, candidate.sender)
    )
  }

  function clear(notify = true): boolean {
    if (!active) return false
    active.stopWatching()
    active = undefined
    if (notify) onInvalidated()
    return true
  }

  function bind(frame: WorkFrame): Binding {
    const { win, sender } = frame
    const end = () => void (active === binding && clear())
    const stopNavigations = watchNavigationsOf(frame, end)
    sender.contents.on('render-process-gone', end).on('destroyed', end)
    win.on('closed', end)

    const binding: Binding = {
      ...frame,
      descriptor: Object.freeze({ key: `entry-${++commits}`, getUrl, isValid: () => !!getUrl() }),
      stopWatching() {
        stopNavigations()
        sender.contents.off('render-process-gone', end).off('destroyed', end)
        win.off('closed', end)
      },
    }
    return binding

    function getUrl() {
      const url = active === binding ? liveUrl(frame) : null
      if (!url) end()
      return url
    }
  }

  /** A navigation counts when it commits: a download or a mail link starts one too, and leaves the page as it was. */
  function watchNavigationsOf(frame: WorkFrame, onEnded: () => void) {
    return watchNavigations(frame.sender.contents, {
      replaced({ isMainFrame, from }) {
        if (isMainFrame || sameUnderlyingFrame(frame.sender, from) || !liveUrl(frame)) onEnded()
      },
      movedInPage() {
        if (!liveUrl(frame)) onEnded()
      },
    })
  }

  function liveUrl({ win, sender, sourceKey }: WorkFrame): string | null {
    if (getMainWindow() !== win || win.isDestroyed()) return null
    if (win.webContents !== sender.contents) return null
    const now = allFrames(sender.contents).find(
      frame =>
        !frame.detached &&
        isSameFrame(frame, sender) &&
        frame.frameTreeNodeId === sender.frameTreeNodeId,
    )
    const source = inspectTrustedWorkSource(now?.url)
    return source?.sourceKey === sourceKey ? source.url : null
  }
}
