/** Turns a bundled page script into text that can be run in a page which does not load it itself. */
import fs from 'node:fs'

const bundles = new Map<string, string>()

/** The script finds the data as `scriptArgument`. It crosses as JSON, so it can never become code. */
export function pageScript(bundlePath: string, argument: unknown): string {
  const bundle = bundles.get(bundlePath) ?? fs.readFileSync(bundlePath, 'utf8')
  bundles.set(bundlePath, bundle)
  return `(scriptArgument => {\n${bundle}\n})(${JSON.stringify(argument)})`
}
