/**
 * One open video session: how it is put together, starts and ends. Each subject has a module of its own, which is given
 * the session and those modules before it that it needs. Components only show the state and call the operations.
 */
import { createContents } from './contents'
import { createDirectDrag } from './direct-drag'
import { createEvidence } from './evidence'
import { createGeneration } from './generation'
import { createInlineText } from './inline-text'
import { createLocalEditCommands } from './local-edit-commands'
import { createNoteFrames } from './note-frames'
import { createNotes } from './notes'
import { createPictureGuard } from './picture-guard'
import { createPreview } from './preview'
import { createProjectChanges } from './project-changes'
import { createQueue } from './queue'
import { createRefresh } from './refresh'
import { createSelection } from './selection'
import { createSession, type Session, type SessionOptions } from './session'
import { isEditingLocked } from './state'
import { createTextFields } from './text-fields'
import { createTextHistory } from './text-history'

const NOTICE_MS = 3200

export type Workspace = ReturnType<typeof createWorkspace>

export function createWorkspace(options: SessionOptions) {
  const session = createSession(options)
  const queue = createQueue(session)
  const noteFrames = createNoteFrames(session, queue)
  const evidence = createEvidence(session)
  const guard = createPictureGuard(session)
  const history = createTextHistory(session, queue)
  const edits = createLocalEditCommands(session, queue, guard, history)
  const fields = createTextFields(session, history, edits)
  const drag = createDirectDrag(session, fields)
  const selection = createSelection(session, queue, edits, drag)
  const contents = createContents(session, edits, fields)
  const inlineText = createInlineText(session, guard, history, fields, contents)
  const refresh = createRefresh(session, queue, noteFrames, edits, inlineText, guard)
  const project = createProjectChanges(session, queue, history, edits, fields, refresh)
  const notes = createNotes(session, queue, evidence, history, edits, fields, refresh)
  const generation = createGeneration(session, queue, contents, inlineText, refresh, project)
  const preview = createPreview(
    session,
    guard,
    history,
    edits,
    drag,
    selection,
    contents,
    inlineText,
    project,
  )

  /** The order matters: in one round, later effects see the changes of earlier ones. */
  function addEffects() {
    lockWhileNotEditable()
    guard.watchPicture()
    preview.watchPreview()
    refresh.watchSuspension()
    drag.watchDirectDrag()
    inlineText.watchInlineText()
    edits.watchLocalEdits()
    contents.watchContents()
    evidence.watchEvidence()
    generation.watchGeneration()
    queue.watchQueue()
    refresh.startPolling(generation.takeJob, generation.takeSubmission)
    clearNoticeInTime(session)
  }

  /** Clears the selection when editing becomes locked, and again whenever the project changes during the lock. */
  function lockWhileNotEditable() {
    session.effect(
      now => [isEditingLocked(now), isEditingLocked(now) && now.state?.project],
      () => {
        if (!isEditingLocked(session.now)) return
        drag.cancelDirectDrag()
        session.clearSelection()
        session.set({
          contentsOpen: false,
          queueOpen: false,
          legacyOpen: false,
          removed: undefined,
          selectionVersion: session.now.selectionVersion + 1,
        })
      },
    )
  }

  return Object.assign(session, {
    ...queue,
    ...guard,
    ...history,
    ...edits,
    ...drag,
    ...selection,
    ...contents,
    ...inlineText,
    ...refresh,
    ...project,
    ...notes,
    ...generation,
    ...preview,
    text: fields,

    /** Begins with the first refresh; returns how to end the session. */
    start() {
      const { sessionId, requests } = options
      const videoChangesWritten = () => inlineText.typedTextsTaken().then(project.writeChanges)
      Object.assign(globalThis, { videoChangesWritten, videoLocked: refresh.lock })
      if (!requests) {
        session.set({ error: '视频创作运行时不可用，请完整重启开发客户端后重试' })
        return session.end
      }
      addEffects()
      return () => {
        session.end()
        requests.close({ sessionId }).catch(() => {}) // the host closes its side in any case
      }
    },
  })
}

function clearNoticeInTime(session: Session) {
  session.effect(
    ({ notice }) => [notice],
    () => {
      if (!session.now.notice) return
      const timer = setTimeout(() => session.set({ notice: '' }), NOTICE_MS)
      return () => clearTimeout(timer)
    },
  )
}
