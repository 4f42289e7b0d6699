/**
 * Runs one of the scripts beside it on any machine: `node scripts/run.mjs start`. Plain JavaScript, since it may
 * start on an old Node.js: it installs the packages first, and with them the Node.js that everything else runs on.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)))
const [script, ...args] = process.argv.slice(2)

if (!isInstalled()) {
  console.log('Installing the packages...')
  run(process.execPath, [npmProgram(), 'ci', '--no-audit', '--no-fund', '--loglevel=error'])
}
const binaries = path.join(root, 'node_modules', 'node', 'bin')
const node = path.join(binaries, process.platform === 'win32' ? 'node.exe' : 'node')
run(node, [path.join(root, 'scripts', `${script}.ts`), ...args], {
  PATH: [binaries, path.join(root, 'node_modules', '.bin'), process.env.PATH].join(path.delimiter),
})

function isInstalled() {
  const installed = path.join(root, 'node_modules', '.package-lock.json')
  const wanted = path.join(root, 'package-lock.json')
  return existsSync(installed) && statSync(installed).mtimeMs >= statSync(wanted).mtimeMs
}

/** npm's own script, so that no shell or batch file stands between. */
function npmProgram() {
  const beside = path.join(
    path.dirname(process.execPath),
    'node_modules',
    'npm',
    'bin',
    'npm-cli.js',
  )
  return process.env.npm_execpath ?? beside
}

function run(program, programArguments, env = {}) {
  // Ctrl+C reaches the child as well, which ends in its own order; wait for it.
  process.on('SIGINT', () => {})
  const { status, error } = spawnSync(program, programArguments, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ...env },
  })
  if (error) console.error(String(error))
  if (status !== 0) process.exit(status ?? 1)
}
