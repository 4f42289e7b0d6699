import { expect, test } from 'vitest'
import type { DeviceIdentityObservation } from './device-identity'
import { createDeviceIdentityObserver } from './identity-observer'

const OBSERVATION: DeviceIdentityObservation = {
  policy: 'stable-machine-v2-preserve-existing',
  observedAt: 1,
  pid: 2,
  stage: 'complete',
  targetEnvironment: 'prod',
  beforeIdentityHash: 'before',
  result: 'reused',
}

test('the latest observation is reported once, under the account', () => {
  const sent: unknown[] = []
  const observer = createDeviceIdentityObserver({
    sls: { log: fields => sent.push(fields) },
    log() {
      throw new Error('disk full')
    },
  })
  observer.flush('u1')
  observer.observe({ ...OBSERVATION, result: 'failed' })
  observer.observe(OBSERVATION)
  observer.flush('u1')
  observer.flush('u1')
  observer.observe({ ...OBSERVATION, result: 'failed', identityHash: 'after' })
  observer.flush('')

  const common = { action: 'desktop_device_identity_obs' }
  expect(sent).toEqual([
    {
      ...common,
      event: 'device.identity.resolved',
      uid: 'u1',
      attr: 'reused',
      ext: OBSERVATION,
      ext1: 'reused',
      ext2: 'before',
    },
    expect.objectContaining({ event: 'device.identity.failed', uid: 'unknown', ext2: 'after' }),
  ])
})
