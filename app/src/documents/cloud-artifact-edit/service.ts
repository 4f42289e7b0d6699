/**
 * Keeps local editing copies of the files that cloud tasks produce. A copy is held by one frame at a time, and is found
 * again after a restart by the same account, origin, task and artifact. Every failure is an error whose message is a code.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { codedError } from '../../lib/coded-error'
import { readFrameSnapshot } from '../../lib/frames'
import { type Fields, textOf } from '../../lib/values'
import { checkCopy, isDirty, takeCloudVersion } from './cloud-version'
import { type CloudArtifactEntry, type CopyOwner, sha256, type Target } from './copy'
import { isWithin, requireRelay } from './gateway'
import { type OpenRequest, openCopy } from './open-copy'
import { syncCopy } from './sync'

const COPY_OPEN_LIMIT_MS = 120_000

/** The owner's views of a copy. */
export interface CopyEditors {
  /** Null when the editor cannot tell. */
  hasUnsavedChanges: (resourceId: string) => Promise<boolean | null>
  /** False also when no editor is open. */
  saveOffice: (resourceId: string) => Promise<boolean>
  closeResource: (resourceId: string) => unknown
}

interface Flight {
  /** Names the document that asked. */
  key: string
  cancellation: AbortController
  answer: Promise<ReturnType<typeof describeCopy>>
}

export function createCloudArtifactEditService({ root }: { root: string }) {
  const entries = new Map<unknown, CloudArtifactEntry>()
  /** An editor can outlive its entry when the page only changes its address, and must still be saved. */
  const abandonedIds = new Set<string>()
  /** The opens under way, by the copy's folder. */
  const flights = new Map<string, Flight>()

  return {
    findOwnedEntry,
    resourceIds: () => [...[...entries.values()].map(entry => entry.resourceId), ...abandonedIds],
    /** The copies stay on disk. */
    releaseAll() {
      entries.clear()
      abandonedIds.clear()
    },

    async open(input: Fields, owner: CopyOwner) {
      const target = parseTarget(input)
      requireRelay(owner)
      const directory = folderOf(target, owner)
      for (const { resourceId } of [...entries.values()].filter(isAbandoned)) {
        entries.delete(resourceId)
        abandonedIds.add(resourceId)
      }
      const held = [...entries.values()].find(entry => entry.directory === directory)
      if (held && isOwnedBy(held, owner)) return describeCopy(held, true)
      const flight = flights.get(directory)
      if (held || (flight && flight.key !== flightKey(owner))) throw codedError('IN_USE')
      return flight?.answer ?? startFlight({ target, owner, directory })
    },

    cancel(input: Fields, owner: CopyOwner): boolean {
      const flight = flights.get(folderOf(parseTarget(input), owner))
      if (flight?.key !== flightKey(owner)) return false
      flight.cancellation.abort()
      return true
    },

    async status(input: Fields, owner: CopyOwner, editors: CopyEditors) {
      const entry = getOwnedEntry(input, owner)
      const dirty = await isDirty(entry, checkRequest(entry, owner, editors))
      if (dirty === null) return { succ: false, error: { code: 'EDITOR_STATUS_UNAVAILABLE' } }
      return { succ: true, dirty }
    },

    async check(input: Fields, owner: CopyOwner, editors: CopyEditors) {
      const entry = getOwnedEntry(input, owner)
      return checkCopy(entry, checkRequest(entry, owner, editors))
    },

    /** A replaced file gets a new resource id, and the old one is refused from then on. */
    async useCloud(input: Fields, owner: CopyOwner, editors: CopyEditors) {
      const entry = getOwnedEntry(input, owner)
      const refreshed = await takeCloudVersion(entry, {
        ...checkRequest(entry, owner, editors),
        discardLocal: input.discardLocal === true,
        remoteVersion: input.remoteVersion,
        closeViews: () => editors.closeResource(entry.resourceId),
      })
      if (refreshed && entries.delete(entry.resourceId)) {
        entry.resourceId = randomUUID()
        entries.set(entry.resourceId, entry)
      }
      return { succ: true, resourceId: entry.resourceId, refreshed }
    },

    async sync(input: Fields, owner: CopyOwner, editors: CopyEditors) {
      const entry = getOwnedEntry(input, owner)
      return syncCopy(entry, {
        owner,
        confirmedVersion: textOf(input.confirmedVersion),
        saveEditor: () => editors.saveOffice(entry.resourceId),
      })
    },
  }

  /** For the main process alone: the entry holds the copy's path. */
  function findOwnedEntry(resourceId: unknown, owner: CopyOwner): CloudArtifactEntry | undefined {
    const entry = entries.get(resourceId)
    return entry && isOwnedBy(entry, owner) ? entry : undefined
  }

  function getOwnedEntry({ resourceId }: Fields, owner: CopyOwner): CloudArtifactEntry {
    const entry = findOwnedEntry(resourceId, owner)
    if (!entry) throw codedError('FORBIDDEN')
    return entry
  }

  function folderOf({ sessionId, artifactId }: Target, { accountHash, ownerOrigin }: CopyOwner) {
    return path.join(root, sha256([accountHash, ownerOrigin, sessionId, artifactId].join('\0')))
  }

  function startFlight(request: Omit<OpenRequest, 'signal'>) {
    const { directory, owner } = request
    const cancellation = new AbortController()
    const { signal } = cancellation
    const limit = setTimeout(() => cancellation.abort(), COPY_OPEN_LIMIT_MS).unref()
    const answer = openCopy({ ...request, signal })
      .then(({ entry, restored }) => {
        entries.set(entry.resourceId, entry)
        return describeCopy(entry, restored)
      })
      .finally(async () => {
        clearTimeout(limit)
        if (signal.aborted) await fs.rmdir(directory).catch(() => {}) // only an empty folder goes
        flights.delete(directory)
      })
    flights.set(directory, { key: flightKey(owner), cancellation, answer })
    return answer
  }
}

export type CloudArtifactEditService = ReturnType<typeof createCloudArtifactEditService>

function parseTarget(input: Fields): Target {
  const { artifactId } = input
  const sessionId = textOf(input.sessionId).trim()
  if (!isWithin(sessionId.length, 1, 256) || !isWithin(artifactId, 1, Infinity))
    throw codedError('INVALID_TARGET')
  return { sessionId, artifactId }
}

function flightKey({ contents, processId, routingId }: CopyOwner): string {
  return [contents.id, processId, routingId].join(':')
}

/** Any change of the frame's address ends its access. */
function isOwnedBy(entry: CloudArtifactEntry, owner: CopyOwner): boolean {
  return (
    entry.ownerPageId === owner.contents.id &&
    entry.ownerFrame === owner.frame &&
    entry.ownerFrameUrl === owner.url &&
    entry.ownerOrigin === owner.ownerOrigin &&
    entry.accountHash === owner.accountHash
  )
}

function isAbandoned({ ownerFrame, ownerFrameUrl }: CloudArtifactEntry): boolean {
  const now = readFrameSnapshot(ownerFrame)
  return !now || now.detached || now.url !== ownerFrameUrl
}

function checkRequest(entry: CloudArtifactEntry, owner: CopyOwner, editors: CopyEditors) {
  return { owner, hasUnsavedChanges: () => editors.hasUnsavedChanges(entry.resourceId) }
}

function describeCopy(
  { resourceId, fileName, baseVersion }: CloudArtifactEntry,
  restored: boolean,
) {
  return { succ: true, resourceId, fileName, baseVersion, ...(restored && { restored }) }
}
