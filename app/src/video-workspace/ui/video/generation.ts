/**
 * "生成新版": with changes of texts alone the host renders the film; with notes the agent gets them and makes the new
 * version. One dialog follows both.
 */
import {
  parseVideoAnnotation,
  type VideoAnnotation,
  type VideoExport,
  type VideoPrepared,
  type VideoSubmission,
} from '../../shared/videoEdit'
import type { Contents } from './contents'
import { videoFailureMessage } from './failures'
import type { InlineText } from './inline-text'
import { toDesign } from './local-edit-commands'
import {
  BEFORE,
  hiddenIn,
  isHidden,
  isLocalTask,
  isMissing,
  isUnwritten,
  listNames,
  nameOf,
} from './local-edits'
import type { ProjectChanges } from './project-changes'
import type { Queue } from './queue'
import type { Refresh } from './refresh'
import type { Session } from './session'
import {
  annotationTasks,
  isAnswerDue,
  isGenerating,
  NOT_SAVABLE,
  type VideoTask,
  type WorkspaceState,
} from './state'
import { knownOr } from './store'
import { taskNumbers } from './task-numbers'
import { createUnconfirmedBatch, type UnconfirmedBatch } from './unconfirmed-batch'

const TEXT_WAITING = '“内容”中有文字还没有写入修改，请选中它后重试'
const WORDS_WAITING = '正在确认画面中的文字能否修改，输入的内容还没有写入修改，请稍后重试'

/** The agent has the notes. */
const DELIVERED = ['submitted', 'editing', 'rendering', 'reviewing']
const AT_WORK = new Set(['submitting', ...DELIVERED])
const INTERRUPTED = '客户端重新启动或登录账号变化，上次生成已中断。'
const NOTES_ARE_BACK = '修改意见已放回列表'
const TO_BE_CHECKED = '，请核对画面后再提交修改'
const RENDER_INTERRUPTED = '上次生成已中断，修改内容已保留，可重新生成'
const FILM_HAS_CHANGED = `视频已有变化${TO_BE_CHECKED}`

/** Whether the list has more than what the film can't show. */
const hasNews = (now: WorkspaceState) => now.queue.length > hiddenIn(now).length

export const canSave = (now: WorkspaceState) =>
  now.job.status === 'done' &&
  Boolean(now.job.outputId) &&
  now.job.revision === now.state?.revision &&
  !hasNews(now) &&
  !isGenerating(now)

export function createGeneration(
  session: Session,
  { storeQueue }: Queue,
  { contentTextsTaken, frameOf }: Contents,
  { pictureHasTold }: InlineText,
  { action, runAlone }: Refresh,
  { commitLocalText }: ProjectChanges,
) {
  const { cells, sessionId, host, requests } = session
  const unconfirmed = createUnconfirmedBatch(sessionId)
  /** The batch that an earlier editor has left. One stored later may be another view's, which is sending it now. */
  const unheard = unconfirmed.read()
  /** The id of the request that the host has last told of. A host that has restarted knows none. */
  let knownRequest: string | undefined
  let toldRequest: string | undefined
  const shownOutputs = new Set<string>()
  /** A film that was finished before this editor was opened. */
  let earlierOutput: string | undefined
  /** The changes of which the user knows that new versions lack them. */
  const told = new Set<string>()
  let presses = 0
  const unheardRender = createUnheardRender(sessionId)
  /** How far a new version was when an earlier editor was closed, before it could tell the user how that ended. */
  let untold = unheardRender.read()
  /** The host's last answers as text, and the answers that were there when the user began the present generation. */
  const answers = { job: '', submission: '' }
  const overruled: { job?: string; submission?: string } = {}

  /** Whether the host only repeats what it said before the failure that the dialog now shows. */
  function isOverruled(kind: keyof typeof answers, answer: unknown): boolean {
    answers[kind] = JSON.stringify(answer)
    const isFailureShown = session.now.operationOpen && session.now[kind]?.status === 'error'
    if (isFailureShown && overruled[kind] === answers[kind]) return true
    overruled[kind] = undefined
    return false
  }

  /**
   * Returns the waiting changes of which the user hasn't been told, and counts them as told. He already knows of those that
   * their text has refused.
   */
  function takeUntold() {
    const waiting = hiddenIn(session.now).filter(
      ({ draftId, revision, localEdit }) =>
        revision !== BEFORE && localEdit.madeOf === undefined && !told.has(draftId),
    )
    for (const { draftId } of waiting) told.add(draftId)
    return waiting
  }

  /** Before a version is made without a change, the user is shown its place, where he can click on the text. */
  function tellWaiting(): boolean {
    const waiting = takeUntold()
    if (!waiting.length) return false
    const names = listNames(waiting.map(nameOf))
    session.clearSelection()
    session.showFrame(frameOf(waiting[0]!))
    session.set({
      operationOpen: false,
      error: `源内容已变化，新版还不包含对${names}的修改。请在画面中重新点选文字，或在修改列表中处理；也可直接再次提交`,
    })
    return true
  }

  async function submit() {
    const press = ++presses
    session.set({ error: '' }) // it may say why the last try had to wait
    await pictureHasTold()
    if (isAnswerDue(session.now)) return session.set({ error: WORDS_WAITING })
    if (!(await contentTextsTaken())) return session.set({ error: TEXT_WAITING })
    // Who presses again while his words are awaited hasn't been told anything yet.
    if (press !== presses || tellWaiting()) return
    const { queue } = session.now
    await action(async () => {
      const isForAgent = annotationTasks(queue).length > 0
      overruled.job = answers.job
      overruled.submission = answers.submission
      session.set({
        operationKind: isForAgent ? 'submission' : 'export',
        operationOpen: true,
        ...(isForAgent
          ? { submission: { status: 'preparing' } }
          : { submission: undefined, job: { status: 'rendering', progress: 0 } }),
      })
      unheardRender.write('preparing')
      session.post({ type: 'pause' })
      session.set({ playing: false })
      try {
        const changes = queue.filter(isLocalTask).filter(task => !isMissing(task))
        const designs = new Map(changes.map(task => [task.draftId, toDesign(task)]))
        const { revision } = await commitLocalText()
        if (!session.isOpen()) return
        for (const { draftId } of hiddenIn(session.now)) designs.delete(draftId)
        await (isForAgent ? handOver(revision, [...designs.values()]) : render(revision))
      } catch (error) {
        takeUntold() // the error names them
        if (session.isOpen()) showFailure(isForAgent, videoFailureMessage(error))
        throw error
      }
    })
  }

  function showFailure(isForAgent: boolean, error: string) {
    const requestId = cells.batch?.id
    unheardRender.write(undefined)
    session.set(
      isForAgent
        ? { submission: { status: 'error', ...(requestId && { requestId }), error } }
        : { job: { status: 'error', progress: 0, error } },
    )
  }

  async function render(revision: string) {
    const { queue, state } = session.now
    const changes = queue
      .filter(isLocalTask)
      .filter(task => !isHidden(task, state!.revision))
      .map(({ localEdit }) => localEdit.writeTarget)
    unheardRender.write('rendering')
    const job = await requests!.generate({ sessionId, revision, changes })
    if (!session.isOpen()) return
    session.set({ job })
    if (job.status !== 'rendering' && job.status !== 'done') return
    session.set({ queueOpen: false })
    session.clearSelection()
  }

  async function handOver(revision: string, preserve: ReturnType<typeof toDesign>[]) {
    const { queue, previews } = session.now
    const tasks = annotationTasks(queue)
    const notes = tasks.map(task => noteAt(task, revision))
    const key = JSON.stringify(notes)
    if (cells.batch?.key !== key) cells.batch = { key, id: sentAs(key) ?? crypto.randomUUID() }
    const batch = cells.batch
    batch.results ??= await prepare(notes)
    if (!session.isOpen()) return
    const numbers = taskNumbers(queue, previews)
    const items = batch.results.map((result, index) => ({
      ...result,
      number: numbers.get(tasks[index]!.draftId)!,
    }))
    const earlier = findSent(knownRequest)
    unconfirmed.remember({ ...batch, isDelivered: false, earlier })
    unheardRender.write(undefined) // the batch tells from now on
    const answer = await host
      .transfer({ sessionId, batchId: batch.id, items, revision, preserve })
      .catch((error): VideoSubmission => ({ status: 'error', error: videoFailureMessage(error) }))
    if (!session.isOpen()) return
    const { status = 'submitted', text, summary, error } = answer
    if (status === 'copy') {
      const ids = new Map(tasks.map((task, index) => [task.draftId, items[index]!.annotation.id]))
      storeQueue(
        session.now.queue.map(task => {
          const deliveryId = ids.get(task.draftId)
          return deliveryId ? { ...task, deliveryId } : task
        }),
      )
      return session.set({ submission: { status, text, summary } })
    }
    if (status === 'error' || status === 'cancelled') {
      unconfirmed.remember({ ...batch, earlier })
      throw new Error(error || '修改要求提交失败，请重试')
    }
    unconfirmed.remember({ ...batch, isDelivered: true }) // first: a note may be stored twice, but never nowhere
    const sent = new Map(tasks.map(task => [task.draftId, task.note]))
    // Another view may have added or changed some meanwhile. Changes of texts stay until a film has them.
    storeQueue(session.now.queue.filter(({ draftId, note }) => sent.get(draftId) !== note))
    cells.batch = undefined
    session.set({ queueOpen: false })
    session.clearSelection()
    session.set({
      submission: { ...answer, requestId: batch.id, status },
      notice: '修改要求已提交',
    })
  }

  /** Finds a request's batch. Until the host accepts a new batch, it still reports on the one before. */
  function findSent(requestId: string | undefined) {
    const sent = unconfirmed.read()
    return [sent, sent?.earlier].find(batch => batch && batch.id === requestId)
  }

  function sentAs(key: string): string | undefined {
    const sent = unconfirmed.read()
    return sent?.key === key && sent.id === knownRequest ? sent.id : undefined
  }

  /** What has become of notes that this editor, or an earlier one of this project, has handed over. */
  function followUnconfirmed({ requestId, status, error }: VideoSubmission) {
    const sent = findSent(requestId)
    if (!sent) return
    if (!sent.isDelivered && (status === 'done' || DELIVERED.includes(status))) takeOut(sent)
    if (status === 'done') unconfirmed.forget()
    else if (status === 'error' && session.now.previewFrameReady) {
      const areBack = sent.isDelivered && session.now.taskEditable && takeBack(sent)
      if (areBack) {
        const advice = isAboutShownFilm(sent) ? '' : TO_BE_CHECKED
        session.set({ error: `${error}。${NOTES_ARE_BACK}${advice}` })
      } else if (!isOver(sent) && toldRequest !== requestId) session.set({ error })
      toldRequest = requestId
    }
  }

  /** Takes the notes that the agent has out of the list, unless the user has changed them since they were sent. */
  function takeOut(sent: UnconfirmedBatch) {
    const { queue } = session.now
    const notes: VideoAnnotation[] = JSON.parse(sent.key)
    const identify = ({ frame: _, ...note }: VideoAnnotation) => JSON.stringify(note) // scenes can move a note's frame
    const identifyTask = (task: VideoTask) =>
      isLocalTask(task) ? '' : identify(noteAt(task, notes[0]!.revision))
    const listed = new Set(queue.map(identifyTask))
    const taken = notes.filter(note => listed.has(identify(note)))
    const delivered = new Set(taken.map(identify))
    unconfirmed.remember({ ...sent, key: JSON.stringify(taken), isDelivered: true }) // first, as in `handOver`
    storeQueue(queue.filter(task => !delivered.has(identifyTask(task))))
  }

  /** Whether the user knows it: the notes have come back. A mere refusal may have reached an editor that was just closing. */
  const isOver = ({ id, isDelivered }: UnconfirmedBatch) =>
    isDelivered === undefined && id !== unconfirmed.read()?.id

  const isAboutShownFilm = ({ key }: UnconfirmedBatch) =>
    JSON.parse(key)[0]?.revision === session.now.state!.revision

  /** Puts the notes back into the list, except those that are in it already. Returns false if there are none. */
  function takeBack({ key, id }: UnconfirmedBatch): boolean {
    const { queue } = session.now
    const notes: VideoAnnotation[] = JSON.parse(key)
    if (!notes.length) return false
    const listed = new Set(queue.map(({ draftId }) => draftId))
    const tasks = notes
      .map(note => ({ ...note, draftId: note.draftId ?? crypto.randomUUID() }))
      .filter(({ draftId }) => !listed.has(draftId))
    storeQueue([...tasks, ...queue])
    // If the user sends them again, that new request ends this one. Until then the agent can still finish it.
    unconfirmed.remember({ key, id: crypto.randomUUID(), earlier: { key, id } })
    return true
  }

  /** The host knows no request: the client was started anew, or another account has logged in. */
  function followLost() {
    const { submission, previewFrameReady, taskEditable } = session.now
    const sent = unconfirmed.read()
    const isFollowed = AT_WORK.has(submission?.status ?? '')
    // The client ended before the page could take the notes out of the list.
    const areListed = sent?.isDelivered === false && sent.id === unheard?.id
    // While the agent is still at work, the film is locked anyway.
    if (!(isFollowed || areListed || sent?.isDelivered) || !previewFrameReady || !taskEditable)
      return
    // In a film that has changed since, the agent may have dealt with them.
    const isSameFilm = sent !== undefined && isAboutShownFilm(sent)
    const areBack = sent?.isDelivered === true && isSameFilm && takeBack(sent)
    if (!areBack) unconfirmed.forget()
    if (!isFollowed && !areBack && !areListed) return
    const advice = isSameFilm ? '，可重新生成' : TO_BE_CHECKED
    const error = INTERRUPTED + (areBack || areListed ? NOTES_ARE_BACK + advice : FILM_HAS_CHANGED)
    session.set({ submission: { status: 'error', error }, error })
  }

  async function prepare(notes: VideoAnnotation[]): Promise<VideoPrepared[]> {
    const results: VideoPrepared[] = []
    for (const note of notes) {
      const result = await requests!.annotate(note)
      const hasPicture = Boolean(result.imagePath || result.attachment)
      const isRight = note.includeScreenshot ? result.annotation.hasScreenshot : !hasPicture
      if (!isRight) throw new Error('视频批注运行时版本不一致，请完整重启客户端后重试')
      results.push(result)
    }
    return results
  }

  /** Removes changes of texts that the finished film contains. Those that the user has changed since then stay. */
  function pruneCommitted(isIncluded: (task: VideoTask) => boolean) {
    const { queue } = session.now
    const left = queue.filter(
      task => !task.localEdit || isUnwritten(task.localEdit) || !isIncluded(task),
    )
    if (left.length !== queue.length) storeQueue(left)
  }

  return {
    submit,

    takeJob(job: VideoExport) {
      if (!answers.job) earlierOutput = job.outputId
      if (isOverruled('job', job)) return
      const stage = untold
      untold = null
      const isUnasked = stage === 'preparing' // a film that has ended at the host is an earlier one
      if (stage && job.status !== 'rendering' && (isUnasked || job.status !== 'done')) {
        overruled.job = answers.job
        session.set({ operationKind: 'export', operationOpen: true })
        return showFailure(false, (!isUnasked && job.error) || RENDER_INTERRUPTED)
      }
      session.set({ job: knownOr(session.now.job, job) })
      if (job.status === 'rendering') session.set({ operationKind: 'export', operationOpen: true })
      // The dialog was about a film of an earlier version.
      if (job.status === 'idle' && session.now.operationKind === 'export')
        session.set({ operationOpen: false })
      if (job.status === 'done' && job.revision)
        pruneCommitted(({ revision }) => revision === job.revision)
    },

    takeSubmission(submission: VideoSubmission) {
      knownRequest = submission.requestId
      if (!knownRequest) return followLost()
      followUnconfirmed(submission)
      if (isOverruled('submission', submission)) return
      session.set({ submission: knownOr(session.now.submission, submission) })
      if (AT_WORK.has(submission.status)) session.set({ operationKind: 'submission' })
    },

    /** If this fails, the dialog shows the error. */
    async cancelDirectGeneration() {
      const { operationKind, job, actionBusy } = session.now
      if (operationKind !== 'export' || job.status !== 'rendering' || actionBusy) return
      await runAlone(async () => {
        await requests!.cancelExport({ sessionId })
        const next = await requests!.exportStatus({ sessionId })
        if (!session.isOpen()) return
        session.set({ job: next })
        if (next.status === 'cancelled' || next.status === 'idle')
          session.set({ operationOpen: false })
      })
    },

    saveVideo: () =>
      action(async () => {
        if (!canSave(session.now)) throw new Error(NOT_SAVABLE)
        const { revision, outputId } = session.now.job
        const { saved } = await requests!.saveOutput({
          sessionId,
          revision: revision!,
          outputId: outputId!,
        })
        if (saved && session.isOpen()) session.set({ notice: '视频已保存' })
      }),

    watchGeneration() {
      session.effect(
        ({ job }) => [job.status],
        () => {
          const { status } = session.now.job
          if (status !== 'idle') unheardRender.write(status === 'rendering' ? status : undefined)
        },
      )
      session.effect(
        ({ job, state, submission }) => [job, state?.revision, submission?.outputId],
        () => {
          const { job, state, submission, operationKind, operationOpen } = session.now
          if (job.status !== 'done') return
          const isAboutIt = operationKind === 'export' || submission?.outputId === job.outputId
          // The picture of the new version may come only after the user has closed the dialog.
          if (operationOpen && isAboutIt && job.outputId) {
            shownOutputs.add(job.outputId)
            takeUntold() // the dialog names them
          }
          if (!state || job.revision !== state.revision) return
          pruneCommitted(() => true)
          if (!job.outputId || shownOutputs.has(job.outputId)) return
          shownOutputs.add(job.outputId)
          // The user has changed something since that film was made, and must make a new one before he can save it.
          if (job.outputId === earlierOutput && hasNews(session.now)) return
          takeUntold()
          session.set({
            operationOpen: true,
            ...(submission?.outputId !== job.outputId && { operationKind: 'export' }),
          })
        },
      )
    },
  }
}

/** Remembers how far a new version is, until the page has shown how it ended or the agent has to answer for it. */
function createUnheardRender(sessionId: string) {
  const key = `lattice-video-render:${sessionId}`
  return {
    read() {
      try {
        return localStorage.getItem(key)
      } catch {
        return null
      }
    },
    write(stage: 'preparing' | 'rendering' | undefined) {
      try {
        if (stage) localStorage.setItem(key, stage)
        else localStorage.removeItem(key)
      } catch {
        // The user then has to see for himself that there is no new version.
      }
    },
  }
}

/**
 * The note as the agent gets it. One made in an older revision names only its place: other objects may be there now.
 */
function noteAt(task: VideoTask, revision: string): VideoAnnotation {
  const note = parseVideoAnnotation(task) // in canonical form, so that equal notes give equal texts
  if (note.revision === revision) return note
  const { sourceId: _s, instance: _i, target: _t, elementId: _e, selection: _l, ...rest } = note
  return { ...rest, revision }
}
