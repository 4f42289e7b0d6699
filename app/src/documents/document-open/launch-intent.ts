/** Reads the documents that a command line asks the client to open: `--launch-intent=document-open -- PATH...`. */
import { LAUNCH_INTENTS, OPTIONS } from '../../launch/options'

export interface DocumentLaunchIntent {
  paths: string[]
  ok: boolean
}

/** Undefined when the arguments don't name the intent. Relative paths pass here and are refused by the intake. */
export function parseDocumentLaunchIntent(
  argv: readonly string[],
): DocumentLaunchIntent | undefined {
  const intent = argv.indexOf(`${OPTIONS.launchIntent}=${LAUNCH_INTENTS.documentOpen}`)
  if (intent < 0) return
  const separator = argv.indexOf('--', intent)
  const paths = separator < 0 ? [] : argv.slice(separator + 1)
  return { paths, ok: paths.length > 0 && paths.every(each => each && !each.includes('\0')) }
}
