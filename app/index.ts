/**
 * The first code of the client. Every start pays for it, the shortest command included, so it loads
 * nothing but the main script, unless scripts are to be replaced from a local folder.
 */

/** For whoever opens a page-side script by its path; main-process scripts need no asking. */
export let resolvePath = (filePath: string) => filePath

if (isMainProcess()) start()

export function isMainProcess(): boolean {
  return process.type === 'browser'
}

export function start(): void {
  if (process.argv.some(argument => argument.startsWith('--orvo-js-override'))) {
    const { applyOverrideOption } =
      require('./src/js-override/activation') as typeof import('./src/js-override/activation')
    resolvePath = applyOverrideOption(process.argv.slice(1))
  }
  require('./main')
}
