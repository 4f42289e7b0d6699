/** Puts the sample core where an installation has the real one, with placeholders for the files that lie beside it. */
import fs from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

const MAIN = path.join(import.meta.dirname, 'main.ts')
const ASSETS = ['builtin_agents.zip', 'builtin_skills.zip', 'builtin_claude_plugins.zip']

/** Returns the executable's path. What is there already keeps its time stamp, by which the client sees an update. */
export function installSampleCore(
  resourcesFolder: string,
  { platform = process.platform as string, arch = process.arch as string } = {},
): string {
  const bundleRoot = path.join(resourcesFolder, 'bundled-ovcore')
  const folder = path.join(bundleRoot, `${platform}-${arch}`)
  const suffix = platform === 'win32' ? '.exe' : ''
  const companions = [`crashpad_handler${suffix}`, `orvo-crash-uploader${suffix}`]
  if (platform === 'win32') companions.push('vcruntime140.dll')

  fs.mkdirSync(folder, { recursive: true })
  for (const name of companions) writePlaceholder(path.join(folder, name))
  for (const name of ASSETS) writePlaceholder(path.join(bundleRoot, name))
  const executable = path.join(folder, `ovcore${suffix}`)
  if (process.platform === 'win32') writeWindowsProgram(executable)
  else writeShellScript(executable)
  return executable
}

function writePlaceholder(file: string) {
  if (!fs.existsSync(file)) fs.writeFileSync(file, 'placeholder\n')
}

/** With `exec` the core keeps the process id that the client was given. The client's Node.js options are not its own. */
function writeShellScript(file: string) {
  const [node, main] = [process.execPath, MAIN].map(text => `'${text.replaceAll("'", `'\\''`)}'`)
  const script = `#!/bin/sh\nNODE_OPTIONS= OVCORE_EXECUTABLE="$0" exec ${node} ${main} "$@"\n`
  if (fs.existsSync(file) && fs.readFileSync(file, 'utf8') === script) return
  fs.writeFileSync(file, script, { mode: 0o755 })
}

/**
 * Windows starts no scripts, so the executable is a copy of Node.js, which takes `daemon` for a script in its working
 * folder. That serves child mode; the service commands fail.
 */
function writeWindowsProgram(file: string) {
  if (!fs.existsSync(file)) fs.copyFileSync(process.execPath, file)
  const script = `process.argv.splice(2, 0, 'daemon')\nimport(${JSON.stringify(pathToFileURL(MAIN))})\n`
  fs.writeFileSync(path.join(path.dirname(file), 'daemon.js'), script)
}
