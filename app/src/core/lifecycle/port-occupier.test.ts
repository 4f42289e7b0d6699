import { expect, test } from 'vitest'
import { describePortOccupier } from './port-occupier'

const TRANSLATED = '  TCP    127.0.0.1:19798   0.0.0.0:0    ABHÖREN    7'

test.for([
  [['TCP [::]:19798 [::]:0 LISTENING 4242'], 4242],
  [[TRANSLATED], 7],
  [[TRANSLATED, 'tcp 0.0.0.0:19798 0.0.0.0:0 listening 8'], 8],
  [['TCP 127.0.0.1:119798 0.0.0.0:0 LISTENING 1', 'UDP 0.0.0.0:19798 0.0.0.0:0 2'], undefined],
  [['TCP 127.0.0.1:19798 127.0.0.1:50000 ESTABLISHED 3'], undefined],
] as const)('the listener in %j', async ([lines, pid]) => {
  const execText = async () => lines.join('\r\n')
  expect((await describePortOccupier(19798, { platform: 'win32', execText }))?.occupierPid).toBe(
    pid,
  )
})

test.for([
  ['4242\n', 4242],
  ['', undefined],
] as const)('the listener that lsof gives as %j', async ([output, pid]) => {
  const options = { platform: 'darwin', execText: async () => output } as const
  expect((await describePortOccupier(19798, options))?.occupierPid).toBe(pid)
})

test.for([
  ['win32', { code: 'ENOENT' }, null],
  ['darwin', { code: 'ENOENT', stderr: '' }, null],
  ['darwin', { code: 1, stdout: '', stderr: 'lsof: no memory' }, null],
  ['darwin', { code: 1, stdout: '', stderr: '' }, { occupierPid: undefined }],
  ['darwin', { code: 1, stdout: '7\n', stderr: 'lsof: WARNING' }, { occupierPid: 7 }],
] as const)('as %s, a command that fails with %j', async ([platform, error, expected]) => {
  const execText = () => Promise.reject(error)
  expect(await describePortOccupier(19798, { platform, execText })).toEqual(expected)
})
