/** The guide as pages reach it: only for the files that they own. Without a guide nothing happens. */
import type { DocumentEntries, Owner } from '../entries'
import type { DefaultGuide } from './guide'

const MAX_LISTED_FILES = 1000
const NO_INVITATION = { visible: false, pending: false, fileId: '' }

export function guideForOwners(guide: DefaultGuide | undefined, owned: DocumentEntries['owned']) {
  // The returned function looks the file up afresh on each call, so the guide can ask again after
  // a wait. It turns false once the frame has gone to another origin.
  const stillOwned = (fileId: unknown, owner: Owner) => () => !!owned(fileId, owner)

  return {
    configureDefaults: (raw: unknown, fromCache: boolean) => guide?.configure(raw, fromCache),

    async openedDefaults(fileId: unknown, token: unknown, owner: Owner) {
      const entry = owned(fileId, owner)
      // The token has to be in this entry's own set. Registering a file again adds a token and
      // keeps the earlier ones.
      if (typeof token === 'string' && entry?.defaultOpenTokens.has(token))
        await guide?.opened(entry.fileId, token, entry.realPath, stillOwned(fileId, owner))
    },

    async viewDefaults(fileIds: unknown, selected: unknown, owner: Owner) {
      const isList = Array.isArray(fileIds) && fileIds.length <= MAX_LISTED_FILES
      // One file that the caller doesn't own refuses the whole list. An empty list passes `every`
      // and reaches the guide. The length is tested first, so 1001 ids cause no lookups.
      if (!guide || !isList || !fileIds.every(id => owned(id, owner))) return NO_INVITATION
      return guide.view(fileIds, selected, fileId => stillOwned(fileId, owner))
    },

    shownDefaults(fileId: unknown, owner: Owner): boolean {
      const entry = owned(fileId, owner)
      return !!entry && !!guide?.shown(entry.fileId)
    },

    dismissDefaults(fileId: unknown, owner: Owner) {
      const entry = owned(fileId, owner)
      if (entry) guide?.dismiss(entry.fileId)
    },

    async requestDefaults(fileId: unknown, owner: Owner) {
      const entry = owned(fileId, owner)
      if (entry) await guide?.request(entry.fileId)
    },
  }
}
