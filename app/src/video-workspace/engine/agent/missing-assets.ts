/** Which files of its `public` folder a film asks for by name without having them. */

import type { FilmFolder } from '../project/snapshot'
import { readContent } from '../project/snapshot'

const SCRIPT = /\.[cm]?[jt]sx?$/
const COMMENTS = /\/\*[\s\S]*?\*\/|^\s*\/\/.*$/gm
/** A name that is put together while the film plays can't be known here. */
const ASSET = /\basset\(\s*(?:'([^'\n]+)'|"([^"\n]+)"|`([^`$]+)`)/g

export async function missingAssets({ folder, hashes }: FilmFolder): Promise<Set<string>> {
  const missing = new Set<string>()
  for (const script of hashes.keys()) {
    if (!SCRIPT.test(script)) continue
    const source = String((await readContent(folder, script, hashes)) ?? '')
    for (const [, ...names] of source.replace(COMMENTS, '').matchAll(ASSET)) {
      const file = `public/${names.find(Boolean)!.replace(/^\//, '')}`
      if (!hashes.has(file)) missing.add(file)
    }
  }
  return missing
}
