import { expect, test, vi } from 'vitest'
import type { LifecycleAnswer } from '../../core/lifecycle/lifecycle-manager'
import type { CoreBinaries } from '../../foundation/core/core-paths'
import { codedError } from '../../lib/coded-error'
import type { ResourceUpdateResult } from '../updates/update-result'
import { createRuntimeRepairCoordinator, type RepairOptions } from './repair-coordinator'

const failedWith = (code?: string, status = 'error') =>
  ({ succ: false, status, error: code && { code, message: code } }) as LifecycleAnswer

const MISSING = failedWith('RESOURCE_ARCHIVE_MISSING')
const HEALTHY = { succ: true, status: 'running', healthOk: true } as LifecycleAnswer
const OFFLINE: ResourceUpdateResult[] = [{ state: 'check-failed', error: codedError('ENOTFOUND') }]

function setUp(options: Partial<RepairOptions> = {}, status = MISSING) {
  const checkAndDownload = vi.fn(async (): Promise<ResourceUpdateResult[]> => [])
  const retry = vi.fn(async () => HEALTHY)
  const shown: string[] = []
  const coordinator = createRuntimeRepairCoordinator({
    updateService: { checkAndDownload },
    lifecycleManager: { retry, getStatus: async () => status },
    sourceBinaries: { runtimeArchivesDisposable: true } as CoreBinaries,
    platform: 'win32',
    arch: 'x64',
    onProgress: ({ progress, errorCode }) => shown.push(errorCode ?? String(progress)),
    ...options,
  })
  return { ...coordinator, checkAndDownload, retry, shown }
}

test.each<[Partial<RepairOptions>, LifecycleAnswer]>([
  [{ arch: 'arm64' }, MISSING],
  [{ platform: 'darwin' }, MISSING],
  [{ sourceBinaries: { runtimeArchivesDisposable: false } as CoreBinaries }, MISSING],
  [{ sourceBinaries: null }, MISSING],
  [{}, failedWith('BINARY_MISSING')],
  [{}, failedWith('RESOURCE_LOCAL_INVALID', 'degraded')],
])('no repair follows the start with %j and %j', async (options, lifecycle) => {
  const expected = { attempted: false, state: 'not-needed', lifecycle }
  expect(await setUp(options).repairAfterStartup(lifecycle)).toEqual(expected)
})

test.each<[ResourceUpdateResult[] | Error, LifecycleAnswer, string[]]>([
  [OFFLINE, HEALTHY, ['82', '100']],
  [OFFLINE, MISSING, ['82', 'ENOTFOUND']],
  [[], MISSING, ['82', 'RESOURCE_ARCHIVE_MISSING']],
  [[], { ...HEALTHY, healthOk: false }, ['82', 'RUNTIME_REPAIR_RETRY_FAILED']],
  [codedError('UPDATE_ARTIFACT_INVALID'), HEALTHY, ['UPDATE_ARTIFACT_INVALID']],
  [new Error('no code'), HEALTHY, ['RUNTIME_REPAIR_FAILED']],
])(
  "the core's health decides, and the first cause is named (case %#)",
  async (found, answer, end) => {
    const { repair, checkAndDownload, retry, shown } = setUp()
    if (found instanceof Error) checkAndDownload.mockRejectedValue(found)
    else checkAndDownload.mockResolvedValue(found)
    retry.mockResolvedValue(answer)
    const { error } = await repair()
    expect([shown, error?.code ?? '100']).toEqual([['10', '24', ...end], end.at(-1)])
  },
)

test('callers share a pass, and the automatic one is spent even by a failure', async () => {
  const { repair, repairAfterStartup, retry } = setUp()
  retry.mockResolvedValueOnce(MISSING)
  const [automatic, joined] = await Promise.all([repairAfterStartup(MISSING), repair()])
  expect([automatic.state, joined === automatic]).toEqual(['repair-failed', true])
  expect(await repairAfterStartup(MISSING)).toMatchObject({ reason: 'automatic-attempt-used' })
  expect((await repair()).state).toBe('repaired')
})

test("a page's retry repairs only what a download can mend, on macOS too", async () => {
  const mac = setUp({ platform: 'darwin' })
  mac.checkAndDownload.mockRejectedValueOnce(codedError('ENOTFOUND', 'offline'))
  const error = { code: 'ENOTFOUND', message: 'offline', retryable: true }
  expect(await mac.retryRuntimeOrLifecycle()).toEqual({ ...MISSING, error })
  expect(await mac.retryRuntimeOrLifecycle()).toEqual({ ...HEALTHY, repaired: true })

  const blocked = setUp({}, failedWith('PORT_IN_USE'))
  expect([await blocked.retryRuntimeOrLifecycle(), blocked.shown]).toEqual([HEALTHY, []])
})
