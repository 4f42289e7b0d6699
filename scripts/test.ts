/** Proves the whole: types, imports and style, a fresh build, the unit tests and runs of the built client. */
import { spawnSync } from 'node:child_process'
import path from 'node:path'
import { buildApplication } from './build.ts'
import { check } from './check.ts'
import { ensureChromium } from './chromium.ts'

ensureChromium()
await buildApplication()
if (!(await check())) process.exit(1)
const vitest = path.join(import.meta.dirname, '..', 'node_modules', 'vitest', 'vitest.mjs')
const { status } = spawnSync(process.execPath, [vitest, 'run', ...process.argv.slice(2)], {
  stdio: 'inherit',
})
process.exit(status ?? 1)
