/** What a change makes of a project, and which files that changes. */
import type { Texts } from '../source/draft'
import { hashOf, revisionOf } from './files'
import type { FileChange } from './history'
import type { ProjectSnapshot } from './snapshot'

export interface ProjectState {
  revision: string
  texts: Texts
  hashes: Map<string, string>
}

/** The project as it would be with the texts written. */
export function stateOf(snapshot: ProjectSnapshot, texts: Texts): ProjectState {
  // A map keeps the place of a name that it already has, so the order of the paths stays.
  const hashes = new Map(snapshot.hashes)
  for (const [name, text] of Object.entries(texts)) hashes.set(name, hashOf(text))
  return { revision: revisionOf(hashes), texts, hashes }
}

export function changesBetween(
  before: Pick<ProjectState, 'hashes'> | ProjectSnapshot,
  after: ProjectState,
): FileChange[] {
  return [...after.hashes]
    .map(([path, hash]) => ({ path, before: before.hashes.get(path)!, after: hash }))
    .filter(change => change.before !== change.after)
}
