/*
 * Checks the window observer by changing the answers of a fake driver and fake probes between
 * ticks, then comparing the changes it announced. The tests call observe themselves instead of
 * waiting for its timer. The fake system is read afresh at each request, so assigning to it turns
 * a living window into a dead one. The last test covers the pure helpers for ids, size and place.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { WindowProbeState } from '../probes/mac-window-probe'
import type { ProcessState, WindowState } from '../probes/states'
import { previewPosition, previewSize } from './geometry'
import { createComputerUsePreviewLifecycle } from './liveness'
import { parseWindowId } from './target-file'

/** Window 7 of process 70. */
function observeWindow(platform: NodeJS.Platform) {
  const system = {
    catalog: Promise.resolve([{ window_id: 7, pid: 70 }]),
    process: { status: 'running', pid: 70, identity: 'notes', startToken: '1' } as ProcessState,
    window: { exists: true, pid: 70 } as WindowState | undefined,
    probe: { status: 'present' } as WindowProbeState,
    openProbes: 0,
  }
  const changes: string[] = []
  const observer = createComputerUsePreviewLifecycle({
    platform,
    getConnection: async () => ({
      closed: false,
      // Awaiting the catalog here lets a test hold a listing open with an unresolved promise.
      request: async () => ({ structuredContent: { windows: await system.catalog } }),
    }),
    getLease: () => 'lease',
    isAvailable: () => true,
    onChange: (_id, change) => changes.push(change),
    onDiagnostic() {},
    getProcessState: () => system.process,
    getWindowState: () => system.window,
    createWindowProbe() {
      system.openProbes++
      return { observe: async () => system.probe, dispose: () => void system.openProbes-- }
    },
  })
  onTestFinished(() => {
    observer.stop()
    expect(system.openProbes).toBe(0)
  })
  return { system, changes, ...observer }
}

// The last column tells whether the change proves death. A missing catalog entry or an unknown
// answer does not.
test.each<[NodeJS.Platform, string, object, boolean]>([
  ['win32', 'a destroyed handle', { window: { exists: false } }, true],
  ['win32', "another process's handle", { window: { exists: true, pid: 71 } }, true],
  ['win32', 'an undecided probe', { window: undefined, process: { status: 'unknown' } }, false],
  ['win32', 'a catalog without it', { catalog: Promise.resolve([]) }, false],
  ['darwin', 'a closed element', { probe: { status: 'closed' } }, true],
  ['darwin', 'an invalid element', { probe: { status: 'unknown', invalidated: true } }, false],
  [
    'darwin',
    'a reused process id',
    { process: { status: 'running', pid: 70, identity: 'notes', startToken: '2' } },
    true,
  ],
])('on %s, %s', async (platform, _case, change, isDeath) => {
  const { system, changes, select, observe } = observeWindow(platform)
  select('7', 'first')
  await observe()
  // A new stamp for a living window keeps the selection, so 'present' is not announced twice.
  select('7', 'published again')
  Object.assign(system, change)
  await observe()
  await observe()
  expect(changes).toEqual(isDeath ? ['present', 'closed'] : ['present'])
})

test('an exit is noticed while a listing hangs, and a dead window gets one proof for each publication', async () => {
  const { system, changes, select, observe } = observeWindow('darwin')
  const { catalog, process } = system
  select('7', 'first')
  await observe()
  const late = Promise.withResolvers<never[]>()
  system.catalog = late.promise
  const hanging = observe()
  // The listing is still open, so it is the process check at the start of the tick that notices
  // this exit.
  system.process = { status: 'exited', pid: 70 }
  await observe()
  expect(changes).toEqual(['present', 'closed'])
  late.resolve([])
  await hanging

  select('7', 'second', { requirePresent: true })
  await observe()
  // The one attempt for 'second' went on the empty catalog, so even a living window changes
  // nothing until the next publication.
  Object.assign(system, { catalog, process })
  await observe()
  expect(changes).toHaveLength(2)
  select('7', 'third', { requirePresent: true })
  await observe()
  expect(changes).toEqual(['present', 'closed', 'present'])
})

test('window ids, and the size and place of a picture', () => {
  expect([' 42\n', '007', '0', '12a', '18446744073709551616'].map(parseWindowId)).toEqual([
    '42',
    null,
    null,
    null,
    null,
  ])
  // The height limits: min(310 / 100, 360 / 1000) is 0.36, which gives 36 by 360.
  expect(previewSize({ width: 100, height: 1000 })).toEqual({ width: 36, height: 360 })
  // The default 310 by 215 is wider than the area, so x stops at 0; y is held to 800 - 215 = 585.
  expect(previewPosition({ width: 200, height: 800 }, previewSize(), { x: 50, y: 900 })).toEqual({
    x: 0,
    y: 585,
  })
})
