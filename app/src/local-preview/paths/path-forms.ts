/** The ways in which a page may write a path. Only the text is judged here; the disk is not touched. */
import path from 'node:path'
import { codedError } from '../../lib/coded-error'
import { isPlainSegment, percentDecoded } from '../preview-urls'

const MAX_PATH_LENGTH = 8192
const VIRTUAL_PATH = /^\/(workspace|agents|attachments)(\/|$)/
const DEVICE_PATH = /^(\\\\[?.]\\|\/\/[?.]\/)/
const NETWORK_SHARE = /^(\\\\|\/\/)[^\\/]+[\\/][^\\/]/

/** The folders of the workspace whose files may be previewed; "*" is any name. The first that fits counts. */
const LAYOUTS = [
  { kind: 'project', root: ['agents', '*', '.od', 'projects', '*'] },
  { kind: 'project', root: ['agents', '*', '*', '.od', 'projects', '*'] },
  { kind: 'attachment', root: ['attachments', 'document'] },
] as const

type PathErrorCode =
  | 'INVALID_LOCAL_PATH'
  | 'LOCAL_PATH_NOT_ALLOWED'
  | 'LOCAL_PATH_ESCAPE'
  | 'LOCAL_FILE_NOT_FOUND'
  | 'LOCAL_FILE_UNAVAILABLE'
  | 'LOCAL_PATH_PLATFORM_MISMATCH'
  | 'WORKSPACE_UNAVAILABLE'

export function refusePath(code: PathErrorCode): never {
  throw Object.assign(codedError(code), { name: 'LocalPreviewPathError' })
}

/** Undefined for relative paths, addresses, network shares and devices. */
export function classifyLocalPreviewPath(value: string): 'virtual' | 'win32' | 'posix' | undefined {
  if (value.length > MAX_PATH_LENGTH || value.includes('\0')) return
  if (VIRTUAL_PATH.test(percentDecoded(value) ?? value)) return 'virtual'
  if (DEVICE_PATH.test(value) || NETWORK_SHARE.test(value)) return
  if (/^[a-z]:[\\/]/i.test(value)) return 'win32'
  if (value.startsWith('/')) return 'posix'
}

export function isAbsolutePathForPlatform(value: string): boolean {
  return classifyLocalPreviewPath(value) === (path.sep === '\\' ? 'win32' : 'posix')
}

export type VirtualPath = NonNullable<ReturnType<typeof normalizeLocalPreviewPath>>

/** Throws for a malformed path. Undefined for a sound one that lies in none of the admitted layouts. */
export function normalizeLocalPreviewPath(value: string) {
  const decoded = value.length <= MAX_PATH_LENGTH ? percentDecoded(value) : undefined
  if (!decoded?.startsWith('/')) refusePath('INVALID_LOCAL_PATH')
  const segments = decoded.slice(1).split('/')
  if (segments[0] === 'workspace') segments.shift()
  validateSegments(segments)
  const layout = LAYOUTS.find(
    ({ root }) =>
      segments.length > root.length &&
      root.every((name, index) => name === '*' || name === segments[index]),
  )
  return (
    layout && {
      kind: layout.kind,
      normalizedVirtualPath: `/workspace/${segments.join('/')}`,
      workspaceRelativePath: segments.join('/'),
      policyRootRelativePath: segments.slice(0, layout.root.length).join('/'),
    }
  )
}

export function validateSegments(segments: string[]) {
  if (!segments.length || !segments.every(isPlainSegment)) refusePath('INVALID_LOCAL_PATH')
}

/** Strictly inside: a folder does not lie in itself. */
export function isPathInside(root: string, target: string): boolean {
  const relative = path.relative(root, target)
  if (!relative || path.isAbsolute(relative)) return false
  return relative.split(path.sep)[0] !== '..'
}
