/** Works out where the members of an archive are extracted to, and refuses those that would lie outside the folder. */
import path from 'node:path'
import { ArchiveDeployError } from './archive-error'

/** The member's place in the folder, or null for the dropped root folder itself. */
export function resolveMemberTarget(
  member: string,
  folder: string,
  stripRoot?: string | null,
): string | null {
  const rest = stripArchiveRoot(member, stripRoot)
  return rest === null ? null : resolveEntryPath(folder, rest)
}

/** Judged from the link's real place. A link to the folder itself is allowed. */
export function assertLinkStaysInside(root: string, place: string, text: string, member: string) {
  const isUsable = text && !text.includes('\0') && !path.isAbsolute(text)
  if (!isUsable || liesOutside(root, path.resolve(path.dirname(place), text))) {
    throw unsafeEntry(member, 'symlink')
  }
}

export function normalizeMemberPath(member: string): string {
  return member.replaceAll('\\', '/').replace(/^\.\//, '')
}

export function normalizeRoot(root: string): string {
  return normalizeMemberPath(root).replace(/\/+$/, '')
}

/** Judged by the text alone; the folder itself does not count as outside. */
export function liesOutside(folder: string, target: string): boolean {
  const relative = path.relative(folder, target)
  return relative.startsWith('..') || path.isAbsolute(relative)
}

export function unsafeEntry(member: string, kind: 'entry' | 'symlink' = 'entry') {
  const message = `archive contains an unsafe ${kind}: ${member}`
  return new ArchiveDeployError('ARCHIVE_ENTRY_INVALID', message)
}

function stripArchiveRoot(member: string, stripRoot?: string | null): string | null {
  const name = normalizeMemberPath(member)
  if (!stripRoot) return name
  const root = normalizeRoot(stripRoot)
  const isInRoot = name === root || name.startsWith(`${root}/`)
  if (!isInRoot) {
    const message = `archive entry is outside the expected root ${stripRoot}: ${member}`
    throw new ArchiveDeployError('ARCHIVE_ENTRY_INVALID', message)
  }
  const rest = name.slice(root.length + 1)
  return /^\/*$/.test(rest) ? null : rest
}

function resolveEntryPath(folder: string, member: string): string {
  if (member.includes('\0') || /^([a-z]:)?\//i.test(member)) throw unsafeEntry(member)
  const target = path.resolve(path.join(folder, member))
  if (target === folder || liesOutside(folder, target)) throw unsafeEntry(member)
  return target
}
