/** Whether an editor holds changes that are not on disk. Each kind has its own way to tell. */
import type { WebContents } from 'electron'
import { sendToFrame, topFrame } from '../../../lib/frames'
import type { MessageHandlers, Sender } from '../../../lib/message-handlers'
import { withTimeLimit } from '../../../lib/time-limit'
import { fieldsOf } from '../../../lib/values'
import type { ViewKind } from '../contracts'
import {
  DOCS_CLOSE_CHECK,
  DOCS_CLOSE_CHECK_RESULT,
  MARKDOWN_DIRTY_CHANGED,
  WORKBOOK_PENDING_EDITS,
} from '../editor-channels'
import { askEditor } from '../view-script'
import type { Stage, View } from './stage'

const DOCX_DIRTY_QUERY_MS = 2000
/** The button is enabled only while there are changes. */
const MARKDOWN_SAVE_DISABLED = `document.querySelector('.ribbon-tabs > button.qa-btn')?.disabled`

/** Null when the editor can't tell. */
type Unsaved = boolean | null

export function trackUnsavedChanges(stage: Pick<Stage, 'viewOfPage'>, handlers: MessageHandlers) {
  const reportedDirty = new WeakMap<WebContents, boolean>()
  const docxQueries = new Map<
    WebContents,
    { answer: Promise<Unsaved>; settle(is: Unsaved): void }
  >()
  const viewOf = (kind: ViewKind) => (sender: Sender) => {
    const view = stage.viewOfPage(sender.contents)
    return view?.kind === kind ? view : null
  }

  const stops = [
    handlers.listen(WORKBOOK_PENDING_EDITS, viewOf('xlsx'), (count, { page }) => {
      const isCount = typeof count === 'number' && Number.isSafeInteger(count) && count >= 0
      if (isCount) reportedDirty.set(page, count > 0)
    }),
    handlers.listen(MARKDOWN_DIRTY_CHANGED, viewOf('markdown'), (isDirty, { page }) => {
      reportedDirty.set(page, isDirty === true)
    }),
    handlers.listen(DOCS_CLOSE_CHECK_RESULT, viewOf('docx'), (result, { page }) => {
      docxQueries.get(page)?.settle(result === true || fieldsOf(result).dirty === true)
    }),
  ]

  const askByKind: Record<ViewKind, (view: View) => Unsaved | Promise<Unsaved>> = {
    docx: ({ page }) => docxQueries.get(page)?.answer ?? askDocx(page),
    xlsx: ({ page }) => reportedDirty.get(page) ?? false,
    pptx: ({ page }) => askEditor(page, 'window.slidesApi?.isDirty?.()') as Promise<Unsaved>,
    // A missed message must not hide what the user typed.
    markdown: ({ page }) => reportedDirty.get(page) || askMarkdown(page),
    pdf: () => false,
    text: ({ host }) => host.hasPendingChanges?.() ?? null,
    video: () => false, // its page stores what isn't part of the film yet
  }

  return {
    async recordHasUnsavedChanges(view: View | undefined): Promise<Unsaved> {
      if (view?.mode !== 'edit' || view.page.isDestroyed()) return false
      return askByKind[view.kind](view)
    },

    stop() {
      for (const stop of stops) stop()
    },
  }

  function askDocx(page: WebContents): Promise<Unsaved> {
    const { promise, resolve: settle } = Promise.withResolvers<Unsaved>()
    const answer = withTimeLimit(promise, DOCX_DIRTY_QUERY_MS, () => null).finally(() =>
      docxQueries.delete(page),
    )
    docxQueries.set(page, { answer, settle })
    if (!sendToFrame(topFrame(page), DOCS_CLOSE_CHECK, undefined)) settle(null)
    return answer
  }
}

async function askMarkdown(page: WebContents): Promise<Unsaved> {
  const isDisabled = await askEditor(page, MARKDOWN_SAVE_DISABLED).catch(() => null)
  return typeof isDisabled === 'boolean' ? !isDisabled : null
}
