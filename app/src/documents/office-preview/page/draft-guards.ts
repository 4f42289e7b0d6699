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
  /** Who was signed in last: the open documents are his, and what agents may do with films. */
  let account = ''

  /** Whether everything that was typed is on disk. */
  const saveCloudEdits = async () =>
    ((await manager()?.saveResources(cloudResourceIds())) ?? true) === true

  /** Which documents are asked whether they may close: all but the copies of cloud files, which are simply saved. */
  function isAsked() {
    const inCloud = cloudResourceIds()
    return (id: string) => !inCloud.includes(id)
  }
  const closeDocuments = async () => manager()?.requestCloseResources(isAsked()) ?? true

  /** The empty text without a login. */
  const readAccount = () =>
    sources()
      .getAccountHash()
      .catch(() => '')

  return {
    cloudResourceIds,
    saveCloudEdits,
    closeDocuments,
    /** A question would keep the others waiting. Whatever can't be saved without one asks when it closes. */
    saveDocuments: async () => manager()?.saveResources(undefined, { background: true }),
    /** Whether `closeDocuments` was agreed to, and the user hasn't touched a document since. */
    areDocumentsAgreed: () => manager()?.mayResourcesClose(isAsked()) ?? true,
    forgetAgreements: () => manager()?.forgetAgreements(),

    /** A reload releases every view of the window. */
    prepareReload: async () => (await saveCloudEdits()) && closeDocuments(),

    /** True for every open editor: most can say only after a while whether they hold changes. */
    mayBeUnsaved: () => manager()?.mayHoldDrafts() ?? false,

    /** After a document has opened. */
    async noteAccount() {
      account = (await readAccount()) || account
    },

    /**
     * Files opened from the system belong to no account. A login is renewed at any moment, also while the user is
     * typing, and then every view stays.
     */
    async releaseAccountViews() {
      const now = await readAccount()
      const left = account
      account = now || left
      if (now && now === left) return
      manager()?.dispose({
        preserveResource: id => sources().hasResource(id),
        // Read anew, since the client doesn't announce a login that it has imported itself.
        isAccountBack: async () => !left || left === (await readAccount()),
      })
      onAccountLeft()
    },
  }
}
