/**
 * What the programs of the sample runtimes do: `program.ts OWN_PATH ARGUMENTS`, chosen by the name of
 * the launcher. Node.js is the machine's own; Python and pip do only what the client asks of them.
 */
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import http from 'node:http'
import path from 'node:path'

const [self = '', ...args] = process.argv.slice(2)
const name = path.basename(self, '.exe')
const isWindowsLayout = self.endsWith('.exe')
const optionValue = (option: string) => args.find((_, index) => args[index - 1] === option)

if (name === 'node') {
  process.exitCode = spawnSync(process.execPath, args, { stdio: 'inherit' }).status ?? 1
} else if (args[0] === '--version') fs.writeSync(1, `${name} 1.0.0 (sample)\n`)
else if (name.startsWith('python') && optionValue('-m') === 'venv') makeEnvironment(args.at(-1)!)
else if (name === 'pip' && args[0] === 'install') await install(args.at(-1)!)
else fail(`${name}: unknown arguments: ${args.join(' ')}`)

function makeEnvironment(folder: string) {
  const scripts = path.join(folder, isWindowsLayout ? 'Scripts' : 'bin')
  fs.mkdirSync(scripts, { recursive: true })
  for (const program of ['python', 'pip']) {
    const copy = path.join(scripts, isWindowsLayout ? `${program}.exe` : program)
    fs.copyFileSync(self, copy)
    fs.chmodSync(copy, 0o755)
  }
}

/** Notes the package in the environment's `installed.txt`. */
async function install(requirement: string) {
  const [packageName] = /^[\w-]*/.exec(requirement)!
  const wheels = optionValue('--find-links')
  const isFound = wheels
    ? fs.readdirSync(wheels).some(file => file.startsWith(`${packageName}-`))
    : await isInIndex(packageName)
  if (!isFound) return fail(`ERROR: No matching distribution found for ${requirement}`)
  fs.appendFileSync(path.join(self, '..', '..', 'installed.txt'), `${requirement}\n`)
}

/** Never leaves the machine: the sample service at `SAMPLE_PACKAGE_INDEX` is asked in the index's name. */
async function isInIndex(packageName: string): Promise<boolean> {
  const [sample, index] = [process.env.SAMPLE_PACKAGE_INDEX, optionValue('--index-url')]
  if (!sample || !index) return false
  const { host, pathname } = new URL(index)
  const address = `${sample}${pathname}/${packageName}/`
  return new Promise(resolve => {
    http
      .get(address, { agent: false, headers: { host } }, response =>
        resolve(response.resume().statusCode === 200),
      )
      .on('error', () => resolve(false))
  })
}

function fail(message: string) {
  fs.writeSync(2, `${message}\n`)
  process.exitCode = 1
}
