/** The fullscreen probe runs twice a second for days, so it must not grow. The probe of Windows runs on the real calls. */
import { openOtherWindow } from '../devshell/platform/other-windows.ts'
import { startWindows } from '../devshell/wine/windows.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import type { Bench } from './harness/bench.ts'

type WindowsProbe = typeof import('../app/src/floating-ball/system/windows-fullscreen.ts')
type MacProbe = typeof import('../app/src/floating-ball/system/mac-fullscreen.ts')
type CoreFoundation = typeof import('../devshell/platform/darwin/libraries/corefoundation.ts')

const ROUNDS = 100_000

export default async function (bench: Bench) {
  // One after the other, so that the second client doesn't disturb the times of the first.
  await measureWindows(bench)
  await measureMac(bench)
}

async function measureWindows({ report }: Bench) {
  const windows = await startWindows()
  try {
    const { growth, roundMs } = await windows.run(({ load, require }, rounds) => {
      // The flag comes too late for the running context, but a context created after it does get a
      // gc function, which the next line takes out.
      require('node:v8').setFlagsFromString('--expose-gc')
      const collect = require('node:vm').runInNewContext('gc')
      // One probe serves all rounds, so whatever it holds on to adds up.
      const probe = load<WindowsProbe>(
        'src/floating-ball/system/windows-fullscreen',
      ).createWindowsFullscreenProbe()
      function megabytesAfter(count: number) {
        // A failed round ends the bench, as a probe that gives up early would look fast and lean.
        for (let round = 0; round < count; round++)
          if (!probe.isAnyFullscreenWindow().ok) throw new Error('the probe failed')
        // Collects first, so that the figure holds what is still reachable and not garbage that
        // happens to lie around.
        collect()
        // external adds the memory behind buffers, which the JavaScript heap doesn't show.
        const { heapUsed, external } = process.memoryUsage()
        return (heapUsed + external) / 2 ** 20
      }
      // The first 1000 rounds bring caches and compiled code to their size, so they don't count as
      // growth.
      const before = megabytesAfter(1000)
      const start = performance.now()
      // The order matters: growth runs the rounds, and roundMs then reads the clock. 20,000 ms
      // over 100,000 rounds would give 0.2 ms. The one collection at the end is included, but
      // hardly shows when spread over so many.
      return {
        growth: megabytesAfter(rounds) - before,
        roundMs: (performance.now() - start) / rounds,
      }
    }, ROUNDS)
    // At two rounds a second, 5 ms each comes to 1 % of a core.
    report('one round on Windows', { ours: roundMs, bare: 0, limit: { value: 5 } })
    report('growth over 100,000 rounds on Windows', {
      ours: growth,
      bare: 0,
      unit: 'MB',
      limit: { value: 1 },
    })
  } finally {
    await windows.stop()
  }
}

async function measureMac({ report }: Bench) {
  const workspace = await createWorkspace({ platform: 'darwin' })
  try {
    // Opened before the client starts, so that the probe finds a window of another program to
    // examine.
    openOtherWindow({}, workspace.machine)
    const client = await workspace.start()
    const kept = await client.evaluate(({ load, screen, standIn }, rounds) => {
      const { countRetained } = standIn<CoreFoundation>('corefoundation')
      // Counted before the probe exists, so what it takes while being created has to be given back
      // too.
      const before = countRetained()
      const probe = load<MacProbe>(
        'src/floating-ball/system/mac-fullscreen',
      ).createMacFullscreenProbe({
        getTargetDisplay: () => screen.getPrimaryDisplay(),
        // With no windows of its own to leave out, the probe can't skip the other one as belonging
        // to the client.
        getOwnWindows: () => [],
        getWindowDisplay: () => screen.getPrimaryDisplay(),
      })
      for (let round = 0; round < rounds; round++)
        if (!probe.isAnyFullscreenWindow().ok) throw new Error('the probe failed')
      // Disposed before the second count, so that objects meant to last as long as the probe don't
      // count as kept.
      probe.dispose()
      return countRetained() - before
    }, ROUNDS)
    // One object kept in all those rounds is enough to go over the limit of 0.
    report('kept after 100,000 rounds as macOS', {
      ours: kept,
      bare: 0,
      unit: 'objects',
      limit: { value: 0 },
    })
  } finally {
    await workspace.remove()
  }
}
