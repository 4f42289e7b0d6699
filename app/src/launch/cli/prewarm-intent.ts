/** The installer's request to have the runtimes deployed before the first start. */
import { OPTIONS } from '../options'

export function isPrewarmMode(argv: readonly string[]): boolean {
  return argv.includes(OPTIONS.prewarmResources)
}
