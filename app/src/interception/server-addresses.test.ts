import { expect, test, vi } from 'vitest'
import { createServerAddresses, IP_MAP_CAP } from './server-addresses'

test.each([
  [async () => '10.0.0.9', '{"a.test":"10.0.0.1","gateway.test":"10.0.0.9"}'],
  [() => Promise.reject(new Error('offline')), '{"a.test":"10.0.0.1"}'],
])('reports the first address of each host that answered a data GET', async (resolve, ext) => {
  const log = vi.fn()
  const { capture, report } = createServerAddresses({ log })
  capture({ method: 'GET', url: 'https://a.test/api/own' })
  capture({ method: 'GET', url: 'https://a.test/api/user/info', ip: '10.0.0.1' })
  capture({ method: 'GET', url: 'https://a.test/api/user/info', ip: '10.0.0.2' })
  capture({ method: 'POST', url: 'https://b.test/api/ticket', ip: '10.0.0.3' })
  capture({ method: 'GET', url: 'https://c.test/page', ip: '10.0.0.4' })
  await report('gateway.test', resolve)
  expect(log.mock.calls).toEqual([[{ action: 'remoteIp', ext }]])
})

test('starts afresh when it has too many addresses', () => {
  const { capture, ipMap } = createServerAddresses({ log() {} })
  for (let count = 0; count < IP_MAP_CAP + 2; count++)
    capture({ method: 'GET', url: `${count}`, ip: '::1' })
  expect([...ipMap.keys()]).toEqual([`${IP_MAP_CAP + 1}`])
})
