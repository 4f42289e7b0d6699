import { expect, test } from 'vitest'
import { buildLauncherUrl } from './launcher-url'

const CLOUD = encodeURIComponent('wss://cloud.orvodesk.test/api/vude/ws?vm_id=mid%2F1')

test.each([
  [{}, 'https://desktop.orvodesk.test?vm_target=elec'],
  [
    { ORVODESK_BOOTSTRAP_ENTRY_ENABLED: '0' },
    `https://work.orvodesk.test?vm_target=elec&gatewayUrl=${CLOUD}`,
  ],
  [
    {
      ORVO_CLOUD_ENTRY_URL: 'http://localhost:3000/',
      ORVO_CLOUD_GATEWAY_URL: 'ws://localhost:1/ws',
    },
    `http://localhost:3000/?gatewayUrl=${encodeURIComponent('ws://localhost:1/ws')}`,
  ],
])('with %o the launcher is %s', (env, expected) => {
  expect(buildLauncherUrl({ getDeviceId: () => 'mid/1', env })).toBe(expected)
})
