/** Remembers what the last build was made from, so that no test of the built client runs an outdated one. */
import { hash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { BUILD_FOLDER } from './build-folder.ts'

const ROOT = path.join(import.meta.dirname, '..')
const RECORD = path.join(BUILD_FOLDER, '.sources.json')
const SOURCES = [
  '{app,lattice,office-runtime,scripts}/**/*.*',
  'package-lock.json',
  'tsconfig.base.json',
]
const NOT_BUILT = ['**/node_modules', '**/samples', '**/*.{test,fixture}.*', '**/*.md']

type Digests = Record<string, string>

/** Digests of their contents, as a checkout changes the dates of files that are the same. */
export function digestSources(): Digests {
  return Object.fromEntries(
    fs
      .globSync(SOURCES, { cwd: ROOT, exclude: NOT_BUILT })
      .map(file => [file, hash('sha1', fs.readFileSync(path.join(ROOT, file)))]),
  )
}

export function recordBuild(sources: Digests) {
  fs.writeFileSync(RECORD, JSON.stringify(sources))
}

/** The files that were changed, added or removed. */
export function differingSources(before: Digests, now: Digests): string[] {
  return Object.keys({ ...before, ...now }).filter(file => before[file] !== now[file])
}

/** Why the build can't be used, if it can't. */
export function whyOutdated(): string | undefined {
  if (!fs.existsSync(RECORD)) return 'there is no complete build'
  const [changed] = differingSources(JSON.parse(fs.readFileSync(RECORD, 'utf8')), digestSources())
  return changed && `${changed} has changed since the last build`
}
