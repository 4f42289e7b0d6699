/** Saves an editor's draft: on request, and with auto-save every 30 seconds and when the window loses the focus. */
import type { Saved, SaveOptions } from '../../app/src/documents/office-preview/contracts'
import { createSerialQueue } from '../../app/src/lib/serial-queue'
import type { SaveError } from '../host/channels'
import { host } from './setting.page'

const AUTO_SAVE_INTERVAL_MS = 30_000

/** Thrown by `takeDraft` when the file can't hold what was typed. The message is for the user. */
export class UnwritableDraft extends Error {}

export interface Draft {
  /** What the backend's `serialize` gets. If the page writes the file format itself, these are the new file's bytes. */
  payload: unknown
  /** Called when this draft is on disk. The user may have typed on since it was taken. */
  onSaved(): void
}

export interface Saveable {
  isDirty(): boolean
  /** Called only if there are unsaved changes. Returns nothing if the user has cancelled the save. */
  takeDraft(options: SaveOptions): Draft | undefined | Promise<Draft | undefined>
  /** Called when the file didn't take the user's own save. True if he has chosen a way in which it will, for a second try. */
  solveFailure?(error: SaveError): Promise<boolean>
  /** Whether there is input that the document doesn't hold yet, such as a cell being typed. */
  isTyping?(): boolean
  /** Brings that input into the document. Auto-save never interrupts it. */
  finishTyping?(): unknown
  /** Does so for the user's own save, or before a question that he may cancel, and he types on in the same place. */
  writeTyped?(): unknown
}

export type Saving = ReturnType<typeof createSaving>

export function createSaving(editor: Saveable, onChange: () => void) {
  const inTurn = createSerialQueue().run
  /** `error` is the last save's, and `refusal` says more about it. */
  const state: { isSaving: boolean; error?: SaveError; refusal?: string } = { isSaving: false }
  const isUnsaved = () => editor.isDirty() || !!editor.isTyping?.()

  return {
    state,
    isUnsaved,

    async save(options: SaveOptions = {}, finishTyping = editor.finishTyping): Promise<Saved> {
      // Not after a running save: the user may be typing again by then, and the rest would go into the next cell.
      const finished = options.besideUser ? undefined : finishTyping?.()
      return inTurn(async () => {
        await finished
        if (!(await write(options))) return false
        return !isUnsaved() || 'typedOn'
      })
    },

    hasUnsavedChanges: () =>
      inTurn(async () => {
        await (editor.writeTyped ?? editor.finishTyping)?.()
        return isUnsaved()
      }),

    keepSaving(isOn: () => boolean) {
      const autoSave = () => void (isOn() && inTurn(() => write({ background: true })))
      setInterval(autoSave, AUTO_SAVE_INTERVAL_MS)
      addEventListener('blur', autoSave)
    },
  }

  async function write(options: SaveOptions): Promise<boolean> {
    if (!editor.isDirty()) return true
    Object.assign(state, { isSaving: true, error: undefined, refusal: undefined })
    onChange()
    try {
      const draft = await editor.takeDraft(options)
      if (!draft) return false
      state.error = (await host.save(draft.payload, !!options.background)).error
      if (!state.error) draft.onSaved()
      else if (!options.background && (await editor.solveFailure?.(state.error)))
        return await write(options)
    } catch (error) {
      console.error('The draft could not be written:', error)
      state.error = 'unavailable'
      if (error instanceof UnwritableDraft) state.refusal = error.message
    } finally {
      state.isSaving = false
      onChange()
    }
    return !state.error
  }
}
