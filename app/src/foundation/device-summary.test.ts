import os from 'node:os'
import { expect, test } from 'vitest'
import { buildDeviceSummary } from './device-summary'

test('describes a computer in one line, also when it reports no processors', () => {
  const system = {
    platform: () => 'win32' as const,
    release: () => '10.0.22631',
    arch: () => 'x64' as const,
    cpus: () => [{ ...os.cpus()[0]!, model: 'Some CPU @ 3 GHz' }],
    totalmem: () => 16 * 1024 ** 3,
  }
  expect(buildDeviceSummary(system)).toBe(
    'os=win32;osVer=10.0.22631;arch=x64;cpu=Some CPU @ 3 GHz;cores=1;mem=16.0GB',
  )
  expect(buildDeviceSummary({ ...system, cpus: () => [] })).toContain(';cpu=;cores=0;')
})
