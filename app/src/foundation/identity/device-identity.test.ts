import { type ChildProcess, fork } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { buildSync } from 'esbuild'
import { beforeEach, describe, expect, test } from 'vitest'
import { type CredentialEnvironment, createCredential } from './credential'
import {
  createDeviceIdentity,
  type DeviceIdentityObservation,
  resolveDeviceFile,
} from './device-identity'

const MACHINE_MID = '827d09324e8c5892c659c1450d276d3d'
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

/** Like the native library: production has a key of its own. */
function twoKeyCredential() {
  const [production, development] = ['a', 'b'].map(digit =>
    createCredential({
      packaged: false,
      platform: 'linux',
      env: { ORVODESK_CREDENTIAL_KEY: digit.repeat(64) },
      log: () => {},
    }),
  )
  const of = (environment: CredentialEnvironment) =>
    environment === 'prod' ? production! : development!
  return {
    sealCredential: (mid: string, qid: string, environment: CredentialEnvironment = 'prod') =>
      of(environment).sealCredential(mid, qid),
    openCredential: (token: string, environment: CredentialEnvironment = 'prod') =>
      of(environment).openCredential(token),
  }
}

let folder: string
let deviceFile: string
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'device-identity-'))
  deviceFile = path.join(folder, 'identity', 'device.json')
  return () => fs.rmSync(folder, { recursive: true })
})

function storeFile(content: unknown) {
  fs.mkdirSync(path.dirname(deviceFile), { recursive: true })
  fs.writeFileSync(deviceFile, typeof content === 'string' ? content : JSON.stringify(content))
}
const readFile = () => JSON.parse(fs.readFileSync(deviceFile, 'utf8'))

const credential = twoKeyCredential()

function open(env: NodeJS.ProcessEnv = {}, machineMid = () => MACHINE_MID) {
  const identity = createDeviceIdentity({
    credential,
    env,
    deviceFile,
    machineMid,
  })
  /** One resolution with its only observation. */
  function observe() {
    const observations: DeviceIdentityObservation[] = []
    let token: string | undefined
    let error: unknown
    try {
      token = identity.ensureDeviceId({
        onObservation(observation) {
          observations.push(observation)
          throw new Error('observers have no say')
        },
      })
    } catch (thrown) {
      error = thrown
    }
    expect(observations).toHaveLength(1)
    return { token, error, observation: observations[0]! }
  }
  return { ...identity, observe }
}

test('an identity is created once and then stays', () => {
  const { observe, getDeviceId, getDeviceIdSource } = open()
  const before = Date.now()
  const { token, observation } = observe()
  const source = getDeviceIdSource()
  const [mid, qid] = source.split('_')

  expect(mid).toBe(MACHINE_MID)
  expect(Number(qid)).toBeGreaterThanOrEqual(before)
  expect(Number(qid)).toBeLessThanOrEqual(Date.now())
  expect(getDeviceId()).toBe(MACHINE_MID)
  expect(fs.readFileSync(deviceFile, 'utf8')).toBe(
    `{\n  "ORVO_SN": "${token}",\n  "mid": "${MACHINE_MID}"\n}`,
  )
  expect(observation).toEqual({
    policy: 'stable-machine-v2-preserve-existing',
    observedAt: expect.any(Number),
    pid: process.pid,
    stage: 'complete',
    targetEnvironment: 'prod',
    sourceEnvironment: 'none',
    beforeIdentityHash: '',
    result: 'created',
    identityHash: sha256(source),
    midHash: sha256(MACHINE_MID),
    persisted: true,
  })
  expect(observe()).toMatchObject({
    token,
    observation: {
      result: 'reused',
      sourceEnvironment: 'prod',
      beforeIdentityHash: sha256(source),
    },
  })
})

test('a legacy pairing file becomes an identity and keeps its device id', () => {
  storeFile({ deviceId: 'pairing-1', note: [1] })
  const { token, observation } = open().observe()
  expect(observation).toMatchObject({ result: 'legacy_created', sourceEnvironment: 'legacy' })
  expect(readFile()).toEqual({
    deviceId: 'pairing-1',
    note: [1],
    ORVO_SN: token,
    mid: MACHINE_MID,
  })
  expect(fs.readdirSync(path.dirname(deviceFile))).toEqual(['device.json'])
})

test.each([undefined, { deviceId: 'pairing-1' }])(
  'an identity that another process made meanwhile holds: %j',
  content => {
    if (content) storeFile(content)
    let winner: string | undefined
    const slow = open({}, () => {
      winner = open().ensureDeviceId()
      return MACHINE_MID
    })
    expect(slow.observe()).toMatchObject({ token: winner, observation: { result: 'raced_reused' } })
    expect(readFile()).toEqual({ ...content, ORVO_SN: winner, mid: MACHINE_MID })
    expect(fs.readdirSync(path.dirname(deviceFile))).toEqual(['device.json'])
  },
)

test('the copy of the mid is repaired, and nothing else touched', () => {
  const token = credential.sealCredential('m1', '7')
  storeFile({ mid: 'wrong', other: true, ORVO_SN: token })
  expect(open().observe()).toMatchObject({ token, observation: { result: 'projection_repaired' } })
  expect(Object.entries(readFile())).toEqual([
    ['mid', 'm1'],
    ['other', true],
    ['ORVO_SN', token],
  ])
})

test('a credential of a test build moves over with its mid and qid', () => {
  storeFile({ ORVO_SN: credential.sealCredential('m1', '7', 'dev'), mid: 'm1' })
  const { token, observation } = open().observe()
  expect(observation).toMatchObject({ result: 'migrated', sourceEnvironment: 'dev' })
  expect(credential.openCredential(token!)).toEqual({ mid: 'm1', qid: '7' })
  expect(readFile()).toEqual({ ORVO_SN: token, mid: 'm1' })
})

const FOREIGN_TOKEN = createCredential({
  packaged: false,
  platform: 'linux',
  env: { ORVODESK_CREDENTIAL_KEY: 'c'.repeat(64) },
  log: () => {},
}).sealCredential('m1', '7')

test.each([
  ['', 'read', 'INVALID_JSON'],
  [`{"ORVO_SN": ${FOREIGN_TOKEN}`, 'read', 'INVALID_JSON'],
  ['null', 'validate', 'IDENTITY_OPERATION_FAILED'],
  ['[]', 'validate', 'IDENTITY_OPERATION_FAILED'],
  ['{}', 'validate', 'IDENTITY_OPERATION_FAILED'],
  ['{"deviceId":"pairing-1","mid":""}', 'validate', 'IDENTITY_OPERATION_FAILED'],
  ['{"deviceId":"pairing-1","ORVO_SN":null}', 'validate', 'IDENTITY_OPERATION_FAILED'],
  [`{"ORVO_SN":"${FOREIGN_TOKEN}"}`, 'decrypt', 'IDENTITY_OPERATION_FAILED'],
])('an unusable file is never replaced: %s', (content, stage, errorCode) => {
  storeFile(content)
  const { observe } = open()
  const { error, observation } = observe()
  expect(observation).toMatchObject({ result: 'failed', persisted: false, stage, errorCode })
  expect(fs.readFileSync(deviceFile, 'utf8')).toBe(content)
  expect(String(error)).not.toContain(FOREIGN_TOKEN.slice(0, 4))
})

test('a file that cannot be read is no missing file', () => {
  fs.mkdirSync(deviceFile, { recursive: true })
  expect(open().observe().observation).toMatchObject({ result: 'failed', errorCode: 'EISDIR' })
})

test('developer instances have a file and a mid of their own', () => {
  const env = { ORVODESK_DEVICE_NAMESPACE: 'n', ORVODESK_STATE_DIR: path.join(folder, 'state') }
  expect(resolveDeviceFile(env, folder)).toBe(path.join(folder, 'state', 'identity', 'device.json'))
  expect(resolveDeviceFile({ ORVODESK_STATE_DIR: env.ORVODESK_STATE_DIR }, folder)).toBe(
    path.join(folder, '.orvodesk', 'identity', 'device.json'),
  )
  expect(open(env).getDeviceId()).toBe(
    sha256(`orvodesk:dev-workspace-mid:v1|${MACHINE_MID}|n`).slice(0, 32),
  )
})

describe('several processes', () => {
  /** Runs the text in a process of its own, with these modules' functions at hand. */
  function start(script: string): ChildProcess {
    const outfile = path.join(folder, `${sha256(script)}.js`)
    buildSync({
      stdin: {
        contents: `
          import { createCredential } from './credential'
          import { createDeviceIdentity } from './device-identity'
          const credential = createCredential({
            packaged: false,
            platform: 'linux',
            env: { ORVODESK_CREDENTIAL_KEY: '${'a'.repeat(64)}' },
            log() {},
          })
          ${script}`,
        resolveDir: __dirname,
      },
      outfile,
      bundle: true,
      platform: 'node',
      external: ['koffi'],
    })
    return fork(outfile)
  }

  test.each([
    ['a fresh folder', undefined],
    ['a legacy file', { deviceId: 'pairing-1' }],
  ])('started at once on %s agree on one identity', async (_, content) => {
    const processes = [1, 2].map(() =>
      start(`
        process.on('message', ({ deviceFile, at }) => {
          const identity = createDeviceIdentity({
            credential, deviceFile, env: {}, machineMid: () => '${MACHINE_MID}',
          })
          while (Date.now() < at);
          process.send({ token: identity.ensureDeviceId(), source: identity.getDeviceIdSource() })
        })
        process.send('ready')`),
    )
    await Promise.all(processes.map(child => once(child, 'message')))

    for (let round = 0; round < 50; round++) {
      deviceFile = path.join(folder, String(round), 'device.json')
      if (content) storeFile(content)
      const at = Date.now() + 5
      const answers = await Promise.all(
        processes.map(async child => {
          const answer = once(child, 'message')
          child.send({ deviceFile, at })
          return (await answer)[0]
        }),
      )
      const { ORVO_SN: token } = readFile()
      expect(answers[0]).toMatchObject({ token, source: answers[1].source })
      expect(answers[1]).toMatchObject({ token })
    }
    for (const child of processes) child.kill()
  })

  test('a process killed while it writes leaves a whole file', async () => {
    // Long enough for a torn write to show, and sealed anew at every call.
    const padding = 'x'.repeat(1 << 20)
    storeFile({ ORVO_SN: credential.sealCredential('m1', '7'), mid: 'm1', padding })
    for (let round = 0; round < 20; round++) {
      const child = start(`
        const identity = createDeviceIdentity({
          deviceFile: ${JSON.stringify(deviceFile)},
          credential: {
            ...credential,
            openCredential(token, environment) {
              if (environment === 'prod') throw new Error('another environment')
              return credential.openCredential(token, environment)
            },
          },
        })
        identity.ensureDeviceId()
        process.send('writing')
        const end = Date.now() + 5000 // should nobody be left to end it
        while (Date.now() < end) identity.ensureDeviceId()`)
      const ended = once(child, 'exit')
      await once(child, 'message')
      setTimeout(() => child.kill('SIGKILL'), Math.random() * 20)
      await ended

      const { ORVO_SN, ...rest } = readFile()
      expect(credential.openCredential(ORVO_SN)).toEqual({ mid: 'm1', qid: '7' })
      expect(rest).toEqual({ mid: 'm1', padding })
    }
  })
})
