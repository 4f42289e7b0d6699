/** Makes a command line fit for the diagnostic log: what it carries of the user's files, texts and logins is blanked. */
import { optionValues } from '../lib/command-line'
import { isSystemShareLink } from './system-share/system-share-intent'

const REDACTED = '[redacted]'
const SYSTEM_SHARE_LINK = 'orvodesk://router/system-share'

/** The whole list, program first, with every private value replaced. */
export function redactLaunchArguments(argv: readonly string[]): string[] {
  const steps = [
    redactImageEditArguments,
    redactDocumentArguments,
    redactFileAttachPathArguments,
    redactSystemShareArguments,
    redactExternalLoginArguments,
    redactLocalPathArguments,
  ]
  return steps.reduce<string[]>((list, redact) => redact(list), [...argv])
}

export function redactImageEditArguments(argv: string[]): string[] {
  const separator = argv.indexOf('--')
  const options = separator < 0 ? argv : argv.slice(0, separator)
  if (!optionValues(options, '--launch-intent').includes('image-edit')) return argv
  return redactAfter(argv, separator, '[image-path]')
}

export function redactDocumentArguments(argv: string[]): string[] {
  const intent = argv.indexOf('--launch-intent=document-open')
  if (intent < 0) return argv
  return redactAfter(argv, argv.indexOf('--', intent), '[document-path]')
}

export function redactFileAttachPathArguments(argv: string[]): string[] {
  const redacted = redactValue(argv, '--file-attach-payload')
  const paths = redacted.indexOf('--file-attach-paths')
  return paths < 0 ? redacted : [...redacted.slice(0, paths + 1), REDACTED]
}

export function redactSystemShareArguments(argv: string[]): string[] {
  return redactValue(argv, '--system-share-payload').map(argument =>
    isSystemShareLink(argument) ? `${SYSTEM_SHARE_LINK}?${REDACTED}` : argument,
  )
}

export function redactExternalLoginArguments(argv: string[]): string[] {
  return redactValue(argv, '--import-qt')
}

/** Both options carry paths of the user's own files. */
function redactLocalPathArguments(argv: string[]): string[] {
  return redactValue(redactValue(argv, '--grant-files-payload'), '--file-drop-path')
}

/** The value of an option in either form; the argument after the option goes whatever it looks like. */
function redactValue(argv: string[], option: string): string[] {
  return argv.map((argument, index) => {
    if (index > 0 && argv[index - 1] === option) return REDACTED
    return argument.startsWith(`${option}=`) ? `${option}=${REDACTED}` : argument
  })
}

function redactAfter(argv: string[], separator: number, replacement: string): string[] {
  if (separator < 0) return argv
  return argv.map((argument, index) => (index > separator ? replacement : argument))
}
