/** How long checking and reading a viewer's image at its size limit keeps the main thread from other work. */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { SAMPLE_PNG, type StoreModule, writeHandoffRequest } from '../sandbox/image-viewer.ts'
import { type Bench, median } from './harness/bench.ts'

const LIMIT_BYTES = 20 * 1024 * 1024
const ROUNDS = 5

export default async function ({ report, load, folder }: Bench) {
  const { createImageHandoffStore } = load<StoreModule>('src/intake/image-handoff/store/store')
  const store = createImageHandoffStore({ tempDir: folder })
  const bytes = Buffer.concat([SAMPLE_PNG], LIMIT_BYTES)
  const ours: number[] = []
  const bare: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const { id, image } = writeHandoffRequest(folder, { bytes })
    ours.push(
      await longestPause(async () => {
        await store.accept(id)
        const reissued = await store.reissueAfterContext(id)
        const taken = reissued.ok ? await store.consume(reissued.context) : reissued
        if (!taken.ok) throw new Error(taken.code)
      }),
    )
    bare.push(
      await longestPause(() => createHash('sha256').update(fs.readFileSync(image)).digest()),
    )
  }
  store.dispose()
  report('longest pause while a 20 MiB handoff is checked and read', {
    ours: median(ours),
    bare: median(bare),
    unit: 'ms',
    limit: { value: 50 },
  })
}

/**
 * Measured by the thread's processor time between two turns of the event loop, which a busy machine doesn't inflate.
 */
async function longestPause(work: () => unknown): Promise<number> {
  let isDone = false
  let longest = 0
  const done = nextTurn()
    .then(work)
    .finally(() => {
      isDone = true
    })
  while (!isDone) {
    const before = process.threadCpuUsage()
    await nextTurn()
    const { user, system } = process.threadCpuUsage(before)
    longest = Math.max(longest, (user + system) / 1000)
  }
  await done
  return longest
}
