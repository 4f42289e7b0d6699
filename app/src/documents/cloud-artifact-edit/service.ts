/**
 * Keeps local editing copies of the files that cloud tasks produce. A copy is held by one frame at a time, and is found
 * again after a restart by the same account, origin, task and artifact. Every failure is an error whose message is a code.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { codedError, errorMessage } from '../../lib/coded-error'
import { readFrameSnapshot } from '../../lib/frames'
import { createSerialQueue, type SerialQueue } from '../../lib/serial-queue'
import { sha256 } from '../../lib/sha256'
import { type Fields, textOf } from '../../lib/values'
import { checkCopy, isDirty, isStranded, takeCloudVersion, watchForEdits } from './cloud-version'
import {
  type CloudArtifactEntry,
  type CopyOwner,
  removeLeftovers,
  stampOf,
  type Target,
} from './copy'
import { isWithin, requireRelay } from './gateway'
import { type OpenRequest, openCopy } from './open-copy'
import { syncCopy } from './sync'

const COPY_OPEN_LIMIT_MS = 120_000
/** The editor has asked the user what to do, or the gateway doesn't answer: neither is to happen again at once. */
const ENOUGH_FOR_NOW = ['SAVE_FAILED', 'GATEWAY_TIMEOUT']

/** The editors in which the owner has a copy open. */
export interface CopyEditors {
  /** Null when the editor cannot tell. */
  hasUnsavedChanges: (resourceId: string) => Promise<boolean | null>
  /**
   * Finishes what the user is typing, unless the page syncs by itself. He may type on: true once the text from its start is
   * on disk. False also when no editor is open.
   */
  saveOffice: (resourceId: string) => Promise<boolean>
  /** The same, but asks the user nothing, and is true also when no editor is open. */
  saveInBackground: (resourceId: string) => Promise<boolean>
  /** Asks nothing either, and finishes nothing. */
  saveBesideUser: (resourceId: string) => Promise<unknown>
  closeResource: (resourceId: string) => unknown
  /** Lets the user keep the file at another place. */
  offerCopy: (filePath: string) => Promise<unknown>
}

/** One file of a task, as long as the client runs. */
interface CloudCopy {
  directory: string
  /** Who holds the copy now. */
  entry?: CloudArtifactEntry
  opening?: {
    /** Stands for the page that asked. Another page is refused meanwhile. */
    key: string
    cancellation: AbortController
    answer: Promise<ReturnType<typeof describeCopy>>
  }
  /** An editor can outlive its entry when the page only changes its address, and must still be saved. */
  abandonedIds: string[]
  /** Uploads, replacements and comparisons. An upload may take ten minutes, so nothing else may wait for it. */
  queue: SerialQueue
}

export function createCloudArtifactEditService({ root }: { root: string }) {
  /** By their folders. */
  const copies = new Map<string, CloudCopy>()

  return {
    findOwnedEntry,
    resourceIds: () =>
      [...copies.values()].flatMap(({ entry, abandonedIds }) =>
        entry ? [entry.resourceId, ...abandonedIds] : abandonedIds,
      ),
    /** The copies stay on disk. */
    releaseAll: () => copies.clear(),

    async open(input: Fields, owner: CopyOwner, { offerCopy }: Pick<CopyEditors, 'offerCopy'>) {
      const target = parseTarget(input)
      requireRelay(owner)
      const copy = copyOf(folderOf(target, owner))
      await releaseMissingFile(copy, owner)
      const { entry, opening } = copy
      if (entry && isAbandoned(entry)) {
        abandon(copy)
      } else if (entry) {
        if (isOwnedBy(entry, owner)) return describeCopy(entry, true)
        throw codedError('IN_USE')
      }
      if (opening && opening.key !== openingKey(owner)) throw codedError('IN_USE')
      return opening?.answer ?? startOpening(copy, { target, owner, offerCopy })
    },

    cancel(input: Fields, owner: CopyOwner): boolean {
      const opening = copies.get(folderOf(parseTarget(input), owner))?.opening
      if (opening?.key !== openingKey(owner)) return false
      opening.cancellation.abort()
      return true
    },

    async status(input: Fields, owner: CopyOwner, editors: CopyEditors) {
      const entry = getOwnedEntry(input, owner)
      const dirty = await isDirty(entry, checkRequest(entry, owner, editors))
      if (dirty === null) return { succ: false, error: { code: 'EDITOR_STATUS_UNAVAILABLE' } }
      return { succ: true, dirty }
    },

    check: (input: Fields, owner: CopyOwner, editors: CopyEditors) =>
      inTurn(input, owner, entry => checkCopy(entry, checkRequest(entry, owner, editors))),

    /** A replaced file gets a new resource id, and the old one is refused from then on. */
    async useCloud(input: Fields, owner: CopyOwner, editors: CopyEditors) {
      const asked = getOwnedEntry(input, owner)
      const request = {
        ...checkRequest(asked, owner, editors),
        discardLocal: input.discardLocal === true,
        remoteVersion: input.remoteVersion,
        saveEditors: () => editors.saveInBackground(asked.resourceId),
        closeViews: () => editors.closeResource(asked.resourceId),
      }
      // Not when the turn comes: what the user types from now on isn't what he has agreed to give up.
      const watching = watchForEdits(asked, request)
      watching.catch(() => {}) // the turn hears of it
      return inTurn(input, owner, async entry => {
        const refreshed = await takeCloudVersion(entry, { ...request, hasNewEdits: await watching })
        if (refreshed) entry.resourceId = randomUUID()
        return { succ: true, resourceId: entry.resourceId, refreshed }
      })
    },

    async sync(input: Fields, owner: CopyOwner, editors: CopyEditors) {
      const confirmedVersion = textOf(input.confirmedVersion)
      const asked = getOwnedEntry(input, owner)
      const isConfirmed = confirmedVersion === asked.conflictVersion
      // Not when the turn comes: the user may be typing again by then, and would be interrupted.
      const saving = editors.saveOffice(asked.resourceId).catch(() => false)
      const syncing = inTurn(input, owner, entry => {
        // After a double click on "overwrite" the first upload has settled the conflict, so nothing is left to confirm.
        const isSettled = isConfirmed && !entry.conflictVersion
        return syncCopy(entry, {
          owner,
          saving,
          confirmedVersion: isSettled ? '' : confirmedVersion,
        })
      })
      return syncing.catch(async error => {
        if (ENOUGH_FOR_NOW.includes(errorMessage(error))) throw error
        await editors.saveBesideUser(asked.resourceId)
        if (await isStranded(asked, owner)) await editors.offerCopy(asked.filePath).catch(() => {}) // the page hears why the sync failed
        throw error
      })
    },
  }

  /** The page may have gone before its turn comes. */
  async function inTurn<Result>(
    input: Fields,
    owner: CopyOwner,
    work: (entry: CloudArtifactEntry) => Promise<Result>,
  ) {
    const { queue } = copies.get(getOwnedEntry(input, owner).directory)!
    return queue.run(() => work(getOwnedEntry(input, owner)))
  }

  /** For the main process alone: the entry holds the copy's path. */
  function findOwnedEntry(resourceId: unknown, owner: CopyOwner): CloudArtifactEntry | undefined {
    const held = [...copies.values()].map(({ entry }) => entry)
    return held.find(entry => entry?.resourceId === resourceId && isOwnedBy(entry!, owner))
  }

  function getOwnedEntry({ resourceId }: Fields, owner: CopyOwner): CloudArtifactEntry {
    const entry = findOwnedEntry(resourceId, owner)
    if (!entry) throw codedError('FORBIDDEN')
    return entry
  }

  function folderOf({ sessionId, artifactId }: Target, { accountHash, ownerOrigin }: CopyOwner) {
    return path.join(root, sha256([accountHash, ownerOrigin, sessionId, artifactId].join('\0')))
  }

  function copyOf(directory: string): CloudCopy {
    const known = copies.get(directory)
    if (known) return known
    removeLeftovers(directory) // nothing can be under way there before the first opening
    const copy = { directory, abandonedIds: [], queue: createSerialQueue() }
    copies.set(directory, copy)
    return copy
  }

  /** Without its entry, a missing file is downloaded again. The entry stays while an editor holds unsaved text. */
  async function releaseMissingFile(copy: CloudCopy, owner: CopyOwner) {
    const { entry, queue } = copy
    if (!entry || !isOwnedBy(entry, owner) || stampOf(entry.filePath)) return
    if (await owner.holdsDraft?.(entry.filePath)) return
    // An upload that still runs would write its manifest beside the new file.
    await queue.run(() => copy.entry === entry && abandon(copy))
  }

  function abandon(copy: CloudCopy) {
    copy.abandonedIds.push(copy.entry!.resourceId)
    copy.entry = undefined
  }

  function startOpening(
    copy: CloudCopy,
    request: Pick<OpenRequest, 'target' | 'owner' | 'offerCopy'>,
  ) {
    const { directory } = copy
    const cancellation = new AbortController()
    const { signal } = cancellation
    const limit = setTimeout(() => cancellation.abort(), COPY_OPEN_LIMIT_MS).unref()
    const answer = openCopy({ ...request, directory, signal })
      .then(({ entry, restored }) => {
        copy.entry = entry
        return describeCopy(entry, restored)
      })
      .finally(async () => {
        clearTimeout(limit)
        if (signal.aborted) await fs.rmdir(directory).catch(() => {}) // only an empty folder goes
        copy.opening = undefined
      })
    copy.opening = { key: openingKey(request.owner), cancellation, answer }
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

function openingKey({ contents, processId, routingId }: CopyOwner): string {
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
