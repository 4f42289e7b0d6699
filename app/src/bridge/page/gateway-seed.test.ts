/*
 * Checks the two halves of gateway seeding separately: what is written to storage for a given
 * address, and which gateways count as the client's own. Storage and environment are passed in, so
 * no page is needed.
 */
import { expect, test } from 'vitest'
import { namesOwnGateway, SETTINGS_KEY, seedGatewayUrl } from './gateway-seed'

const SEEDED = '{"gatewayUrl":"ws://a"}'

// The query beats the hash, and the first of repeated names counts. An empty name in the query
// still hides the hash, so nothing is written. Without a gateway the stored text is not even
// parsed.
test.each([
  ['?gatewayUrl=ws%3A%2F%2Fa&gatewayUrl=b', '#gatewayUrl=c', null, SEEDED],
  ['', '#gatewayUrl=ws://a', '', SEEDED],
  ['?gatewayUrl=b', '', '{"theme":1,"gatewayUrl":"a"}', '{"theme":1,"gatewayUrl":"b"}'],
  ['?gatewayUrl=ws://a', '', SEEDED, undefined],
  ['?gatewayUrl=', '#gatewayUrl=ws://a', null, undefined],
  ['?other=1', '', 'no JSON', undefined],
])('%s %s over %s writes %s', (search, hash, stored, expected) => {
  const written: Record<string, string> = {}
  const hasWritten = seedGatewayUrl(search, hash, {
    getItem: () => stored,
    setItem: (key, text) => Object.assign(written, { [key]: text }),
  })
  expect([written[SETTINGS_KEY], hasWritten]).toEqual([expected, expected !== undefined])
})

// Only host and protocol matter: the staging address matches despite its other path. Text before
// an @ is user information, not the host.
test.each([
  ['wss://cloud.orvodesk.test/api/vude/ws?vm_id=1', true],
  ['ws://[::1]:19798', true],
  ['wss://staging.example/other', true],
  ['wss://attacker.example/', false],
  ['wss://cloud.orvodesk.test@attacker.example/', false],
  ['https://cloud.orvodesk.test/', false],
])('%s is taken without asking the user: %s', (gatewayUrl, isOwn) => {
  const env = { ORVO_CLOUD_GATEWAY_URL: 'wss://staging.example/ws' }
  expect(namesOwnGateway(`?${new URLSearchParams({ gatewayUrl })}`, '', env)).toBe(isOwn)
})
