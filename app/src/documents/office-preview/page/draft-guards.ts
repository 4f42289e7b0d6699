/** What becomes of open documents when the client quits, reloads the workspace or changes its login. */
import type { DocumentSources, OfficePreviewManager } from '../contracts'

export interface DraftGuardOptions {
  /** Undefined until a page has used a document. */
  manager: () => OfficePreviewManager | undefined
  sources: () => DocumentSources | undefined
}

export function createDraftGuards({ manager, sources }: DraftGuardOptions) {
  const cloudResourceIds = () => sources()?.cloudResourceIds() ?? []
  /** Whose documents are open. */
  let account: Promise<string> | undefined

  const saveCloudEdits = async () => manager()?.saveResources(cloudResourceIds()) ?? true

  /** Copies of cloud files are saved instead; every other editor saves or asks the user. */
  function isAsked() {
    const inCloud = cloudResourceIds()
    return (id: string) => !inCloud.includes(id)
  }
  const closeDocuments = async () => manager()?.requestCloseResources(isAsked()) ?? true

  /** The empty text without a login. */
  function noteAccount() {
    account = sources()
      ?.getAccountHash()
      .catch(() => '')
    return account
  }

  return {
    cloudResourceIds,
    noteAccount,
    saveCloudEdits,
    closeDocuments,
    saveDocuments: async () => manager()?.saveResources(),
    /** Whether they have agreed to close, and the user hasn't worked on since then. */
    areDocumentsAgreed: () => manager()?.mayResourcesClose(isAsked()) ?? true,

    async saveForQuit() {
      await manager()?.endCompositions()
      return saveCloudEdits()
    },

    /** A reload releases every view of the window. */
    prepareReload: async () => (await saveCloudEdits()) && closeDocuments(),

    /** Most editors tell only after a while whether they hold changes, so every open one counts. */
    mayBeUnsaved: () => manager()?.mayHoldDrafts() ?? false,

    /**
     * Files opened from the system belong to no account. A login is renewed at any moment, also while the user is
     * typing, and then every view stays.
     */
    async releaseAccountViews() {
      const before = account
      const now = await noteAccount()
      if (now && now === (await before)) return
      manager()?.dispose({ preserveResource: id => !!sources()?.hasResource(id) })
    },
  }
}

export type DraftGuards = ReturnType<typeof createDraftGuards>
