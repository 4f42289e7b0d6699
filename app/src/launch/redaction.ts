/**
 * Makes a command line fit for the diagnostic log. Only the client's own words stay: all else may be the path of a file,
 * a shared text or a login of the user, also where the launch was misspelt or came from another program.
 */
import path from 'node:path'
import { optionValues } from '../lib/command-line'
import { LAUNCH_INTENTS, OPTIONS } from './options'
import { isSystemShareLink } from './system-share/system-share-intent'

const REDACTED = '[redacted]'
const SYSTEM_SHARE_LINK = 'orvodesk://router/system-share'

const OWN_WORDS = new Set<string>([
  ...['--', 'show', 'hide'],
  ...Object.values(OPTIONS),
  ...Object.values(LAUNCH_INTENTS),
])

/** The whole list, program first, with every private value replaced. */
export function redactLaunchArguments([program = '', ...argv]: readonly string[]): string[] {
  const paths = argv.indexOf(OPTIONS.fileAttachPaths)
  const words = paths < 0 ? argv : [...argv.slice(0, paths + 1), REDACTED]
  const [separator, replacement] = findPaths(words)
  return [
    path.win32.basename(program), // its folder may lie in the user's own
    ...words.map((word, index) => (index > separator ? replacement : redact(word))),
  ]
}

/** Where the paths of an image edit or of documents begin, and what stands for each. */
function findPaths(argv: string[]): [separator: number, replacement: string] {
  const positionOf = (word: string, from?: number) => {
    const position = argv.indexOf(word, from)
    return position < 0 ? argv.length : position
  }
  const separator = positionOf('--')
  const intents = optionValues(argv.slice(0, separator), OPTIONS.launchIntent)
  if (intents.includes(LAUNCH_INTENTS.imageEdit)) return [separator, '[image-path]']
  const documentOpen = positionOf(`${OPTIONS.launchIntent}=${LAUNCH_INTENTS.documentOpen}`)
  return [positionOf('--', documentOpen), '[document-path]']
}

function redact(word: string): string {
  if (OWN_WORDS.has(word)) return word
  if (isSystemShareLink(word)) return `${SYSTEM_SHARE_LINK}?${REDACTED}`
  const [option = '', ...value] = word.split('=')
  if (!value.length || !OWN_WORDS.has(option)) return REDACTED
  return OWN_WORDS.has(value.join('=')) ? word : `${option}=${REDACTED}`
}
