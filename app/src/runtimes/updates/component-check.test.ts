/*
 * Drives checkResourceUpdates with a stubbed download, a faked platform and an asset preparation
 * that fails every time. The tests show when a check is skipped, shared or started anew.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createComponentCheck } from './component-check'
import type { ResourceUpdateResult } from './update-result'

/**
 * The activated flag makes the check go on to prepare the assets, and so reach the stub that
 * rejects.
 */
const RESULTS: ResourceUpdateResult[] = [{ state: 'downloaded', activated: true }]

afterEach(() => void vi.restoreAllMocks())

function setUp(platform: NodeJS.Platform) {
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const checkAndDownload = vi.fn(async () => RESULTS)
  const { checkResourceUpdates } = createComponentCheck({
    checkAndDownload,
    sourceBinaries: () => ({ corePath: 'ovcore' }),
    prepareBuiltinAssets: () => Promise.reject(new Error('the core is down')),
  })
  return { check: checkResourceUpdates, checkAndDownload }
}

test('macOS never asks, so that its signed bundle stays untouched', async () => {
  const { check, checkAndDownload } = setUp('darwin')
  expect([await check(), checkAndDownload.mock.calls]).toEqual([[], []])
})

test('callers share a check, the next one runs after a failure, and a core that is down fails none', async () => {
  const { check, checkAndDownload } = setUp('win32')
  // The failure is meant for one call only. If the second caller started its own check, that one
  // would succeed and the statuses below would differ.
  checkAndDownload.mockRejectedValueOnce(new Error('failed'))
  const shared = await Promise.allSettled([check(), check()])
  expect(shared.map(outcome => outcome.status)).toEqual(['rejected', 'rejected'])
  // The results arrive although preparing the assets has failed, and the rejected check no longer
  // blocks a new one.
  expect(await check()).toBe(RESULTS)
})
