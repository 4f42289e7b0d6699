/** An editor may hold a draft that exists nowhere else. These are the ways in which it is saved, or given up. */
import { errorMessage } from '../../../lib/coded-error'
import { runInFrame, topFrame } from '../../../lib/frames'
import type { Sender } from '../../../lib/message-handlers'
import { whilePageLives } from '../../../lib/page-life'
import { quietly } from '../../../lib/quietly'
import type { Closing, MayClose, Saved } from '../contracts'
import { unlessAsked } from '../draft-question'
import { askEditor } from '../view-script'
import { buildOfficeAutoSaveQueryScript } from './kinds'
import type { Stage, View } from './stage'
import { releaseView } from './view-life'

const PDF_FLUSH_MS = 500
/** How long the editor may take to say whether auto-save is on. After that the user is asked about the draft. */
const AUTO_SAVE_QUERY_MS = 5000

/** Calls during a running save share it. */
export async function saveView(stage: Stage, view: View): Promise<Saved> {
  return view.pendingSave ?? saveLatest(stage, view)
}

/**
 * Saves once more after a running save, which may have taken an older draft. Editors queue their saves themselves, and
 * finish what is being typed when they are asked. So they are asked at once: later the user may be typing something else.
 */
export async function saveLatest(stage: Stage, view: View, background = false): Promise<Saved> {
  if (view.mode !== 'edit') return true
  const saving = attempt(stage, view, 'save', async () => {
    if (!(await waitForEditorReady(view))) return false
    return background ? view.host.saveChanges({ background }) : view.host.saveChanges()
  }).finally(() => {
    if (view.pendingSave === saving) view.pendingSave = undefined
  })
  view.pendingSave = saving
  return saving
}

/**
 * Interrupts nobody: for an agent, or long after the user's own click. A running save is awaited, since it may have begun
 * before the agent's write. Refused where the user has given up changes, which would be saved with it.
 */
export async function saveBesideUser(stage: Stage, view: View): Promise<boolean> {
  if (view.mode !== 'edit') return true
  if (view.mayClose === 'discard') return false
  return unlessAsked(view.page, async () => {
    await view.pendingSave
    const saved = await attempt(stage, view, 'save', async () => {
      return (
        (await waitForEditorReady(view)) &&
        view.host.saveChanges({ background: true, besideUser: true })
      )
    })
    return !!saved
  })
}

/** Whether the view may close. With auto-save on it is saved; otherwise the editor asks the user. */
export async function requestCloseView(stage: Stage, view: View): Promise<MayClose> {
  if (view.leaving) return view.leaving
  if (view.mode !== 'edit') return true
  if (!(await waitForEditorReady(view)) && !hasFailedAgain(view)) return false
  view.mayClose = await attempt(stage, view, 'close guard', async () => {
    if ((await isAutoSaveOn(stage, view)) && (await saveLatest(stage, view)) === true) return true
    await view.pendingSave
    return view.life !== 'gone' && view.host.requestClose()
  })
  return view.mayClose
}

/** Whether all of them may close. */
export async function requestCloseViews(stage: Stage, views: View[]): Promise<boolean> {
  for (const view of views) {
    await view.leaving
    if (!mayHoldDraft(view) || (await requestCloseView(stage, view))) continue
    for (const staying of views) staying.mayClose = false
    return false
  }
  return true
}

export async function discardView(stage: Stage, view: View): Promise<boolean> {
  const isDiscarded = await attempt(stage, view, 'discard', async () => {
    if (view.life !== 'failed') await view.host.discardChanges()
    return true
  })
  if (isDiscarded) releaseView(stage, view)
  return isDiscarded
}

const CLOSINGS = {
  release: releaseView,
  close: closeView,
  abandon: abandonView,
} satisfies Record<Closing, unknown>

export function closeResource(
  stage: Stage,
  resourceId: string,
  owner: Sender,
  closing: Closing = 'release',
): boolean {
  const resumable = stage.defaultsOf(owner)?.resumablePdfs
  const suspended = [...(resumable ?? [])].filter(([, pdf]) => pdf.resourceId === resourceId)
  for (const [key] of suspended) resumable?.delete(key)

  const views = stage.viewsOf(owner).filter(view => view.resourceId === resourceId)
  for (const view of views) CLOSINGS[closing](stage, view)
  return suspended.length + views.length > 0
}

/** For an owner that needs the view no more. A draft that is being saved, or could not be saved, is not given up by this. */
export function closeView(stage: Stage, view: View) {
  if (view.leaving) view.isTabClosed = true
  // The page closes a film without asking its editor, which may still be taking the last words.
  else if (view.life === 'kept' || view.kind === 'video') abandonView(stage, view)
  else releaseView(stage, view)
}

/** Hides the view at once, saves it and closes it. When the save fails, the view is kept with its draft. */
export function leaveView(stage: Stage, view: View): Promise<boolean> {
  if (view.leaving) return view.leaving
  if (view.life !== 'failed') view.life = 'leaving'
  view.desiredVisible = false
  // A hidden editor needs its timers and animation frames to finish a save.
  quietly(() => view.page.setBackgroundThrottling(false))
  view.playback?.finish()
  stage.overlays.hideTooltip(view)
  stage.overlays.deactivate(view)
  quietly(() => view.host.setVisible(false))

  view.leaving = saveAndClose(stage, view).finally(() => {
    view.leaving = undefined
  })
  return view.leaving
}

/** For a view whose owner is gone. Nobody can be asked there any more, so its draft is saved as on a task switch. */
export function abandonView(stage: Stage, view: View) {
  if (mayHoldDraft(view) && !view.mayClose) void leaveForGood(stage, view)
  else releaseView(stage, view)
}

/** On a busy computer a page can miss its time to save. It is asked once more when it answers again. */
async function leaveForGood(stage: Stage, view: View) {
  if (await leaveView(stage, view)) return
  await whilePageLives(view.page, view.page.executeJavaScript('0')).catch(() => {}) // it can't answer any more
  if (view.life === 'kept') await leaveView(stage, view)
}

/** False also for an editor that never showed its document, and for one that has failed and can't save. */
export function mayHoldDraft(view: View): boolean {
  return view.mode === 'edit' && view.saveReady && view.state !== 'error' && view.life !== 'gone'
}

async function saveAndClose(stage: Stage, view: View): Promise<boolean> {
  if (view.kind === 'pdf' && view.saveReady) await flushReadingState(view)
  const isSafe =
    view.mode !== 'edit' || (view.saveReady && (await saveLatest(stage, view, true)) === true)
  if (!isSafe && mayHoldDraft(view)) {
    view.life = 'kept'
    return false
  }
  releaseView(stage, view, isSafe)
  return true
}

/** The PDF editor stores its page and zoom when it is left. */
async function flushReadingState({ page }: View) {
  const frame = topFrame(page)
  const script = `void window.dispatchEvent(new Event('pagehide'))`
  if (frame) await runInFrame(frame, script, { deadlineMs: PDF_FLUSH_MS })
}

/** An editor that shows a prompt is "ready" for its owner before it can save. */
async function waitForEditorReady(view: View): Promise<boolean> {
  await view.saveReadyWait.promise
  return mayHoldDraft(view) && !view.page.isDestroyed()
}

/** Whether the editor was loaded again and could not show its document. It still tells whether it may close. */
function hasFailedAgain({ saveReady, state, life, page }: View): boolean {
  const isAlive = life === 'open' && !page.isDestroyed() && !page.isCrashed()
  return saveReady && state === 'error' && isAlive
}

async function isAutoSaveOn(stage: Stage, { page, kind }: View): Promise<boolean> {
  try {
    const script = buildOfficeAutoSaveQueryScript(kind)
    return (await askEditor(page, script, AUTO_SAVE_QUERY_MS)) === true
  } catch (error) {
    stage.log(`editor auto-save preference unavailable (${kind}): ${errorMessage(error)}`)
    return false
  }
}

/** False when it fails. */
async function attempt<Answer>(
  stage: Stage,
  view: View,
  what: string,
  work: () => Promise<Answer>,
): Promise<Answer | false> {
  try {
    return await work()
  } catch (error) {
    stage.log(`editor ${what} failed (${view.kind}): ${errorMessage(error)}`)
    return false
  }
}
