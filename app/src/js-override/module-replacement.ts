/** Lets the module loader of this thread run other scripts in the place of packaged ones. */
import { registerHooks } from 'node:module'
import { fileURLToPath } from 'node:url'
import { type OverrideFile, pathKey } from './manifest'

/** The scripts keep their packaged paths, so what they require is found where it always was. */
export function replaceModules(
  files: readonly Pick<OverrideFile, 'targetPath' | 'content'>[],
): void {
  const contents = new Map(files.map(file => [pathKey(file.targetPath), file.content]))
  registerHooks({
    load(url, context, nextLoad) {
      const loaded = nextLoad(url, context)
      const source = url.startsWith('file:') && contents.get(pathKey(fileURLToPath(url)))
      return source ? { ...loaded, source } : loaded
    },
  })
}
