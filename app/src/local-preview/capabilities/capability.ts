/** A capability is one page's right to show one local file, under an address that nobody can guess. */
import type { Stats } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import path from 'node:path'
import type { AttestedOwner } from '../../bridge/frame-owner'
import { foreignFiles } from '../../lib/foreign-files'
import { sha256 } from '../../lib/sha256'
import type { LocalPreviewChange } from '../page/channels'
import { isPathInside, refusePath } from '../paths/path-forms'
import type { LocalPreviewPathResolution } from '../paths/path-policy'
import { decodeRequestSegments } from '../preview-urls'
import { extensionOf, HTML_EXTENSIONS, MARKDOWN_EXTENSIONS, mimeTypeForPath } from './content-types'

/** The previewed file, and the folder from which it may load its assets. No path of it ever reaches a page. */
export interface PreviewScope {
  entryRealPath: string
  normalizedVirtualPath: string
  /** The folder before its links are resolved, and after. */
  scopeCandidatePath: string
  scopeRealPath: string
  /** The entry's place in that folder, with "/" between the names. */
  routePath: string
  isHtml: boolean
  isMarkdown: boolean
  allowsScopedAssets: boolean
  mimeType: string
}

export interface LocalPreviewCapability extends PreviewScope, ReturnType<typeof describeVersion> {
  resourceId: string
  token: string
  /** With the address that its frame had when the preview was opened. */
  owner: AttestedOwner
  notify: (change: LocalPreviewChange) => void
  revision: number
  /** The revision for which the owner was last attested. */
  authorizedRevision?: number
  /** The revision whose entry was last served. */
  servedEntryRevision?: number
  lastAccessAt: number
  watcher?: { close(): void }
  activeFileHandles: Set<FileHandle>
  activeStreams: Set<{ destroy(): void }>
}

/** A project's pages and notes may use the whole project; any other file has its own folder. */
export async function chooseScope(file: LocalPreviewPathResolution): Promise<PreviewScope> {
  const extension = extensionOf(file.workspaceRelativePath)
  const isHtml = HTML_EXTENSIONS.includes(extension)
  const isMarkdown = MARKDOWN_EXTENSIONS.includes(extension)
  const allowsScopedAssets = isHtml || isMarkdown
  const isProjectWide = allowsScopedAssets && file.kind === 'project'

  const root = file.workspaceRealPath
  const folder = isProjectWide
    ? path.join(root, file.policyRootRelativePath)
    : path.dirname(file.candidatePath)
  const realFolder = isProjectWide ? file.policyRootRealPath : await foreignFiles.realpath(folder)
  const isInRoot = !path.relative(root, realFolder) || isPathInside(root, realFolder)
  if (!isInRoot || !isPathInside(realFolder, file.realPath)) refusePath('LOCAL_PATH_ESCAPE')
  return {
    entryRealPath: file.realPath,
    normalizedVirtualPath: file.normalizedVirtualPath,
    scopeCandidatePath: folder,
    scopeRealPath: realFolder,
    routePath: path.relative(folder, file.candidatePath).split(path.sep).join('/'),
    isHtml,
    isMarkdown,
    allowsScopedAssets,
    mimeType: mimeTypeForPath(file.workspaceRelativePath),
  }
}

/** What is known of the entry as last seen. A deleted one has no status. */
export function describeVersion({ normalizedVirtualPath }: PreviewScope, stat: Stats | undefined) {
  return {
    mainExists: stat !== undefined,
    size: stat?.size ?? 0,
    entryStatSignature: stableFileStatSignature(stat),
    versionTag: createVersionTag(normalizedVirtualPath, stat),
  }
}

export function stableFileStatSignature(stat: Stats | undefined): string {
  return stat ? [stat.size, stat.mtimeMs, stat.ctimeMs, stat.dev, stat.ino].join(':') : ''
}

/** Whether the address is that of the previewed file itself, in whatever revision. */
export function isEntryRequest({ routePath }: PreviewScope, url: URL): boolean {
  return decodeRequestSegments(url)?.join('/') === routePath
}

/** Whether the address is that of the previewed file itself, as it is now. */
export function isCurrentEntry(capability: LocalPreviewCapability, url: URL): boolean {
  const [revision, ...more] = url.searchParams.getAll('revision')
  return (
    isEntryRequest(capability, url) && more.length === 0 && Number(revision) === capability.revision
  )
}

function createVersionTag(virtualPath: string, stat: Stats | undefined): string {
  const state = stat ? [stat.size, stat.mtimeMs, stat.ino].join(':') : 'deleted'
  return sha256(`${virtualPath}\0${state}`).slice(0, 24)
}
