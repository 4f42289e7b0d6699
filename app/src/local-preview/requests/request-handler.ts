/**
 * Answers every request for a preview's host from the local file. A request belongs to the revision at which it
 * arrived: after every wait it is refused when the owner or the revision is another one.
 */
import type { VmAuthorizer } from '../../bridge/frame-owner'
import type {
  Forwarder,
  InterceptedRequest,
  InterceptedResponse,
} from '../../interception/forwarder'
import {
  isCurrentEntry,
  isEntryRequest,
  type LocalPreviewCapability,
  stableFileStatSignature,
} from '../capabilities/capability'
import { extensionOf, PRESENTATION_EXTENSIONS } from '../capabilities/content-types'
import type { CapabilityRegistry } from '../capabilities/registry'
import type { RequestGate } from '../frames/request-gate'
import { parseLocalPreviewRequestUrl } from '../preview-urls'
import { ALLOWED_METHODS, corsOriginForRequest, preflightHeaders } from './cross-origin'
import {
  baseHeaders,
  fileHeaders,
  parseSingleRange,
  refuse,
  refuseRange,
  responseToFailure,
} from './responses'
import {
  type ByteSource,
  type OpenedFile,
  openTarget,
  readChunk,
  readStablePptSnapshot,
  resolveRequestTarget,
  streamRange,
  type Target,
} from './served-file'

const DEFAULT_MAX_PPT_SNAPSHOT_BYTES = 256 * 1024 ** 2

interface RequestHandlerOptions {
  registry: CapabilityRegistry
  gate: RequestGate
  authorizer: VmAuthorizer
  /** For all presentations in memory together. */
  maxPptSnapshotBytes?: number
}

/**
 * `revision` and `isEntry` are fixed on arrival, but `capability` is the live object whose
 * revision can move on. `assertCurrent` compares the two.
 */
interface Admitted extends Pick<InterceptedRequest, 'method' | 'headers'> {
  capability: LocalPreviewCapability
  url: URL
  revision: number
  isEntry: boolean
}

export function createRequestHandler(options: RequestHandlerOptions): Forwarder {
  const { registry, gate, maxPptSnapshotBytes = DEFAULT_MAX_PPT_SNAPSHOT_BYTES } = options
  // Bytes of presentations held at the moment, over all previews of this handler. Only
  // `sendSnapshot` changes it.
  let reservedBytes = 0

  // `handle` is async, so whatever `refuse` throws in it arrives here as a rejection and becomes
  // the response.
  return request => handle(request).catch(responseToFailure)

  async function handle(given: InterceptedRequest): Promise<InterceptedResponse> {
    const request = admit(given)
    const { capability, url, method, headers } = request
    // With the capability at revision 4 and 3 authorized, an asset gets 403, while the entry asks
    // the authorizer and thereby opens revision 4 to the assets.
    if (capability.authorizedRevision !== request.revision) await attestRevision(request)
    if (!ALLOWED_METHODS.includes(method)) refuse(405, { Allow: ALLOWED_METHODS.join(', ') })
    const { ownerOrigin } = capability.owner
    const corsOrigin = corsOriginForRequest(headers, { ownerOrigin, ownOrigin: url.origin })
    // False for other methods. A preflight still has its target resolved below, so for a missing
    // file it gets 404 and not 204.
    const granted = method === 'OPTIONS' && preflightHeaders(headers)

    const target = (await resolveRequestTarget(capability, url)) ?? refuse(404)
    assertCurrent(request)
    if (!granted) return serveFile(request, target, corsOrigin)
    registry.touch(capability)
    return { status: 204, headers: { ...baseHeaders(corsOrigin), ...granted }, body: null }
  }

  // Runs before the first wait, so the revision it notes is the one at arrival. The ticket is
  // consumed only when the preview is living, and with the method as it was given, before the
  // upper-casing.
  function admit({ url: address, method, headers }: InterceptedRequest): Admitted {
    const { url, token } = parseLocalPreviewRequestUrl(address) ?? refuse(403)
    const capability = registry.byToken(token) ?? refuse(404)
    if (registry.revokeIfExpired(capability)) refuse(404)
    if (!registry.ownerIsActive(capability)) revokeAndRefuse(capability)
    if (!gate.consumeRequestTicket(method, url)) refuse(403)

    const { revision } = capability
    const isEntry = isEntryRequest(capability, url)
    if (isEntry && !isCurrentEntry(capability, url)) refuse(409)
    return { capability, url, method: method.toUpperCase(), headers, revision, isEntry }
  }

  /** The entry comes first in each revision, and only for a device that is still this computer's. */
  async function attestRevision({ capability, revision, isEntry }: Admitted) {
    if (!isEntry) refuse(403)
    const { vmId } = capability.owner.caller
    // An authorizer that fails counts as a no. The owner is looked at again because he may have
    // gone during the wait.
    const isAttested = await options.authorizer.authorize(vmId).catch(() => false)
    if (!isAttested || !registry.ownerIsActive(capability)) revokeAndRefuse(capability)
    if (capability.revision !== revision) refuse(409)
    capability.authorizedRevision = revision
  }

  async function serveFile(request: Admitted, target: Target, corsOrigin: string) {
    const { capability, method, isEntry } = request
    const isPresentation = PRESENTATION_EXTENSIONS.includes(extensionOf(target.route))
    const signature = stableFileStatSignature(target.stat)
    if (isPresentation && isEntry && signature !== capability.entryStatSignature) refuse(409)
    registry.touch(capability)

    const file = await openTarget(capability, target)
    try {
      // Second of two comparisons for a presentation: the resolved file had to match the entry
      // known to the capability, and the opened one must match the resolved one. A file replaced
      // in between gives 409.
      if (isPresentation && stableFileStatSignature(file.stat) !== signature) refuse(409)
      assertCurrent(request)
      const { size } = file.stat
      // A HEAD request ignores its range and gets 200 with the full size. For a GET of ten bytes,
      // "bytes=2-4" gives 206 with length 3, and "bytes=10-" gives 416.
      const asked = method === 'GET' ? request.headers.range : undefined
      const range = asked
        ? (parseSingleRange(asked, size) ?? refuseRange(size, corsOrigin))
        : undefined
      const status = range ? 206 : 200
      const headers = { ...baseHeaders(corsOrigin), ...fileHeaders(target.route, size, range) }
      if (method === 'HEAD') {
        await file.close()
        assertCurrent(request)
        return { status, headers, body: null }
      }

      // Checks once more right before the response is made, with no wait after it.
      // `servedEntryRevision` is what the service's `check` relies on. For an empty file the range
      // is 0 to -1, which means no bytes.
      const send = (source: ByteSource) => {
        assertCurrent(request)
        if (isEntry) capability.servedEntryRevision = request.revision
        const body = streamRange(capability, range ?? { start: 0, end: size - 1 }, source)
        return { status, headers, body }
      }
      // The `await` matters: without it a rejection would bypass the catch below, and the file
      // would stay open.
      if (isPresentation) return await sendSnapshot(file, send)
      return send({ read: (...part) => readChunk(file.handle, ...part), onEnd: file.close })
    } catch (error) {
      // May be the second call, as HEAD and snapshots close the file before their last check.
      // `close` has to bear that.
      await file.close()
      throw error
    }
  }

  /** The whole file is read and reserved, also for a range, until the response's stream has ended. */
  async function sendSnapshot(file: OpenedFile, send: (source: ByteSource) => InterceptedResponse) {
    const { size } = file.stat
    // Refused before anything is reserved, so there is nothing to give back. With a limit of 256
    // MiB and 200 in use, 56 more still fit and 57 don't. No wait lies between the test and the
    // addition, so two requests can't claim the same room.
    if (reservedBytes + size > maxPptSnapshotBytes) refuse(413)
    reservedBytes += size
    const release = () => {
      reservedBytes -= size
    }
    try {
      const bytes = await readStablePptSnapshot(file)
      await file.close()
      // From here the stream's end gives the reservation back; if `send` throws, the catch does.
      // `release` must run once only, since each call subtracts the size. The parts are views of
      // the one buffer, not copies.
      return send({ read: (from, length) => bytes.subarray(from, from + length), onEnd: release })
    } catch (error) {
      release()
      throw error
    }
  }

  function assertCurrent({ capability, revision }: Admitted) {
    if (!registry.ownerIsActive(capability)) refuse(403)
    if (capability.revision !== revision) refuse(409)
  }

  function revokeAndRefuse(capability: LocalPreviewCapability): never {
    registry.revoke(capability, { notifyOwner: true })
    return refuse(403)
  }
}
