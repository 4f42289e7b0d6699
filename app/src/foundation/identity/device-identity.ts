/**
 * Names this installation to the service and to the local core: a mid derived from the machine and
 * a qid, its time of creation, sealed together in one small file. An identity is created once and
 * never silently replaced: a file that holds no usable credential stays as it is, and every call
 * fails until somebody removes it.
 */
import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { removeLeftover, retryWhileHeld, writeFileAtomic } from '../../lib/atomic-file'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { buildEnv } from '../build-env'
import type { Credential, CredentialEnvironment } from './credential'
import { computeMachineMid, hashedId } from './machine-id'

interface DeviceIdentityOptions {
  credential: Pick<Credential, 'sealCredential' | 'openCredential'>
  env?: NodeJS.ProcessEnv
  /** Fixed here for the life of the process, after the developer options have been applied. */
  deviceFile?: string
  machineMid?: () => string
}

/** Describes one resolution without any mid, qid, token, message or path. */
export interface DeviceIdentityObservation {
  policy: 'stable-machine-v2-preserve-existing'
  observedAt: number
  pid: number
  /** The last stage reached. */
  stage: 'read' | 'decrypt' | 'encrypt' | 'persist' | 'validate' | 'machine_id' | 'complete'
  targetEnvironment: CredentialEnvironment
  /** Where the stored credential opened, or what a created identity replaced. */
  sourceEnvironment?: CredentialEnvironment | 'unknown' | 'legacy' | 'none'
  beforeIdentityHash?: string
  result?:
    | 'reused'
    | 'migrated'
    | 'projection_repaired'
    | 'created'
    | 'legacy_created'
    | 'raced_reused'
    | 'failed'
  identityHash?: string
  midHash?: string
  persisted?: boolean
  errorCode?: string
}

interface EnsureDeviceIdOptions {
  /** Called once, with a frozen record, on success and on failure. */
  onObservation?: (observation: DeviceIdentityObservation) => void
}

interface Identity {
  token: string
  mid: string
  qid: string
}

type DeviceData = Record<string, unknown>

/** Test builds seal credentials for this environment. Such a credential is sealed anew for this build's own. */
const OTHER_ENVIRONMENT = 'dev'

export function createDeviceIdentity({
  credential,
  env = process.env,
  deviceFile = resolveDeviceFile(env),
  machineMid = computeMachineMid,
}: DeviceIdentityOptions) {
  return {
    deviceFile,

    /** The sealed credential; creates the identity on first use. */
    ensureDeviceId: ({ onObservation }: EnsureDeviceIdOptions = {}) =>
      resolveIdentity(onObservation).token,

    getDeviceId: () => resolveIdentity().mid,

    /** The text under which the service's device list names this computer. */
    getDeviceIdSource: () => identitySource(resolveIdentity()),
  }

  function resolveIdentity(onObservation?: EnsureDeviceIdOptions['onObservation']): Identity {
    const observation: DeviceIdentityObservation = {
      policy: 'stable-machine-v2-preserve-existing',
      observedAt: Date.now(),
      pid: process.pid,
      stage: 'read',
      targetEnvironment: buildEnv(),
    }
    try {
      const identity = resolveStoredIdentity(observation)
      observation.stage = 'complete'
      observation.identityHash = identityHash(identity)
      observation.midHash = sha256(identity.mid)
      observation.persisted = true
      return identity
    } catch (error) {
      observation.result = 'failed'
      observation.persisted = false
      observation.errorCode = publicErrorCode(error, 'IDENTITY_OPERATION_FAILED')
      throw error
    } finally {
      try {
        onObservation?.(Object.freeze({ ...observation }))
      } catch {
        // A failing observer must not fail the identity.
      }
    }
  }

  function resolveStoredIdentity(observation: DeviceIdentityObservation): Identity {
    const stored = readData(deviceFile)
    if (hasCredential(stored)) return openStoredIdentity(stored, observation)

    observation.stage = 'validate'
    const legacy = isLegacy(stored)
    if (stored !== undefined && !legacy) throw new Error('device_identity_invalid')
    const token = createIdentity(legacy ? stored : undefined, observation)

    // Another process may have been first, and then its identity is this device's.
    observation.stage = 'read'
    const winner = readData(deviceFile)
    if (!hasCredential(winner)) throw new Error('device_identity_invalid')
    const identity = openStoredIdentity(winner, observation)
    const created = legacy ? 'legacy_created' : 'created'
    observation.result = identity.token === token ? created : 'raced_reused'
    observation.sourceEnvironment = legacy ? 'legacy' : 'none'
    observation.beforeIdentityHash = ''
    return identity
  }

  function openStoredIdentity(
    stored: DeviceData & { ORVO_SN: string },
    observation: DeviceIdentityObservation,
  ): Identity {
    const identity = openToken(stored.ORVO_SN, observation)
    const migrated = identity.token !== stored.ORVO_SN
    const repaired = identity.mid !== stored.mid
    observation.beforeIdentityHash = identityHash(identity)
    observation.result = migrated ? 'migrated' : repaired ? 'projection_repaired' : 'reused'
    if (migrated || repaired) {
      observation.stage = 'persist'
      writeData(deviceFile, { ...stored, ORVO_SN: identity.token, mid: identity.mid })
    }
    return identity
  }

  /** Opens the token; one of the other environment is sealed anew, with mid and qid unchanged. */
  function openToken(token: string, observation: DeviceIdentityObservation): Identity {
    const target = observation.targetEnvironment
    observation.stage = 'decrypt'
    try {
      const opened = credential.openCredential(token, target)
      observation.sourceEnvironment = target
      return { token, ...opened }
    } catch (error) {
      let opened: Omit<Identity, 'token'>
      try {
        opened = credential.openCredential(token, OTHER_ENVIRONMENT)
      } catch {
        observation.sourceEnvironment = 'unknown'
        throw error
      }
      observation.sourceEnvironment = OTHER_ENVIRONMENT
      observation.stage = 'encrypt'
      return { token: credential.sealCredential(opened.mid, opened.qid, target), ...opened }
    }
  }

  function createIdentity(
    legacy: DeviceData | undefined,
    observation: DeviceIdentityObservation,
  ): string {
    observation.stage = 'machine_id'
    const mid = newMid()
    observation.stage = 'encrypt'
    const qid = String(Date.now())
    const token = credential.sealCredential(mid, qid, observation.targetEnvironment)
    observation.stage = 'persist'
    const data = { ...legacy, ORVO_SN: token, mid }
    if (legacy) convertLegacyFile(data)
    else writeData(deviceFile, data, { exclusive: true })
    return token
  }

  function newMid(): string {
    const mid = machineMid()
    const namespace = env.ORVODESK_DEVICE_NAMESPACE
    return namespace ? hashedId(`orvodesk:dev-workspace-mid:v1|${mid}|${namespace}`) : mid
  }

  /**
   * Processes that convert the same file at once must end with one identity. The first proposal beside the file wins,
   * and everybody writes that one. It is removed only after the file is converted: whoever makes a new proposal later
   * finds no legacy file any more, and changes nothing.
   */
  function convertLegacyFile(data: DeviceData) {
    const proposal = `${deviceFile}.proposal`
    writeData(proposal, data, { exclusive: true })
    const agreed = readData(proposal)
    if (agreed && isLegacy(readData(deviceFile))) writeData(deviceFile, agreed as DeviceData)
    removeLeftover(proposal)
  }
}

/** A developer instance shares its identity folder with the core of its state directory. */
export function resolveDeviceFile(env = process.env, home = os.homedir()): string {
  const ownFolder = env.ORVODESK_DEVICE_NAMESPACE && env.ORVODESK_STATE_DIR
  return path.join(ownFolder || path.join(home, '.orvodesk'), 'identity', 'device.json')
}

/** The file's content; undefined when there is no file. */
function readData(file: string): unknown {
  let text: string
  try {
    text = retryWhileHeld(() => fs.readFileSync(file, 'utf8'))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
  try {
    return JSON.parse(text)
  } catch {
    // The parser's own message quotes the text, and with it a part of the credential.
    throw codedError('INVALID_JSON', 'device identity file is not valid JSON')
  }
}

function writeData(file: string, data: DeviceData, { exclusive = false } = {}) {
  writeFileAtomic(file, JSON.stringify(data, null, 2), { exclusive, tag: randomUUID() })
}

function hasCredential(data: unknown): data is DeviceData & { ORVO_SN: string } {
  return isNonEmptyText((data as DeviceData | null | undefined)?.ORVO_SN)
}

/** The pairing file of an earlier product: nothing of an identity but its device id. */
function isLegacy(data: unknown): data is DeviceData {
  const { deviceId, ORVO_SN, mid } = (data ?? {}) as DeviceData
  return isNonEmptyText(deviceId) && ORVO_SN === undefined && mid === undefined
}

function isNonEmptyText(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

function identitySource({ mid, qid }: Identity): string {
  return `${mid}_${qid}`
}

function identityHash(identity: Identity): string {
  return sha256(identitySource(identity))
}

function sha256(text: string): string {
  return createHash('sha256').update(text).digest('hex')
}
