/** Takes a project's texts into memory to change them, and finds out which files that has changed. */
import { videoOpenError } from '../open-failure'
import type { Draft } from '../source/designs'
import { isCode } from '../source/places'
import { readSource, type SourceFile } from '../source/sources'
import { hashOf, revisionOf } from './files'
import { FILM_FILE, parseProjectFile } from './film'
import type { FileChange } from './history'
import { type ProjectSnapshot, readContent } from './snapshot'

/** Longer scripts are data, not components. */
const MAX_SOURCE_CHARACTERS = 500_000
const MAX_KNOWN_SOURCES = 1000

/** Parsed files, by path and content. */
const known = new Map<string, SourceFile | undefined>()

export interface ProjectState {
  revision: string
  /** New contents by path. */
  texts: Map<string, string>
  hashes: Map<string, string>
}

export async function readDraft(snapshot: ProjectSnapshot): Promise<Draft> {
  const { folder, hashes, modules } = snapshot
  const names = [...hashes.keys()].filter(name => isCode(name) && !name.startsWith('public/'))
  const sources = new Map<string, SourceFile>()
  for (const name of names) {
    const key = `${name}\0${hashes.get(name)}`
    if (!known.has(key)) remember(key, await parse(name))
    const source = known.get(key)
    if (source) sources.set(name, source)
  }
  return { film: parseProjectFile(snapshot.text) as Draft['film'], sources, modules }

  /** A file with a fault in it has no elements to change, but it doesn't stand in the way of the others. */
  async function parse(name: string): Promise<SourceFile | undefined> {
    const content = await readContent(folder, name, hashes)
    if (!content) throw videoOpenError('PROJECT_CHANGING')
    const text = content.toString()
    const isText = content.equals(Buffer.from(text))
    if (!isText || text.length > MAX_SOURCE_CHARACTERS) return
    try {
      return readSource(text, name)
    } catch {
      return
    }
  }
}

function remember(key: string, source: SourceFile | undefined) {
  known.set(key, source)
  if (known.size > MAX_KNOWN_SOURCES) known.delete(known.keys().next().value!)
}

/** The project as it would be with the draft written. */
export function stateOf(snapshot: ProjectSnapshot, before: Draft, after: Draft): ProjectState {
  const texts = new Map<string, string>()
  if (after.film !== before.film) texts.set(FILM_FILE, `${JSON.stringify(after.film, null, 2)}\n`)
  for (const [name, source] of after.sources)
    if (source !== before.sources.get(name)) texts.set(name, source.text)
  // A map keeps the place of a name that it already has, so the order of the paths stays.
  const hashes = new Map(snapshot.hashes)
  for (const [name, text] of texts) hashes.set(name, hashOf(text))
  return { revision: revisionOf(hashes), texts, hashes }
}

/** What the changed files held before. */
export function oldTexts({ text }: ProjectSnapshot, { sources }: Draft, names: Iterable<string>) {
  return Array.from(names, name => (name === FILM_FILE ? text : sources.get(name)!.text))
}

export function changesBetween(
  before: Pick<ProjectState, 'hashes'> | ProjectSnapshot,
  after: ProjectState,
): FileChange[] {
  return [...after.hashes]
    .map(([path, hash]) => ({ path, before: before.hashes.get(path)!, after: hash }))
    .filter(change => change.before !== change.after)
}
