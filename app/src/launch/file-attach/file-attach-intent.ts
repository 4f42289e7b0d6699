/** Reads a file-attach launch: an encoded payload from another program, or the paths that the Send To menu appends. */
import { codedError } from '../../lib/coded-error'
import { optionValues } from '../../lib/command-line'
import { type Intent, readIntent, readPayloadOption } from '../intent'
import { LAUNCH_INTENTS, OPTIONS } from '../options'
import {
  DIRECT_FILE_ATTACH_ACTION_KEY,
  type FileAttachPayload,
  MAX_FILE_ATTACH_PATHS,
  normalizePayload,
} from './payload'

/**
 * Compared with the arguments joined by single spaces, so quotes around a path on the real command
 * line aren't counted.
 */
const MAX_COMMAND_LINE_LENGTH = 32_760
/**
 * Takes a drive path such as C:\a or a share such as \\srv\docs\a. The lookahead refuses the
 * device prefixes \\?\ and \\.\, and a bare \\srv\docs without a further separator doesn't match
 * either.
 */
const DRIVE_OR_SHARE = /^([a-z]:|\\\\(?![.?]\\)[^\\/]+[\\/][^\\/]+)[\\/]/i
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
const FORBIDDEN_CHARACTER = /[\u0000-\u001f\u007f"<>|*?]/

export type FileAttachIntent = Intent<{ payload: FileAttachPayload }>

/**
 * The last launch intent decides. Undefined means that the launch attaches nothing, while a broken
 * attach comes back with ok false and its code.
 */
export function parseFileAttachLaunchIntent(argv: readonly string[]): FileAttachIntent | undefined {
  const { fileAttach, mainWindow, smallWindow } = LAUNCH_INTENTS
  const intents = optionValues(argv, OPTIONS.launchIntent)
  const last = intents.at(-1)
  // Tested before the payload form, so a launch with the paths option is never read as an encoded
  // one. With 21 paths the refusal also carries hasTooManyFiles, which tells this case from other
  // invalid lists.
  if (last === fileAttach && argv.includes(OPTIONS.fileAttachPaths))
    return {
      ...readIntent(() => ({ payload: readSharedPaths(argv, intents) })),
      ...(sharedPathsOf(argv).length > MAX_FILE_ATTACH_PATHS && { hasTooManyFiles: true }),
    }

  // A launch that names the small or main window may carry an attach too, but counts as one only
  // when the payload option is there.
  const namesWindow = last === smallWindow || last === mainWindow
  if (last === fileAttach || (namesWindow && hasPayload(argv)))
    return readIntent(() => ({
      payload: normalizePayload(readPayloadOption(argv, OPTIONS.fileAttachPayload)),
    }))
}

export function isFileAttachSupportedPlatform(platform: NodeJS.Platform): boolean {
  return platform === 'win32'
}

/** The first one is a separator. */
const sharedPathsOf = (argv: readonly string[]) =>
  argv.slice(argv.indexOf(OPTIONS.fileAttachPaths) + 2)

function readSharedPaths(argv: readonly string[], intents: string[]): FileAttachPayload {
  const separator = argv[argv.indexOf(OPTIONS.fileAttachPaths) + 1]
  // Everything behind the separator counts as a path, so a switch that trails the list fails
  // isSharedPath and refuses the whole launch.
  const paths = sharedPathsOf(argv)
  const isValid =
    intents.length === 1 &&
    separator === '--' &&
    !hasPayload(argv) &&
    paths.length >= 1 &&
    paths.length <= MAX_FILE_ATTACH_PATHS &&
    paths.every(isSharedPath) &&
    argv.join(' ').length <= MAX_COMMAND_LINE_LENGTH
  if (!isValid) throw codedError('INVALID_SHARED_PATHS')
  return { paths, actionKey: DIRECT_FILE_ATTACH_ACTION_KEY, query: '', autoSend: false }
}

/** A later colon would name an alternate data stream. */
function isSharedPath(path: string): boolean {
  // The search starts at index 2 to skip the drive's own colon: C:\a passes, C:\a:b doesn't.
  return DRIVE_OR_SHARE.test(path) && !FORBIDDEN_CHARACTER.test(path) && !path.includes(':', 2)
}

function hasPayload(argv: readonly string[]): boolean {
  return optionValues(argv, OPTIONS.fileAttachPayload).length > 0
}
