/**
 * Makes a command line fit for the diagnostic log. Only the client's own words stay: all else may be the path of a file,
 * a shared text or a login of the user, also where the launch was misspelt or came from another program.
 */
import path from 'node:path'
import { optionValues } from '../lib/command-line'
import { isSystemShareLink } from './system-share/system-share-intent'

const REDACTED = '[redacted]'
const SYSTEM_SHARE_LINK = 'orvodesk://router/system-share'
const FILE_ATTACH_PATHS = '--file-attach-paths'

const OWN_WORDS = new Set([
  '--',
  ...['--background', '--wait-result', '--prewarm-resources', '--init-device-identity'],
  ...['--import-qt', '--import-qt-strict', '--import-qt-strict-host', '--orvodesk-proxy'],
  ...['--launch-intent', '--grant-files-payload', '--file-drop-action', '--file-drop-path'],
  ...['--file-attach-payload', FILE_ATTACH_PATHS, '--system-share-payload', '--system-share-entry'],
  ...['--image-handoff-request', '--image-handoff-cancel'],
  ...['--image-handoff-source', '--image-handoff-sequence'],
  ...['--orvodesk-user-data-dir', '--orvodesk-state-dir', '--orvodesk-core-addr'],
  ...['--orvodesk-device-namespace', '--orvodesk-dock-slot', '--orvo-js-override'],
  // The values of --launch-intent and --file-drop-action.
  ...['invoke_client_big', 'invoke_client_small', 'image-edit', 'document-open', 'file-attach'],
  ...['file-drop', 'grant-local-files', 'system-share', 'show', 'hide'],
])

/** The whole list, program first, with every private value replaced. */
export function redactLaunchArguments([program = '', ...argv]: readonly string[]): string[] {
  const paths = argv.indexOf(FILE_ATTACH_PATHS)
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
  if (optionValues(argv.slice(0, separator), '--launch-intent').includes('image-edit'))
    return [separator, '[image-path]']
  return [positionOf('--', positionOf('--launch-intent=document-open')), '[document-path]']
}

function redact(word: string): string {
  if (OWN_WORDS.has(word)) return word
  if (isSystemShareLink(word)) return `${SYSTEM_SHARE_LINK}?${REDACTED}`
  const [option = '', ...value] = word.split('=')
  if (!value.length || !OWN_WORDS.has(option)) return REDACTED
  return OWN_WORDS.has(value.join('=')) ? word : `${option}=${REDACTED}`
}
