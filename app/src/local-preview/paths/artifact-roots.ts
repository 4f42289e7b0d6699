/** The folders outside the agents' workspace whose files a page may preview by their absolute path. */
import fs from 'node:fs/promises'
import path from 'node:path'
import { isFilesystemRoot } from '../../bridge/files/granted-path'
import { extensionsWhere } from '../../documents/formats'
import { fieldsOf, parseJson, textOf } from '../../lib/values'
import { isAbsolutePathForPlatform } from './path-forms'

/** The core writes it; the client only reads it. */
const STORAGE_SETTINGS_FILE = 'storage-settings.json'
const DEFAULT_ARTIFACT_ROOT_SEGMENTS = ['Downloads', 'AI_OutPut']
const MANAGED_OFFICE_ARTIFACT_ROOT_SEGMENTS = ['generated_office_files']
/** The state folder also holds settings and keys, so only documents are admitted throughout it. */
const TRUSTED_STATE_OFFICE_EXTENSIONS = extensionsWhere(({ secrets }) => !secrets)
const VERBATIM_PREFIX = /^\\\\\?\\(?=[a-z]:\\)/i

interface RootOptions {
  homeFolder: string
  stateFolder: string
  trustedDirectoryRoots: readonly string[]
}

/** In the order in which they are tried for this file. */
export async function listArtifactRoots(file: string, options: RootOptions): Promise<string[]> {
  const { homeFolder, stateFolder } = options
  const chosen = [...options.trustedDirectoryRoots, await readPreferredArtifactRoot(stateFolder)]
    .map(folder => folder.trim())
    .filter(isAbsolutePathForPlatform)
    .map(folder => path.resolve(folder))
    .filter(folder => !isFilesystemRoot(folder))
  const extension = path.extname(file).toLowerCase()
  return [
    ...new Set([
      path.resolve(homeFolder, ...DEFAULT_ARTIFACT_ROOT_SEGMENTS),
      path.resolve(stateFolder, ...MANAGED_OFFICE_ARTIFACT_ROOT_SEGMENTS),
      ...(TRUSTED_STATE_OFFICE_EXTENSIONS.includes(extension) ? [stateFolder] : []),
      ...chosen,
    ]),
  ]
}

/** Read anew each time, as the user may change it. The empty text when the file is missing or damaged. */
async function readPreferredArtifactRoot(stateFolder: string) {
  const file = path.join(stateFolder, STORAGE_SETTINGS_FILE)
  const settings = await fs.readFile(file, 'utf8').then(parseJson, () => undefined)
  return textOf(fieldsOf(settings).preferredArtifactRoot).trim().replace(VERBATIM_PREFIX, '')
}
