/** What becomes of open documents when the client quits, reloads the workspace or changes its login. */
import type { DocumentSources, OfficePreviewManager } from '../contracts'

export interface DraftGuardOptions {
  /** Undefined until a page has used a document. */
  manager: () => OfficePreviewManager | undefined
  sources: () => DocumentSources | undefined
}

export function createDraftGuards({ manager, sources }: DraftGuardOptions) {
  const cloudResourceIds = () => sources()?.cloudResourceIds() ?? []
  /** The cloud copies whose latest save here has failed. */
  const unsaved = new Set<string>()

  async function saveCloudEdits(): Promise<boolean> {
    let areAllSaved = true
    for (const id of cloudResourceIds()) {
      const isSaved = (await manager()?.saveResources([id])) ?? true
      if (isSaved) unsaved.delete(id)
      else unsaved.add(id)
      areAllSaved &&= isSaved
    }
    return areAllSaved
  }

  /** Copies of cloud files are saved instead; every other editor saves or asks the user. */
  async function closeDocuments(): Promise<boolean> {
    const inCloud = cloudResourceIds()
    return manager()?.requestCloseResources(id => !inCloud.includes(id)) ?? true
  }

  return {
    cloudResourceIds,
    saveCloudEdits,
    closeDocuments,
    saveDocuments: async () => manager()?.saveResources(),

    /** A reload releases every view of the window. */
    prepareReload: async () => (await saveCloudEdits()) && closeDocuments(),

    /** Most editors tell only after a while whether they hold changes, so every open one counts. */
    mayBeUnsaved: () => manager()?.mayHoldDrafts() ?? false,

    /**
     * Files opened from the system belong to no account. A cloud copy that could not be saved stays too: a login is
     * renewed at any moment, also while the user is typing, and the view holds the only draft.
     */
    releaseAccountViews() {
      const preserveResource = (id: string) => unsaved.has(id) || !!sources()?.hasResource(id)
      manager()?.dispose({ preserveResource })
    },
  }
}

export type DraftGuards = ReturnType<typeof createDraftGuards>
