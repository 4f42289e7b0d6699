/** Reads the launch by which another program grants the workspace's pages read access to local files. */
import path from 'node:path'
import { codedError } from '../../lib/coded-error'
import { isOption, optionValues } from '../../lib/command-line'
import { fieldsOf, textOf } from '../../lib/values'
import { type Intent, readIntent, readPayloadOption } from '../intent'
import { LAUNCH_INTENTS, OPTIONS } from '../options'

const MAX_PATHS = 20
const MAX_PATH_LENGTH = 8192
const REQUEST_ID = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/
/** Any option of these families, known or not, gives the launch another purpose. */
const OTHER_INTENT = /^--(prewarm(-resources)?(=|$)|file-attach|file-drop|image-handoff)/

/** A refused intent carries the request id too once that was read, so that its caller gets a reply. */
export type GrantFilesIntent = Intent<{ paths: string[] }> & { requestId?: string }

export function parseGrantFilesLaunchIntent(
  argv: readonly string[],
  platform = process.platform,
): GrantFilesIntent | undefined {
  const intents = optionValues(argv, OPTIONS.launchIntent)
  const hasOption = argv.some(argument => isOption(argument, OPTIONS.grantFilesPayload))
  if (!intents.includes(LAUNCH_INTENTS.grantLocalFiles) && !hasOption) return

  let requestId: string | undefined
  const intent = readIntent(() => {
    const {
      requestId: id,
      paths,
      ...others
    } = fieldsOf(readPayloadOption(argv, OPTIONS.grantFilesPayload))
    if (isGrantRequestId(id)) requestId = id
    const isAlone = intents.length === 1 && intents[0] === LAUNCH_INTENTS.grantLocalFiles
    if (!isAlone || argv.some(argument => OTHER_INTENT.test(argument)))
      throw codedError('CONFLICTING_INTENT')
    if (!requestId || Object.keys(others).length) throw codedError('INVALID_PAYLOAD')
    return { paths: readPaths(paths, platform) }
  })
  return { ...intent, requestId }
}

export function isGrantRequestId(value: unknown): value is string {
  return REQUEST_ID.test(textOf(value))
}

/** On Windows only drive paths: no network or device path, and no alternate data stream. */
export function isGrantablePath(value: unknown, platform: NodeJS.Platform): value is string {
  const text = textOf(value)
  if (text.length > MAX_PATH_LENGTH || text !== text.trim() || text.includes('\0')) return false
  return platform === 'win32' ? /^[a-z]:[\\/][^:]*$/i.test(text) : text.startsWith('/')
}

function readPaths(paths: unknown, platform: NodeJS.Platform): string[] {
  if (!Array.isArray(paths) || !paths.length || paths.length > MAX_PATHS)
    throw codedError('INVALID_PATHS')
  if (!paths.every(file => isGrantablePath(file, platform))) throw codedError('INVALID_FILE_PATH')
  const { resolve } = platform === 'win32' ? path.win32 : path.posix
  return [...new Set(paths.map(file => resolve(file)))]
}
