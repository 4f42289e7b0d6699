import { expect, test } from 'vitest'
import { buildSignHeaders, iso8601Plus8 } from './sign-headers'

test('the service gets exactly these headers, in this order', () => {
  const headers = buildSignHeaders({
    mid: '0123456789abcdef0123456789abcdef',
    userAgent: 'Orvodesk Desktop',
    uuid: '6c84fb90-12c4-11e1-840d-7b25c5ee775a',
    now: new Date('2026-08-07T08:54:58.123Z'),
  })
  expect(Object.entries(headers)).toEqual([
    ['device-platform', 'Web'],
    ['timestamp', '2026-08-07T16:54:58+08:00'],
    ['qv-ver', '1.2'],
    ['access-token', '0123456789abcdef0123456789abcdef'],
    ['qv-ua', 'e0b26725ee6252aa4ed8833602e30c78'],
    ['qv-token', '09c4f1e750986783813ef7210cbee1a0'],
    ['vm_id', ''],
    ['func-ver', 1],
    ['Content-Type', 'application/json'],
    ['mid', '0123456789abcdef0123456789abcdef'],
    ['sid', '0123456789abcdef0123456789abcdef'],
    ['Auth-Token', ''],
    ['Request-Id', '6c84fb90-12c4-11e1-840d-7b25c5ee775a'],
  ])
})

test('the timestamp crosses the month at UTC+8, not at the local midnight', () => {
  expect(iso8601Plus8(new Date('2026-03-31T20:00:00Z'))).toBe('2026-04-01T04:00:00+08:00')
})

test('every request has an id of its own', () => {
  const id = () => buildSignHeaders({ mid: '', userAgent: '' })['Request-Id']
  expect(id()).not.toBe(id())
})
