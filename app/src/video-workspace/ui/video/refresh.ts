/**
 * Keeps the page in step with the project on disk, which agents and other editors change at any time. A failed refresh
 * never replaces a usable preview: it only locks editing until one succeeds.
 */
import type { VideoExport, VideoPreview, VideoState, VideoSubmission } from '../../shared/videoEdit'
import { videoFailureMessage } from './failures'
import type { InlineText } from './inline-text'
import type { LocalEditCommands } from './local-edit-commands'
import type { NoteFrames } from './note-frames'
import type { PictureGuard } from './picture-guard'
import type { Queue } from './queue'
import type { Session } from './session'
import {
  CONFIRMING_ACCESS,
  isGenerating,
  isHistoryReadOnly,
  isWorking,
  openTextOf,
  totalFrames,
} from './state'
import { knownOr } from './store'

const POLL_MS = 2500
const PAUSE_POLL_MS = 100
const HISTORY_READ_ONLY =
  '历史记录异常，当前仅可播放预览。原记录未修改，请在修复副本中处理后再编辑。'
const AGENT_AT_WORK = 'Agent正在修改内容，为避免冲突，请等它完成后再操作。'
const OLD_HOST = /不支持的视频操作|editability[\s\S]*not a function/

export type Refresh = ReturnType<typeof createRefresh>

export function createRefresh(
  session: Session,
  { removeResolvedNotes }: Queue,
  { moveNotes, openNoteIn }: NoteFrames,
  { followUnheardWrite, hasDirectInput, takeAlong }: LocalEditCommands,
  { pictureHasTold, typedTextsTaken }: InlineText,
  { isOpeningText, isTyping }: PictureGuard,
) {
  const { cells, sessionId, host, requests, transferMode } = session
  /** The revision whose state and preview are shown. */
  let shown = ''
  /** The revision whose preview was asked for last and hasn't come. */
  let missing = ''
  let flight: Promise<void> | undefined
  let actionsBegun = 0

  /** At most one refresh runs; other callers get its outcome. */
  function refresh(): Promise<void> {
    if (!requests) return Promise.resolve()
    if (!flight) {
      flight = Promise.resolve().then(run)
      // Only the notice of a failed refresh shows that one is running.
      if (session.now.refreshIssue) session.set({ refreshing: true })
    }
    return flight
  }

  async function run() {
    try {
      await takeNewestState()
    } catch (error) {
      if (!session.isOpen()) return
      const since = session.now.refreshIssue?.since ?? performance.now()
      session.set({ refreshIssue: { since, message: videoFailureMessage(error) } })
      throw error
    } finally {
      flight = undefined
      if (session.isOpen()) session.set({ refreshing: false })
    }
  }

  async function takeNewestState() {
    const state = await requests!.open({ sessionId })
    if (!session.isOpen()) return
    if (state.revision === shown) session.set({ state: knownOr(session.now.state, state) })
    else await showNewVersion(state)
    if (!session.isOpen()) return
    if (transferMode === 'copy') removeResolvedNotes(state.resolvedAnnotationIds ?? [])
    session.set({ refreshIssue: undefined })
  }

  async function showNewVersion(state: VideoState) {
    // A new preview would drop what the user is typing. Whether one that has failed can be made now is asked all the same.
    if (hasDirectInput() && state.revision !== missing) return
    missing = state.revision
    const preview = await requests!.preview({ sessionId })
    if (!session.isOpen()) return
    // The project may have changed before the preview was compiled, which then is of the newer version.
    const previewed =
      preview.revision === state.revision ? state : await requests!.open({ sessionId })
    if (!session.isOpen()) return
    if (preview.revision !== previewed.revision) throw new Error('视频工程仍在更新，请稍候')
    missing = ''
    await followUnheardWrite(previewed)
    if (!session.isOpen()) return
    if (hasDirectInput()) return // the user has begun to type while the preview was compiled
    adopt(previewed, preview)
  }

  function adopt(state: VideoState, { url, madeOf }: VideoPreview) {
    const { frame } = session.now
    const last = Math.max(0, totalFrames(state.project) - 1)
    const openNote = openNoteIn(state, madeOf)
    shown = state.revision
    cells.requestedFrame = undefined
    cells.wasPlaying = false
    session.batch(() => {
      session.leaveSelection()
      session.set({
        state,
        madeOf,
        url,
        frame: Math.min(frame, last),
        error: '',
        previewFrameReady: false,
        playing: false,
        ...openNote,
      })
      moveNotes(state)
      takeAlong()
    })
  }

  /** Takes an answer unless a later one has come first, or the user has begun an action since the question. */
  function inOrder<Answer extends { status: string } | undefined>(
    ask: () => Promise<Answer>,
    take: (answer: Answer) => void,
  ) {
    let asked = 0
    let taken = 0
    return async () => {
      const number = ++asked
      const begun = actionsBegun
      const isDue = () =>
        session.isOpen() && !session.now.actionBusy && actionsBegun === begun && number > taken
      const answer = await ask()
      if (isWorking(answer)) await pictureHasTold()
      if (!isDue()) return
      taken = number
      take(answer)
    }
  }

  let isAskingEditability = false
  async function askEditability() {
    if (isAskingEditability) return
    isAskingEditability = true
    try {
      const { allowed } = await host.editability({ sessionId })
      await setEditable(allowed === true)
    } catch (error) {
      const taskAccessError = OLD_HOST.test(videoFailureMessage(error))
        ? '编辑器已更新，请完整重启客户端后再编辑或批注。'
        : '暂时无法确认任务状态，请稍后重试。'
      await setEditable(false, taskAccessError)
    } finally {
      isAskingEditability = false
    }
  }

  /** The lock comes even if the agent is done by then: the new version isn't shown while a text is open. */
  async function setEditable(taskEditable: boolean, taskAccessError?: string) {
    if (session.now.taskEditable && !taskEditable) await lock()
    if (session.isOpen()) session.set({ taskEditable, taskAccessError })
  }

  /**
   * A locked editor takes no more words, so the user may end his, and those that are on their way come first. Returns false,
   * without a lock, if he still words a text anew after the limit. The next answer about the task can lift the lock.
   */
  async function lock(limitMs?: number): Promise<boolean> {
    if (!(await typingPaused(limitMs))) return false
    await typedTextsTaken()
    if (session.isOpen()) session.set({ taskEditable: false })
    return true
  }

  /** Waits until the user pauses in what he types, at most until the limit. Returns false if he then still words a text anew. */
  async function typingPaused(limitMs = Infinity): Promise<boolean> {
    const end = Date.now() + limitMs
    while (isTyping()) {
      if (Date.now() > end) return !openTextOf(session.now) && !isOpeningText()
      await new Promise(resolve => setTimeout(resolve, PAUSE_POLL_MS))
    }
    return true
  }

  /** While it runs, no other action begins, and answers to earlier questions are dropped. */
  async function runAlone(operation: () => Promise<unknown>): Promise<void> {
    actionsBegun++
    session.set({ actionBusy: true })
    try {
      await operation()
    } finally {
      if (session.isOpen()) session.set({ actionBusy: false })
    }
  }

  return {
    refresh,
    runAlone,
    lock,

    /** One action of the user at a time, and none while the project can't be read. Its failure is shown. */
    async action(operation: () => Promise<unknown>): Promise<void> {
      if (session.now.actionBusy || session.now.refreshIssue) return
      session.set({ error: '' })
      try {
        await runAlone(operation)
      } catch (error) {
        if (session.isOpen()) session.set({ error: videoFailureMessage(error) })
      }
    },

    /** Says why nothing can be edited now. */
    notifyReadOnly() {
      const { now } = session
      const access = isGenerating(now) ? undefined : now.taskAccessError
      session.set({
        notice: isHistoryReadOnly(now) ? HISTORY_READ_ONLY : access || AGENT_AT_WORK,
      })
    },

    startPolling(
      takeJob: (job: VideoExport) => void,
      takeSubmission: (submission: VideoSubmission) => void,
    ) {
      session.set({ taskEditable: false, taskAccessError: CONFIRMING_ACCESS })
      const askExport = inOrder(() => requests!.exportStatus({ sessionId }), takeJob)
      const askGeneration = inOrder(
        async () => host.generationStatus?.({ sessionId }),
        submission => submission && takeSubmission(submission),
      )
      function tick() {
        if (session.now.actionBusy) return
        askEditability()
        refresh().catch(() => {}) // the refresh notice shows the error
        askExport().catch(error => {
          if (session.isOpen()) session.set({ error: videoFailureMessage(error) })
        })
        askGeneration().catch(() => {}) // an older host has none
      }
      session.effect(
        () => [],
        () => {
          tick()
          const timer = setInterval(tick, POLL_MS)
          return () => clearInterval(timer)
        },
      )
    },

    /** A hidden page pauses and drops its selection. Neither comes back when it is shown again. */
    watchSuspension() {
      session.effect(
        ({ suspended, state }) => [suspended, suspended && state?.project],
        () => {
          if (!session.now.suspended) return
          session.post({ type: 'pause' })
          session.clearSelection()
          session.set({ playing: false })
        },
      )
    },
  }
}
