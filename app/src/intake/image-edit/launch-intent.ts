/** Reads the image that a command line asks the client to edit: `--launch-intent image-edit -- PATH_OR_HTTPS_URL`. */
import { isHttpsFileUrl } from '../../launch/external-open/remote-file'
import type { Intent } from '../../launch/intent'
import { LAUNCH_INTENTS, OPTIONS } from '../../launch/options'
import { optionValues } from '../../lib/command-line'

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
const CONTROL_CHARACTER = /[\u0000-\u001f]/
/** A drive or a share, but no device path. Other rooted paths depend on the working folder of the starting program. */
const WINDOWS_PATH = /^([a-z]:[\\/]|\\\\(?![?.][\\/])[^\\/]+[\\/][^\\/])/i

export type ImageEditIntent = Intent<{ path: string }>

/** Undefined when the arguments don't name the intent. */
export function parseImageEditLaunchIntent(
  argv: readonly string[],
  platform = process.platform,
): ImageEditIntent | undefined {
  const separator = argv.includes('--') ? argv.indexOf('--') : argv.length
  const intents = optionValues(argv.slice(0, separator), OPTIONS.launchIntent)
  if (!intents.includes(LAUNCH_INTENTS.imageEdit)) return
  const [path = '', ...others] = argv.slice(separator + 1)
  const isLocal = platform === 'win32' ? WINDOWS_PATH.test(path) : path.startsWith('/')
  const isSound = !CONTROL_CHARACTER.test(path) && (isLocal || isHttpsFileUrl(path))
  return intents.length === 1 && !others.length && isSound
    ? { ok: true, path }
    : { ok: false, error: 'INVALID_ARGUMENTS' }
}
