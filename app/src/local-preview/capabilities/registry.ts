/** The living capabilities: who owns them, how long they last, and everything that ends with one. */
import { randomBytes, randomUUID } from 'node:crypto'
import type { WebContents } from 'electron'
import { type AttestedOwner, isUnchanged, type VmAuthorizer } from '../../bridge/frame-owner'
import { hasEnded, watchNavigations } from '../../window/navigation-watcher'
import { describeVersion, type LocalPreviewCapability, type PreviewScope } from './capability'
import type { FileReport } from './watcher'

const DEFAULT_TTL_MS = 60 * 60 * 1000
const DEFAULT_MAX_CAPABILITIES = 128
/**
 * For a page that may live on and should learn of the end; one that was left or destroyed gets no
 * notice.
 */
const WITH_NOTICE = { notifyOwner: true }

interface RegistryOptions {
  authorizer: Required<VmAuthorizer>
  now: () => number
  onRevoked: (capability: LocalPreviewCapability) => void
}

/**
 * Keeps each capability in two maps, by id and by token, which `add` fills and `revoke` empties
 * together. Every end, be it by idleness, eviction, a failed notice or the page's going, runs
 * through `revoke`, so the clean-up stands in one place.
 */
export function createCapabilityRegistry({ authorizer, now, onRevoked }: RegistryOptions) {
  const byId = new Map<string, LocalPreviewCapability>()
  const byToken = new Map<string, LocalPreviewCapability>()
  /** The pages that own a capability, each with how to stop watching it. */
  const pages = new Map<WebContents, () => void>()

  // A copy, so a loop over it may revoke as it goes.
  const all = () => [...byId.values()]
  const isRegistered = ({ resourceId }: LocalPreviewCapability) => byId.has(resourceId)

  return {
    byId: (resourceId: string) => byId.get(resourceId),
    byToken: (token = '') => byToken.get(token),
    all,
    isCurrentOwner,
    ownerIsActive,
    revoke,

    add(
      scope: PreviewScope,
      stat: FileReport['stat'],
      { owner, notify }: Pick<LocalPreviewCapability, 'owner' | 'notify'>,
    ): LocalPreviewCapability {
      // Comes before the registration, so there are never more than 128, and before `trackOwner`,
      // because evicting a page's last capability also stops the watching of that page.
      evictOldestIfNeeded()
      const capability: LocalPreviewCapability = {
        ...scope,
        ...describeVersion(scope, stat),
        resourceId: randomUUID(),
        token: randomBytes(24).toString('hex'),
        owner,
        notify,
        revision: 1,
        lastAccessAt: now(),
        activeFileHandles: new Set(),
        activeStreams: new Set(),
      }
      byId.set(capability.resourceId, capability)
      byToken.set(capability.token, capability)
      trackOwner(owner.contents)
      return capability
    },

    touch(capability: LocalPreviewCapability) {
      capability.lastAccessAt = now()
    },

    /** No timer runs: a capability that was left idle too long ends when it is next met. */
    revokeIfExpired(capability: LocalPreviewCapability): boolean {
      // True only when this call ended it; idle for exactly an hour is already too long.
      return now() - capability.lastAccessAt >= DEFAULT_TTL_MS && revoke(capability, WITH_NOTICE)
    },

    /** Begins the next revision, for which the owner is attested again. */
    recordChange(capability: LocalPreviewCapability, { eventType, stat }: FileReport) {
      if (!isRegistered(capability)) return
      Object.assign(capability, describeVersion(capability, stat), {
        revision: capability.revision + 1,
        authorizedRevision: undefined,
        servedEntryRevision: undefined,
        lastAccessAt: now(),
      })
      const { versionTag } = capability
      // Without a current owner that could be told of the new revision, the capability ends.
      const isTold = ownerIsActive(capability) && tell(capability, { eventType, versionTag })
      if (!isTold) revoke(capability, WITH_NOTICE)
    },
  }

  /** Whether the same document shows the same address, under the same login and device identity. */
  function isCurrentOwner(owner: AttestedOwner): boolean {
    if (!isUnchanged(owner)) return false
    if (authorizer.getGeneration() !== owner.authorizationGeneration) return false
    try {
      // Asked for afresh, because the generation moves only when the authorizer itself looks: a
      // changed device identity can show here first.
      return authorizer.getIdentityHash() === owner.localDeviceId
    } catch {
      return false // what can't be confirmed is refused
    }
  }

  function ownerIsActive(capability: LocalPreviewCapability): boolean {
    return isRegistered(capability) && isCurrentOwner(capability.owner)
  }

  // Ends a capability once: a second call finds it unregistered and returns false, so `onRevoked`
  // runs a single time for each.
  function revoke(capability: LocalPreviewCapability, { notifyOwner = false } = {}): boolean {
    if (!isRegistered(capability)) return false
    // Asks less than `isCurrentOwner` does: after a change of login the page can still be told.
    if (notifyOwner && isUnchanged(capability.owner)) {
      // The notice carries a revision of its own, say 4 after 3, so an entry address with revision
      // 3 is no longer current.
      capability.revision++
      capability.servedEntryRevision = undefined
      tell(capability, { eventType: 'revoked' })
    }
    // Unregistered before the clean-up, so that a call back into `revoke` from there returns at
    // once and `untrackOwner` no longer counts this one.
    byId.delete(capability.resourceId)
    byToken.delete(capability.token)
    onRevoked(capability)
    for (const stream of capability.activeStreams) stream.destroy()
    for (const handle of capability.activeFileHandles) handle.close().catch(() => {}) // it was only read
    capability.activeFileHandles.clear()
    capability.watcher?.close()
    untrackOwner(capability.owner.contents)
    return true
  }

  /** False when the page could not be told. */
  function tell(
    { notify, resourceId, revision }: LocalPreviewCapability,
    change: { eventType: FileReport['eventType'] | 'revoked'; versionTag?: string },
  ): boolean {
    try {
      notify({ resourceId, revision, ...change })
      return true
    } catch {
      return false
    }
  }

  function evictOldestIfNeeded() {
    if (byId.size < DEFAULT_MAX_CAPABILITIES) return
    // Oldest by last access, not by creation; of equals, the one added first goes.
    const oldest = all().reduce((one, other) =>
      other.lastAccessAt < one.lastAccessAt ? other : one,
    )
    revoke(oldest, WITH_NOTICE)
  }

  // One watch serves all capabilities of a page, so only the first sets it up.
  function trackOwner(contents: WebContents) {
    if (pages.has(contents)) return
    const revokeOwned = () => revokeWhere(() => true)
    const revokeWhere = (isOver: (owner: AttestedOwner) => boolean) => {
      for (const capability of all())
        if (capability.owner.contents === contents && isOver(capability.owner)) revoke(capability)
    }
    const stopWatching = watchNavigations(contents, {
      replaced: navigation => revokeWhere(owner => hasEnded(owner, navigation)),
    })
    contents.on('destroyed', revokeOwned)
    pages.set(contents, () => {
      stopWatching()
      contents.off('destroyed', revokeOwned)
    })
  }

  function untrackOwner(contents: WebContents) {
    // With two previews in one page, the end of the first returns here and that of the second
    // stops the watching.
    if (all().some(({ owner }) => owner.contents === contents)) return
    pages.get(contents)?.()
    pages.delete(contents)
  }
}

export type CapabilityRegistry = ReturnType<typeof createCapabilityRegistry>
