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
ensureChromium()
await buildApplication()

const named = process.argv.slice(2)
const all = fs
  .globSync('*.ts', { cwd: path.join(import.meta.dirname, '..', 'bench') })
  .map(file => path.basename(file, '.ts'))
console.log(HEADING)
for (const subject of named.length ? named : all.sort()) await measure(subject)
process.exit()

/** One subject that fails does not keep the others from being measured. */
async function measure(subject: string) {
  const folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'bench-')))
  try {
    const { default: run } = await import(`../bench/${subject}.ts`)
    await run(createBench(subject, folder))
  } catch (error) {
    console.error(`${subject} failed:`, error)
    process.exitCode = 1
  } finally {
    fs.rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }
}
