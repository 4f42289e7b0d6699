/**
 * The first code of the client. Every start pays for it, the shortest command included, so it loads
 * nothing but the main script, unless scripts are to be replaced from a local folder.
 */
import type { OPTIONS } from './src/launch/options'

/** Spelt out, since the table of options would be one more file to load. The compiler compares the two. */
const JS_OVERRIDE: typeof OPTIONS.jsOverride = '--orvo-js-override'

if (isMainProcess()) start()

export function isMainProcess(): boolean {
  return process.type === 'browser'
}

export function start(): void {
  let resolvePath = (filePath: string) => filePath
  if (process.argv.some(argument => argument.startsWith(JS_OVERRIDE))) {
    const { applyOverrideOption } =
      require('./src/js-override/activation') as typeof import('./src/js-override/activation')
    resolvePath = applyOverrideOption(process.argv.slice(1))
  }
  const { runRole }: typeof import('./main') = require('./main')
  runRole(resolvePath)
}
