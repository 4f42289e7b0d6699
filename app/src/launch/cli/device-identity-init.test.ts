import { expect, test } from 'vitest'
import { runDeviceIdentityInit } from './device-identity-init'

function run(options: Partial<Parameters<typeof runDeviceIdentityInit>[0]> = {}) {
  const lines: string[] = []
  const code = runDeviceIdentityInit({
    platform: 'win32',
    // Logging fails in each run, which must not change the exit code.
    configureLogging: () => {
      throw new Error('no disk')
    },
    loadEnsureDeviceId:
      () =>
      ({ onObservation }) =>
        onObservation({ result: 'created' }),
    // Elapsed times vary from run to run, so a fixed letter replaces them.
    log: line => lines.push(line.replace(/elapsed_ms=\d+/, 'elapsed_ms=N')),
    ...options,
  })
  return { code, lines }
}

// A phase is logged after its step returns, so the observation comes before the line of the
// identity phase.
test('creates the identity, also without a log file', () => {
  expect(run()).toEqual({
    code: 0,
    lines: [
      '[device-identity-timing] phase=logging elapsed_ms=N',
      '[device-identity-timing] phase=module-load elapsed_ms=N',
      '[device-identity-install] {"result":"created"}',
      '[device-identity-timing] phase=identity elapsed_ms=N',
      '[device-identity-timing] phase=total elapsed_ms=N',
    ],
  })
})

test.each([
  ['a failure with a code', { code: 'EACCES' }, 'EACCES'],
  ['a failure that tells a path', new Error('/home/somebody'), 'IDENTITY_OPERATION_FAILED'],
])('%s ends in 21 and tells only a code', (_, error, errorCode) => {
  const loadEnsureDeviceId = () => {
    throw error
  }
  const { code, lines } = run({ loadEnsureDeviceId })
  // The first line is the logging phase. The failed load logs no phase of its own, so the failure
  // comes second.
  expect([code, lines[1]]).toEqual([
    21,
    `[device-identity-install] {"result":"failed","errorCode":"${errorCode}"}`,
  ])
})

test('elsewhere than on Windows it does nothing', () => {
  const fail = () => {
    throw new Error('must not be loaded')
  }
  // The platform is checked before the clock starts, so not even a total is logged.
  expect(run({ platform: 'darwin', loadEnsureDeviceId: fail })).toEqual({
    code: 20,
    lines: ['[device-identity-install] {"result":"failed","errorCode":"UNSUPPORTED_PLATFORM"}'],
  })
})
