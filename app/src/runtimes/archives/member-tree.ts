/**
 * Places the members of an archive in a tree in memory, in their order, as the extraction will on the
 * disk. An archive that cannot be extracted is thus found out before it has cost anything.
 */
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { ArchiveDeployError } from './archive-error'
import { assertLinkStaysInside, resolveMemberTarget, unsafeEntry } from './member-paths'

const MEMBERS_PER_TURN = 500
/** Operating systems report a loop after about as many. */
const MAX_FOLLOWED_LINKS = 40
const FOLDER = Symbol('folder')

export interface ArchiveMember {
  path: string
  isDirectory: boolean
  isLink: boolean
  /** Unpacked. */
  size: number
}

/** What an archive must hold. */
export interface ArchiveLayout {
  /** The archive's root folder, which is dropped; every member must lie in it. */
  stripRoot?: string | null
  /** Relative to that root. */
  requiredFiles?: readonly string[]
}

interface PlanOptions<Member> extends ArchiveLayout {
  /** An absolute path. */
  destination: string
  windows: boolean
  readLink?: (member: Member) => Promise<string>
}

interface ExtractionPlan<Member> {
  /** Each member's place, or null for the dropped root folder itself. */
  targets: (string | null)[]
  links: Map<Member, string>
  /** Of every file that is written. */
  fileSizes: number[]
}

export async function planExtraction<Member extends ArchiveMember>(
  members: readonly Member[],
  { destination, stripRoot, requiredFiles = [], windows, readLink }: PlanOptions<Member>,
): Promise<ExtractionPlan<Member>> {
  const tree = createMemberTree(destination, windows)
  const plan: ExtractionPlan<Member> = { targets: [], links: new Map(), fileSizes: [] }
  for (const member of members) {
    const target = resolveMemberTarget(member.path, destination, stripRoot)
    plan.targets.push(target)
    if (plan.targets.length % MEMBERS_PER_TURN === 0) await nextTurn()
    if (!target) continue
    if (member.isDirectory) tree.addFolder(target, member)
    else if (member.isLink) {
      if (windows || !readLink) throw linkUnsupported(member)
      const text = await readLink(member)
      tree.addLink(target, text, member)
      plan.links.set(member, text)
    } else {
      tree.addFile(target, member)
      plan.fileSizes.push(member.size)
    }
  }
  const missing = requiredFiles.find(file => !tree.hasContent(file))
  if (missing === undefined) return plan
  const message = `archive lacks a required file: ${missing}`
  throw new ArchiveDeployError('ARCHIVE_CONTENT_INVALID', message)
}

function createMemberTree(root: string, windows: boolean) {
  /** A folder, the size of a file, or the text of a link. */
  const nodes = new Map<string, typeof FOLDER | number | string>()
  const realFolders = new Map<string, string>()
  const keyOf = (place: string) => (windows ? place.toLowerCase() : place)
  const forgetFolders = () => {
    realFolders.clear()
    realFolders.set(root, root)
  }
  nodes.set(keyOf(root), FOLDER)
  forgetFolders()

  /** Returns where the folder really is, since any level of its path may be a link. */
  function addFolder(folder: string, member: ArchiveMember): string {
    const known = realFolders.get(folder)
    if (known) return known
    const place = placeOf(folder, member)
    if (!nodes.has(keyOf(place))) nodes.set(keyOf(place), FOLDER)
    const real = follow(path.dirname(place), path.basename(place))
    if (!real || nodes.get(keyOf(real)) !== FOLDER) throw unsafeEntry(member.path)
    realFolders.set(folder, real)
    return real
  }

  function placeOf(target: string, member: ArchiveMember): string {
    const folder = path.dirname(target)
    const real = addFolder(folder, member)
    return real === folder ? target : path.join(real, path.basename(target))
  }

  /** A later member of the same name replaces a file or a link, never a folder. */
  function replace(target: string, member: ArchiveMember, node: number | string): string {
    const place = placeOf(target, member)
    if (nodes.get(keyOf(place)) === FOLDER) throw unsafeEntry(member.path)
    nodes.set(keyOf(place), node)
    return place
  }

  /** Null when there are too many links on the way. */
  function follow(
    from: string,
    way: string,
    budget = { links: MAX_FOLLOWED_LINKS },
  ): string | null {
    let place: string | null = from
    for (const step of way.split('/')) {
      const next = path.join(place, step)
      const node = nodes.get(keyOf(next))
      if (typeof node !== 'string') place = next
      else if (budget.links-- === 0) return null
      else place = follow(path.dirname(next), node, budget)
      if (!place) return null
    }
    return place
  }

  return {
    addFolder,
    addFile: (target: string, member: ArchiveMember) => replace(target, member, member.size),

    addLink(target: string, text: string, member: ArchiveMember) {
      assertLinkStaysInside(root, replace(target, member, text), text, member.path)
      forgetFolders()
    },

    hasContent(file: string): boolean {
      const real = follow(root, file)
      const size = real && nodes.get(keyOf(real))
      return typeof size === 'number' && size > 0
    },
  }
}

function linkUnsupported({ path: name }: ArchiveMember) {
  const message = `archive symlink is unsupported on Windows: ${name}`
  return new ArchiveDeployError('ARCHIVE_SYMLINK_UNSUPPORTED', message)
}
