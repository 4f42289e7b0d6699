/** Where the members of an archive land, and which of them must not land anywhere. */
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { ArchiveDeployError } from './archive-error'

const MEMBERS_PER_TURN = 500

/**
 * Each member's place in the folder, or null for the dropped root folder itself. The whole listing
 * is checked here, so that an archive with one bad member writes nothing.
 */
export async function resolveMemberTargets(
  members: readonly string[],
  folder: string,
  stripRoot?: string | null,
): Promise<(string | null)[]> {
  const targets = []
  for (const member of members) {
    const rest = stripArchiveRoot(member, stripRoot)
    targets.push(rest === null ? null : resolveEntryPath(folder, rest))
    if (targets.length % MEMBERS_PER_TURN === 0) await nextTurn()
  }
  return targets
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
