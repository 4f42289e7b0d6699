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

test('a failing netstat names nobody', async () => {
  const execText = () => Promise.reject(new Error('ENOENT'))
  expect(await describePortOccupier(19798, { platform: 'win32', execText })).toBeNull()
})
