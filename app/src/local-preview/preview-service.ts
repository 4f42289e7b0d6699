/**
 * Lets the page of this computer's own device show a local file. The page gets neither path nor bytes, only an
 * address that exists inside the client and that only its own frames can load.
 */
import { type AttestedOwner, isSameOwner, type VmAuthorizer } from '../bridge/frame-owner'
import { steadyNow } from '../lib/clock'
import { codedError } from '../lib/coded-error'
import type { Sender } from '../lib/message-handlers'
import { chooseScope, type LocalPreviewCapability } from './capabilities/capability'
import { createCapabilityRegistry } from './capabilities/registry'
import { createLocalPreviewWatcher } from './capabilities/watcher'
import { createFrameBindings } from './frames/frame-bindings'
import { createNavigationPolicy } from './frames/navigation-policy'
import { createRequestGate } from './frames/request-gate'
import type { LocalPreviewOpenResult, PreviewCheck } from './page/channels'
import { type PathPolicyOptions, resolveLocalPreviewPath } from './paths/path-policy'
import { buildPreviewUrl } from './preview-urls'
import { createRequestHandler } from './requests/request-handler'

interface PreviewServiceOptions {
  /**
   * Required, because here even the optional parts of the authorizer must be present; the request
   * handler makes do with the plain type.
   */
  authorizer: Required<VmAuthorizer>
  /**
   * Not read in this function: the options are spread into the request handler, which applies its
   * own default when this is undefined.
   */
  maxPptSnapshotBytes?: number
  createWatcher?: typeof createLocalPreviewWatcher
  now?: () => number
}

/**
 * The whole input is also handed to the registry, which takes `owner` and `notify` for the new
 * capability from it.
 */
interface OpenInput
  extends Pick<PathPolicyOptions, 'trustedDirectoryRoots' | 'withFileAccess'>,
    Pick<LocalPreviewCapability, 'owner' | 'notify'> {
  localPath: string
  /** The user has granted this very file. */
  allowExactGrantedPath?: boolean
}

export function createLocalPreviewService(options: PreviewServiceOptions) {
  const { authorizer, createWatcher = createLocalPreviewWatcher, now = steadyNow } = options
  const bindings = createFrameBindings()
  // `onRevoked` reads `gate` only when it is called, so it can be passed on before `gate` exists.
  // A revocation while the registry is still being created would throw.
  const registry = createCapabilityRegistry({ authorizer, now, onRevoked })
  const gate = createRequestGate(registry, bindings, now)
  let isDisposed = false

  return {
    authorizeBeforeRequest: gate.authorizeBeforeRequest,
    handleRequest: createRequestHandler({ ...options, registry, gate }),
    handleFrameNavigation: createNavigationPolicy(registry, bindings),

    /** Rejects with NOT_READY, FORBIDDEN or a code of the path policy, and then leaves nothing behind. */
    async open(input: OpenInput): Promise<LocalPreviewOpenResult> {
      // Comes before the path is looked at, so a caller who may not open anything can't tell from
      // the error whether a file exists.
      assertMayOpen(input.owner)
      const file = await resolveLocalPreviewPath(input.localPath, {
        allowExactAbsolutePath: input.allowExactGrantedPath,
        trustedDirectoryRoots: input.trustedDirectoryRoots,
        withFileAccess: input.withFileAccess,
      })
      const scope = await chooseScope(file)
      // During the two waits above the service may have been disposed or the owner replaced.
      // Nothing below waits, so neither can happen between this check and the registration.
      assertMayOpen(input.owner)

      const capability = registry.add(scope, file.stat, input)
      try {
        // The capability has to be registered first, since the callback reports changes to it.
        // Without scoped assets there is no watch root.
        capability.watcher = createWatcher(
          file.candidatePath,
          report => registry.recordChange(capability, report),
          {
            initialStat: file.stat,
            watchRoot: scope.allowsScopedAssets ? scope.scopeCandidatePath : undefined,
          },
        )
      } catch {
        // The preview works without being told of changes.
      }
      // The address and the result carry the same revision, which the page can later hand to
      // `check`.
      const { resourceId, token, mimeType, size, revision, versionTag } = capability
      const previewUrl = buildPreviewUrl(token, scope.routePath, revision)
      return { resourceId, previewUrl, mimeType, size, revision, versionTag }
    },

    /** Whether this revision is the current one, and has been served. */
    check(resourceId: string, revision: number, owner: AttestedOwner): PreviewCheck {
      const capability = findLiving(resourceId, owner)
      // Without a capability the first comparison is already false, so the next ones aren't
      // reached. If the file moves from revision 2 to 3, `check` for 2 fails at once, and for 3 it
      // fails until the entry has been sent at revision 3. A HEAD request doesn't count as
      // sending.
      const available =
        capability?.owner.authorizationGeneration === owner.authorizationGeneration &&
        capability.revision === revision &&
        capability.servedEntryRevision === revision
      return { available, revision, ...(available && { versionTag: capability.versionTag }) }
    },

    /** For the main process only: the path never goes to a page. */
    getOwnedEntry(resourceId: string, owner: Sender) {
      const capability = findLiving(resourceId, owner)
      // Covers both an unknown preview and one whose main file is gone.
      if (!capability?.mainExists) return
      registry.touch(capability)
      const { entryRealPath: filePath, mimeType, revision } = capability
      return { filePath, mimeType, revision }
    },

    release(resourceId: string, owner: Sender): boolean {
      // Takes `findOwned` and not `findLiving`, so an owner can also release a preview that has
      // expired. A preview of somebody else gives false, just like an unknown id.
      const capability = findOwned(resourceId, owner)
      return capability !== undefined && registry.revoke(capability)
    },

    /** Tells every page that is still there. Returns how many previews have ended. */
    releaseAll: () =>
      registry.all().filter(capability => registry.revoke(capability, { notifyOwner: true }))
        .length,

    // The flag is set first: an `open` that is still waiting for its file then fails at its second
    // check instead of adding a preview after this loop. Unlike `releaseAll`, this doesn't ask for
    // the owners to be notified.
    dispose() {
      isDisposed = true
      for (const capability of registry.all()) registry.revoke(capability)
    },
  }

  function assertMayOpen(owner: AttestedOwner) {
    if (isDisposed) throw codedError('NOT_READY', 'LOCAL_PREVIEW_UNAVAILABLE')
    if (!registry.isCurrentOwner(owner)) throw codedError('FORBIDDEN')
  }

  // A foreign preview and an unknown one look the same to the caller: both are undefined.
  function findOwned(resourceId: string, owner: Sender) {
    const capability = registry.byId(resourceId)
    return capability && isSameOwner(capability.owner, owner) ? capability : undefined
  }

  // A lookup can end a preview, since one that has expired is revoked here. One whose owner is
  // inactive is only hidden, not revoked.
  function findLiving(resourceId: string, owner: Sender) {
    const capability = findOwned(resourceId, owner)
    if (!capability || !registry.ownerIsActive(capability)) return
    return registry.revokeIfExpired(capability) ? undefined : capability
  }

  // The registry calls this, so `release`, `releaseAll` and `dispose` needn't clear the bindings
  // and the gate themselves.
  function onRevoked(capability: LocalPreviewCapability) {
    bindings.revoke(capability)
    gate.revoke(capability)
  }
}

export type LocalPreviewService = ReturnType<typeof createLocalPreviewService>
