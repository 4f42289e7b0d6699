import { expect, test } from 'vitest'
import { deployment } from './deployment'
import {
  DEFAULT_LAUNCHER_BASE_URL,
  ORVODESK_BOOTSTRAP_ENTRY_URL,
  resolveGatewayWsBase,
  resolveLauncherBaseUrl,
} from './workspace-addresses'

const local = 'http://127.0.0.1:8080/?vm_target=elec'

test.each([
  [{}, ORVODESK_BOOTSTRAP_ENTRY_URL],
  [{ ORVODESK_BOOTSTRAP_ENTRY_ENABLED: '0' }, DEFAULT_LAUNCHER_BASE_URL],
  [{ ORVODESK_BOOTSTRAP_ENTRY_ENABLED: 'false' }, ORVODESK_BOOTSTRAP_ENTRY_URL],
  [{ ORVO_CLOUD_ENTRY_URL: ` ${local} ` }, local],
  [{ ORVO_CLOUD_ENTRY_URL: 'file:///tmp/page.html' }, ORVODESK_BOOTSTRAP_ENTRY_URL],
  [{ ORVO_CLOUD_ENTRY_URL: 'work' }, ORVODESK_BOOTSTRAP_ENTRY_URL],
])('the launcher base for %o is %s', (env, expected) => {
  expect(resolveLauncherBaseUrl(env)).toBe(expected)
})

test('the gateway base is the configured address, else the cloud host', () => {
  expect(resolveGatewayWsBase({ ORVO_CLOUD_GATEWAY_URL: ' ws://localhost:9/ws ' })).toBe(
    'ws://localhost:9/ws',
  )
  expect(resolveGatewayWsBase({ ORVO_CLOUD_GATEWAY_URL: ' ' })).toBe(
    `wss://${deployment().cloudHost}/api/vude/ws`,
  )
})
