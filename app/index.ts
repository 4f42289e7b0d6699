/**
 * The first code of the client. Every start pays for it, the shortest command included, so it loads
 * nothing but the main script, unless scripts are to be replaced from a local folder.
 */

if (isMainProcess()) start()

export function isMainProcess(): boolean {
  return process.type === 'browser'
}

export function start(): void {
  let resolvePath = (filePath: string) => filePath
  if (process.argv.some(argument => argument.startsWith('--orvo-js-override'))) {
    const { applyOverrideOption } =
      require('./src/js-override/activation') as typeof import('./src/js-override/activation')
    resolvePath = applyOverrideOption(process.argv.slice(1))
  }
  const { runRole }: typeof import('./main') = require('./main')
  runRole(resolvePath)
}
