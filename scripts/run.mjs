/**
 * Runs one of the scripts beside it on any machine: `node scripts/run.mjs start`. Plain JavaScript, since it may
 * start on an old Node.js: it installs the packages first, and with them the Node.js that everything else runs on.
 */
import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))
const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP']
const [script, ...args] = process.argv.slice(2)

if (!isInstalled()) {
  console.log('Installing the packages...')
  await run(process.execPath, [npmProgram(), 'ci', '--no-audit', '--no-fund', '--loglevel=error'])
}
const binaries = path.join(root, 'node_modules', 'node', 'bin')
const node = path.join(binaries, process.platform === 'win32' ? 'node.exe' : 'node')
await run(node, [path.join(root, 'scripts', `${script}.ts`), ...args], {
  PATH: [binaries, path.join(root, 'node_modules', '.bin'), process.env.PATH].join(path.delimiter),
})

/** npm writes its own record last of all, so an install that was cut off has none. */
function isInstalled() {
  const record = path.join(root, 'node_modules', '.package-lock.json')
  if (!existsSync(record)) return false
  const installed = readPackages(record)
  const { '': _workspace, ...wanted } = readPackages(path.join(root, 'package-lock.json'))
  return Object.keys({ ...wanted, ...installed }).every(folder =>
    // Programs for other systems are optional, and left out.
    folder in installed
      ? JSON.stringify(installed[folder]) === JSON.stringify(wanted[folder])
      : wanted[folder].optional,
  )
}

function readPackages(lockFile) {
  return JSON.parse(readFileSync(lockFile, 'utf8')).packages
}

/** npm's own script, so that no shell or batch file stands between. */
function npmProgram() {
  const folder = path.dirname(process.execPath)
  const places = [
    process.env.npm_execpath,
    path.join(folder, 'node_modules', 'npm', 'bin', 'npm-cli.js'),
    path.join(folder, '..', 'lib', 'node_modules', 'npm', 'bin', 'npm-cli.js'),
  ]
  const found = places.find(place => place && existsSync(place))
  if (found) return found
  console.error(`Run it through npm: npm run ${script}`)
  return process.exit(1)
}

/**
 * Whatever ends npm, the shell that it starts, or this script also ends the program, in its own order. Only a SIGINT to
 * npm alone has no effect where that shell waits for its program, as on Debian. Ctrl+C goes to all of them.
 */
async function run(program, programArguments, env = {}) {
  const child = spawn(program, programArguments, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ...env },
  })
  const handOn = signal => {
    if (signal !== 'SIGINT') clearInterval(watch) // npm ends as well
    // On Windows every signal kills, and the console tells the program of Ctrl+C itself.
    if (process.platform !== 'win32' || signal === 'SIGTERM') child.kill(signal)
  }
  const callers = readCallers()
  const watch = setInterval(() => {
    if (process.env.npm_lifecycle_event && readCallers() !== callers) handOn('SIGTERM')
  }, 500)
  for (const signal of SIGNALS) process.on(signal, handOn)
  const status = await new Promise(resolve => {
    child.once('error', error => resolve(console.error(String(error))))
    child.once('exit', resolve)
  })
  for (const signal of SIGNALS) process.off(signal, handOn)
  clearInterval(watch)
  if (status !== 0) process.exit(status ?? 1)
}

/** The parent's id. When that is a shell which waits for this script, as on Debian, npm's id too: it outlives npm. */
function readCallers() {
  try {
    const stat = readFileSync(`/proc/${process.ppid}/stat`, 'utf8')
    return [process.ppid, /^\d+ \((?:da)?sh\) \S (\d+)/.exec(stat)?.[1]].join()
  } catch {
    return String(process.ppid) // on macOS the shell makes way for this script
  }
}
