/** Builds the client and prints the figures of every file in `bench/`, or of those named: `npm run bench -- start`. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { createBench, HEADING } from '../bench/harness/bench.ts'
import { buildApplication } from './build.ts'
import { ensureChromium } from './chromium.ts'

if (process.platform !== 'linux') {
  console.error(
    'The figures are measured in devshell, which plays Windows and macOS only on Linux.',
  )
  process.exit(1)
}

const named = process.argv.slice(2)
const all = fs
  .globSync('*.ts', { cwd: path.join(import.meta.dirname, '..', 'bench') })
  .map(file => path.basename(file, '.ts'))
  .sort()
const unknown = named.filter(name => !all.includes(name))
if (unknown.length) {
  console.error(`No benchmark is called ${unknown.join(' or ')}. Choose from: ${all.join(', ')}`)
  process.exit(1)
}
ensureChromium()
await buildApplication()

console.log(HEADING)
for (const subject of named.length ? named : all) await measure(subject)
process.exit()

/** One subject that fails does not keep the others from being measured. */
async function measure(subject: string) {
  const folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'bench-')))
  const environment = { ...process.env }
  try {
    const { default: run } = await import(`../bench/${subject}.ts`)
    await run(createBench(subject, folder))
  } catch (error) {
    console.error(`${subject} failed:`, error)
    process.exitCode = 1
  } finally {
    // Clients inherit it, and a subject may have named its own folder there.
    for (const name in process.env) if (!(name in environment)) delete process.env[name]
    Object.assign(process.env, environment)
    fs.rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }
}
