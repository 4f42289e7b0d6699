/** What becomes of open documents when the client quits, reloads the workspace or changes its login. */
import type { DocumentSources, OfficePreviewManager } from '../contracts'

interface DraftGuardOptions {
  /** Undefined until a page has used a document. */
  manager: () => OfficePreviewManager | undefined
  sources: () => DocumentSources
  /** Called when nobody, or somebody else, is signed in. */
  onAccountLeft: () => void
}

export function createDraftGuards({ manager, sources, onAccountLeft }: DraftGuardOptions) {
  const cloudResourceIds = () => sources().cloudResourceIds()
  /** The account to which the open documents belong, and what agents may do with films. */
  let account: Promise<string> | undefined

  const saveCloudEdits = async () => manager()?.saveResources(cloudResourceIds()) ?? true

  /** Which documents are asked whether they may close: all but the copies of cloud files, which are simply saved. */
  function isAsked() {
    const inCloud = cloudResourceIds()
    return (id: string) => !inCloud.includes(id)
  }
  const closeDocuments = async () => manager()?.requestCloseResources(isAsked()) ?? true

  /** The empty text without a login. */
  function noteAccount() {
    account = sources()
      .getAccountHash()
      .catch(() => '')
    return account
  }

  return {
    cloudResourceIds,
    noteAccount,
    saveCloudEdits,
    closeDocuments,
    saveDocuments: async () => manager()?.saveResources(),
    /** Whether `closeDocuments` was agreed to, and the user hasn't touched a document since. */
    areDocumentsAgreed: () => manager()?.mayResourcesClose(isAsked()) ?? true,

    async saveForQuit() {
      await manager()?.endCompositions()
      return saveCloudEdits()
    },

    /** A reload releases every view of the window. */
    prepareReload: async () => (await saveCloudEdits()) && closeDocuments(),

    /** True for every open editor: most can say only after a while whether they hold changes. */
    mayBeUnsaved: () => manager()?.mayHoldDrafts() ?? false,

    /**
     * Files opened from the system belong to no account. A login is renewed at any moment, also while the user is
     * typing, and then every view stays.
     */
    async releaseAccountViews() {
      const before = account
      const now = await noteAccount()
      const left = await before
      if (now && now === left) return
      manager()?.dispose({
        preserveResource: id => sources().hasResource(id),
        isAccountBack: async () => !left || left === (await account),
      })
      onAccountLeft()
    },
  }
}
