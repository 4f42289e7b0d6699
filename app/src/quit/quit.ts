/**
 * Tells everybody whether the client is quitting, and takes it there in order: edits of cloud files are saved, the other
 * open documents may refuse to close, then everything is released. Electron's quit is held until that is done.
 */
import type { EventEmitter } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import type { App, Event, MessageBoxOptions } from 'electron'
import { restartArguments } from '../launch/restart-arguments'
import { errorMessage } from '../lib/coded-error'
import { quietly } from '../lib/quietly'
import { withTimeLimit } from '../lib/time-limit'
import { createReleases, type Releases } from './releases'

export const CLEANUP_LIMIT_MS = 10_000
/** Writing the cookies gets only this long: the disk may be what hangs. */
const FLUSH_LIMIT_MS = 1000
const FILE_POLL_MS = 50

const UNSAVED_EDITS = {
  type: 'warning',
  title: '本机文件尚未保存',
  message: '云端文件的本机编辑内容未能保存。继续退出可能丢失这些修改。',
  buttons: ['返回编辑', '仍然退出'],
  defaultId: 0,
  cancelId: 0,
  noLink: true,
} as const

export interface QuitOptions {
  app: Pick<App, 'exit' | 'quit' | 'relaunch'> & Pick<EventEmitter, 'once'>
  flushCookies: () => Promise<unknown>
  /** Whether a call to the file system has not returned yet. Until it does, the process can't end by itself. */
  awaitsFiles: () => boolean
  /** Ends the process even while the system holds up one of its writes. */
  killProcess: () => unknown
  /** Rejects when the user can't be asked. */
  ask: (question: MessageBoxOptions) => Promise<{ response: number }>
}

/** The open documents, as far as a quit has to know them. */
export interface Drafts {
  cloudResourceIds: () => string[]
  /** Saves the copies of cloud files, and returns whether all of them are safe. */
  saveCloudEdits: () => Promise<boolean>
  /**
   * Without asking the user; what could not be saved is asked about when the documents close. Leaves out those whose changes
   * he has given up.
   */
  saveDocuments: () => Promise<unknown>
  /** Returns whether every document has agreed to close. */
  closeDocuments: () => Promise<boolean>
  /** Whether the documents would still close: the user may have worked on since they agreed. */
  areDocumentsAgreed: () => boolean
  /** For documents that stay open after all. Their next close asks again. */
  forgetAgreements: () => void
  /** Whether there may be unsaved work. Answers at once, without asking the documents. */
  mayBeUnsaved: () => boolean
}

/** What callers want of the next quit. If the user cancels that quit, these wishes are dropped. */
export interface QuitWishes {
  restarts?: boolean
  /** The install helper replaces the client's files, and starts the new version itself. */
  isForUpdate?: boolean
  /** Windows ends the session: the user has no time for questions. */
  savesDocuments?: boolean
  /** Called once nothing can cancel the quit any more. */
  onAccepted?: () => void
  /** Called when the user has cancelled it after all: he may have typed on after `askFirst`. */
  onCancelled?: () => void
}

export type Quit = ReturnType<typeof createQuit>

export function createQuit({ app, ask, flushCookies, awaitsFiles, killProcess }: QuitOptions) {
  let phase: 'running' | 'asking' | 'releasing' | 'leaving' = 'running'
  let wishes: QuitWishes = {}
  /** What the user has decided about his unsaved work. Valid until the quit happens or is cancelled. */
  let decisions = { areEditsGivenUp: false, areDocumentsClosed: false }
  let drafts: Drafts | undefined
  /** Whether a new client, or the installer, is waiting for this process to end. */
  let isFollowed = false
  const releases = createReleases({ hasBegun: isQuitting })

  return {
    isQuitting,
    request,
    releases: releases as Releases,

    /** Documents exist only once the desktop is open. */
    guardDrafts(guards: Drafts) {
      drafts = guards
    },

    /**
     * For a quit on which others depend, such as an update: asks the user before they begin. After it the caller must
     * either quit, or call `withdraw`, so that the next quit asks again.
     */
    async askFirst(): Promise<boolean> {
      if (phase !== 'running') return false
      phase = 'asking'
      const isSafe = await isWorkSafe()
      phase = 'running'
      if (!isSafe) withdraw()
      return isSafe
    },

    withdraw,

    /** For a process that has not become the client: it has nothing to ask or to release. */
    leave(why: Pick<QuitWishes, 'isForUpdate'> = {}) {
      Object.assign(wishes, why)
      phase = 'leaving'
      app.quit()
    },

    /** For a launch that comes too late for this process. The next one starts when this one has ended. */
    leaveToNextProcess(args: string[]) {
      isFollowed = true
      if (!wishes.isForUpdate) app.relaunch({ args })
    },

    onBeforeQuit(event: Event) {
      if (phase === 'leaving') return
      event.preventDefault()
      if (phase === 'running') void quitInOrder()
    },

    /**
     * Windows asks each window and wants the answer at once. A refusal keeps the session only until this process has
     * ended. There is no `before-quit`, and no time to save anything once the session really ends.
     */
    onQuerySessionEnd(event: Event) {
      if (isQuitting() || !drafts?.mayBeUnsaved()) return
      event.preventDefault()
      // A quit that is asking the user goes on with that, and may never get his answer.
      if (phase === 'asking') void drafts.saveDocuments().catch(() => {})
      else afterRefusal(() => request({ savesDocuments: true }))
    },
  }

  /**
   * True from the moment when nothing can cancel the quit any more. Services then take no new work, and windows close
   * instead of hiding; before it, a click on the close button would destroy a window with its draft.
   */
  function isQuitting(): boolean {
    return phase === 'releasing' || phase === 'leaving'
  }

  function request(more: QuitWishes = {}) {
    Object.assign(wishes, more)
    app.quit()
  }

  function withdraw() {
    wishes = {}
    decisions = { areEditsGivenUp: false, areDocumentsClosed: false }
    drafts?.forgetAgreements()
  }

  async function quitInOrder() {
    phase = 'asking'
    if (!(await isWorkSafe())) {
      const { onCancelled } = wishes
      phase = 'running'
      withdraw()
      return quietly(() => onCancelled?.())
    }
    phase = 'releasing'
    quietly(() => wishes.onAccepted?.())
    const released = releases.releaseAll().then(() => true)
    const isReleased = await withTimeLimit(released, CLEANUP_LIMIT_MS, () => false)
    phase = 'leaving'
    isFollowed ||= !!(wishes.restarts || wishes.isForUpdate)
    // Not earlier: Electron can't take it back.
    if (wishes.restarts) app.relaunch({ args: restartArguments() })
    if (!isReleased)
      console.error(`[main] quit cleanup timed out after ${CLEANUP_LIMIT_MS}ms; forcing quit`)
    else if (!isFollowed || (await areFilesAnswered())) return afterRefusal(app.quit)
    await forceQuit()
  }

  async function areFilesAnswered(): Promise<boolean> {
    const deadline = performance.now() + FLUSH_LIMIT_MS
    while (awaitsFiles() && performance.now() < deadline) await delay(FILE_POLL_MS)
    return !awaitsFiles()
  }

  /** Electron takes a `quit` back when a window can't be closed, as the ball's while its file is being written. */
  async function forceQuit() {
    // Otherwise the process may stay until a write that the system holds up has succeeded after all.
    if (isFollowed) {
      await withTimeLimit(flushCookies(), FLUSH_LIMIT_MS, () => undefined)
      app.once('quit', killProcess)
    }
    app.exit()
  }

  /** Cloud edits are checked twice: the user can begin one while other documents are being asked. */
  async function isWorkSafe(): Promise<boolean> {
    if (wishes.savesDocuments) await drafts?.saveDocuments().catch(() => {}) // they ask when they close
    const hadEdits = hasCloudEdits()
    if (hadEdits && !(await areEditsSettled())) return false
    if (!(await doDocumentsAgree())) return false
    return hadEdits || !hasCloudEdits() || areEditsSettled()
  }

  function hasCloudEdits(): boolean {
    return !!drafts?.cloudResourceIds().length
  }

  async function areEditsSettled(): Promise<boolean> {
    if (decisions.areEditsGivenUp) return true
    const isSaved = await drafts?.saveCloudEdits().catch(error => {
      console.error(`[cloud-artifact-edit] quit save failed: ${errorMessage(error)}`)
    })
    if (isSaved === true) return true
    decisions.areEditsGivenUp = await quitsAnyway()
    return decisions.areEditsGivenUp
  }

  async function quitsAnyway(): Promise<boolean> {
    const buttons = [...UNSAVED_EDITS.buttons]
    const staying = { response: 0 }
    const answer = await ask({ ...UNSAVED_EDITS, buttons }).catch(() => staying)
    return answer.response === 1
  }

  async function doDocumentsAgree(): Promise<boolean> {
    if (!drafts || (decisions.areDocumentsClosed && drafts.areDocumentsAgreed())) return true
    try {
      decisions.areDocumentsClosed = (await drafts.closeDocuments()) === true
      return decisions.areDocumentsClosed
    } catch {
      return false // the documents stay open, and the next quit asks again
    }
  }
}

/**
 * When the quit comes from the system, promises go on before Electron sees that it was held. A new quit within the
 * held one would end halfway, with all windows closed and the client still running.
 */
function afterRefusal(quitAgain: () => void) {
  setImmediate(quitAgain)
}
