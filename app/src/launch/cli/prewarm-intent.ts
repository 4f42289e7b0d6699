/** The installer's request to have the runtimes deployed before the first start. */

export const PREWARM_FLAG = '--prewarm-resources'

export function isPrewarmMode(argv: readonly string[]): boolean {
  return argv.includes(PREWARM_FLAG)
}
