/** The open documents: one entry for each real file, with the frames that own it. Pages know it only by its `fileId`. */
import { randomUUID } from 'node:crypto'
import type { Stats } from 'node:fs'
import path from 'node:path'
import type { WebContents, WebFrameMain } from 'electron'
import { isDocumentOrigin } from '../../bridge/workspace-pages'
import { codedError } from '../../lib/coded-error'
import { foreignFiles } from '../../lib/foreign-files'
import { readFrameSnapshot } from '../../lib/frames'
import { extensionOf, formatOf, previewLimitForPath } from '../formats'
import type { AnalyticsCycle } from './analytics'
import type { DocumentFileDescriptor } from './page/channels'

const MAX_DOCUMENT_BYTES = 4096 * 1024 ** 2

export interface Owner {
  contents: WebContents
  frame: WebFrameMain
}

export interface DocumentEntry {
  fileId: string
  realPath: string
  kind: string
  name: string
  size: number
  owners: WeakMap<WebFrameMain, { contents: WebContents; origin: string }>
  defaultOpenId: string
  defaultOpenTokens: Set<string>
  analytics: AnalyticsCycle
  /** From an open by the system until the page confirms it. */
  systemOpenPending: boolean
  openedAt: number
}

interface InspectedFile {
  realPath: string
  /** Undefined for a file that is no document. */
  kind: string | undefined
  size: number
}

export function createDocumentEntries(platform: NodeJS.Platform) {
  const byId = new Map<unknown, DocumentEntry>()
  const byPath = new Map<string, DocumentEntry>()
  let isDisposed = false
  const pathKey = (realPath: string) => (platform === 'win32' ? realPath.toLowerCase() : realPath)

  return {
    pathKey,
    owned,
    find: (fileId: unknown) => byId.get(fileId),
    all: () => [...byId.values()],

    async inspect(input: unknown): Promise<InspectedFile> {
      if (typeof input !== 'string' || !path.isAbsolute(input)) throw codedError('INVALID_FILE')
      const realPath = await foreignFiles.realpath(input)
      const stat = await foreignFiles.stat(realPath)
      if (isDisposed) throw codedError('FILE_UNAVAILABLE')
      validateDocumentStat(stat)
      return { realPath, kind: formatOf(extensionOf(realPath))?.kind, size: stat.size }
    },

    /** A file that is known already keeps its entry, and gets a new token and cycle. */
    register(
      { realPath, kind, size }: InspectedFile,
      analytics: AnalyticsCycle,
      openedAt = performance.now(),
    ): DocumentEntry {
      if (!kind) throw codedError('UNSUPPORTED_TYPE')
      // On Windows the name may have changed its letter case.
      const file = { realPath, name: path.basename(realPath), size }
      const thisOpen = { ...file, analytics, defaultOpenId: randomUUID(), openedAt }
      const entry: DocumentEntry = byPath.get(pathKey(realPath)) ?? {
        ...thisOpen,
        fileId: randomUUID(),
        kind,
        owners: new WeakMap(),
        defaultOpenTokens: new Set(),
        systemOpenPending: false,
      }
      Object.assign(entry, thisOpen).defaultOpenTokens.add(thisOpen.defaultOpenId)
      byId.set(entry.fileId, entry)
      byPath.set(pathKey(realPath), entry)
      return entry
    },

    /** For a native view. Undefined unless the caller owns the file and it still lies where it was. */
    async resolve(fileId: unknown, owner: Owner, { preview = false } = {}) {
      const entry = owned(fileId, owner)
      if (!entry || !(await isInPlace(entry)) || !owned(fileId, owner)) return
      const stat = await foreignFiles.stat(entry.realPath)
      validateDocumentStat(stat)
      if (preview && stat.size > previewLimitForPath(entry.realPath))
        throw codedError('PREVIEW_TOO_LARGE')
      return owned(fileId, owner) && { filePath: entry.realPath, mimeType: '', revision: 1 }
    },

    /** Removes the entries that were last opened no later than `time`. */
    forgetUntil(time: number) {
      for (const { fileId, realPath, openedAt } of [...byId.values()]) {
        if (openedAt > time) continue
        byId.delete(fileId)
        byPath.delete(pathKey(realPath))
      }
    },

    dispose() {
      isDisposed = true
      byId.clear()
      byPath.clear()
    },
  }

  /** A frame that has gone to another origin owns nothing until it asks for the state again. */
  function owned(fileId: unknown, owner: Owner): DocumentEntry | undefined {
    const entry = byId.get(fileId)
    const binding = entry?.owners.get(owner.frame)
    const isOwner = binding?.contents === owner.contents && binding.origin === originOf(owner)
    return isOwner ? entry : undefined
  }
}

export type DocumentEntries = ReturnType<typeof createDocumentEntries>

export function validateDocumentStat(stat: Stats) {
  if (!stat.isFile()) throw codedError('NOT_A_FILE')
  if (stat.size > MAX_DOCUMENT_BYTES) throw codedError('FILE_TOO_LARGE')
}

export function makeOwner(entry: DocumentEntry, owner: Owner) {
  const origin = originOf(owner)
  if (origin) entry.owners.set(owner.frame, { contents: owner.contents, origin })
}

/** The frame's origin at this moment; undefined when it has gone, or has left the document origins. */
export function originOf({ contents, frame }: Owner): string | undefined {
  const now = readFrameSnapshot(frame)
  if (!now || now.detached || contents.isDestroyed() || !isDocumentOrigin(now.url)) return
  return new URL(now.url).origin
}

/** False when a link has been put in the place of the file, or of a folder above it. */
export async function isInPlace({ realPath }: DocumentEntry): Promise<boolean> {
  return (await foreignFiles.realpath(realPath)) === realPath
}

export function describeEntry(entry: DocumentEntry): DocumentFileDescriptor {
  const { analytics, fileId, name, defaultOpenId, kind, size } = entry
  return {
    fileOpenId: analytics.file_open_id,
    fileType: analytics.file_type,
    fileId,
    name,
    defaultOpenId,
    kind,
    size,
    previewLimit: previewLimitForPath(entry.realPath),
  }
}
