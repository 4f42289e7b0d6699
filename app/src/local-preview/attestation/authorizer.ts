/**
 * Decides whether a device's page may use this computer's files: only when the service lists the device as bound to
 * this computer under the current login. Nothing that a page says enters the decision.
 */
import { fieldsOf } from '../../lib/values'
import { hashIdentitySource } from './account-key'
import {
  createProofFile,
  defaultStoreFile,
  describeFailure,
  type Proof,
  validVmIds,
} from './proof-file'

const DEFAULT_MAX_AGE_MS = 24 * 60 * 60 * 1000
const DEFAULT_ONLINE_SNAPSHOT_TTL_MS = 60_000
/** The device type of a computer that runs this client. */
const DESKTOP_DEVICE = 4
const UNREACHABLE = ['timeout', 'neterr']
const LOGIN_REFUSED = ['http_401', 'http_403']

interface AuthorizerOptions {
  getDeviceIdSource: () => string
  /** The empty text without a login. */
  getAuthContextHash: () => Promise<string>
  fetchDevices: () => Promise<{ outcome: string; list?: unknown }>
  log: (line: string) => void
  storeFile?: string
  now?: () => number
}

export function createLocalPreviewAuthorizer(options: AuthorizerOptions) {
  const { getDeviceIdSource, log, now = Date.now } = options
  const proofFile = createProofFile(options.storeFile ?? defaultStoreFile(), log)
  const getIdentityHash = () => hashIdentitySource(getDeviceIdSource())

  /** Grows when the login or the device identity changes. Whatever was granted or learned before is void then. */
  let generation = 0
  /** As last seen; undefined until the stored proof has been loaded. */
  let identityHash: string | undefined
  let account = ''
  let proof: Proof | undefined
  /** Whether the service gave the proof to this process. One from the file serves only while offline. */
  let hasOnlineSnapshot = false
  let inFlight: { generation: number; outcome: Promise<string> } | undefined

  return {
    getIdentityHash,
    getGeneration: () => generation,

    /** Rejects when the device identity can't be read. */
    async authorize(given: string): Promise<boolean> {
      const [vmId] = validVmIds([given])
      if (!vmId || !ensureCurrentIdentity() || !(await ensureCurrentAuthContext())) return false
      const isListed = () => proof?.vmIds.includes(vmId) === true
      if (hasFreshOnlineSnapshot() && isListed()) return true

      // A fresh list that lacks the device is fetched again too: it may have been bound a moment ago.
      const expected = generation
      const outcome = await refresh(expected)
      if (!(await isStill(expected))) return false
      const isOffline = UNREACHABLE.includes(outcome) && isFresh(DEFAULT_MAX_AGE_MS)
      return (hasFreshOnlineSnapshot() || isOffline) && isListed()
    },

    /** Voids everything before its first wait, because the cookie watcher doesn't wait for the promise. */
    async invalidate(): Promise<void> {
      forget()
      proofFile.remove()
      await inFlight?.outcome
    },
  }

  function hasFreshOnlineSnapshot() {
    return hasOnlineSnapshot && isFresh(DEFAULT_ONLINE_SNAPSHOT_TTL_MS)
  }

  /** After the clock was set back, nothing is fresh. */
  function isFresh(maxAgeMs: number, candidate = proof) {
    if (!candidate?.updatedAt) return false
    const age = now() - candidate.updatedAt
    return age >= 0 && age <= maxAgeMs
  }

  function forget() {
    generation++
    account = ''
    proof = undefined
    hasOnlineSnapshot = false
  }

  function ensureCurrentIdentity(): string {
    const current = getIdentityHash()
    if (identityHash === undefined) {
      identityHash = current
      const stored = current ? proofFile.read(current) : undefined
      if (isFresh(DEFAULT_MAX_AGE_MS, stored)) proof = stored
    }
    if (current !== identityHash) forget()
    identityHash = current
    return current
  }

  async function ensureCurrentAuthContext(): Promise<string> {
    const current = await options.getAuthContextHash().catch(() => '') // unreadable counts as signed out
    const known = account || proof?.authContextHash || current
    if (current !== known) forget()
    if (!current || current !== known) proofFile.remove()
    account = current
    return current
  }

  /** After a wait: whether the login and the device identity are those of that generation. */
  async function isStill(expected: number): Promise<boolean> {
    if (generation === expected) await ensureCurrentAuthContext()
    if (generation === expected) ensureCurrentIdentity()
    return generation === expected
  }

  /** Callers share one request, unless it was made for an earlier login and can tell them nothing. */
  async function refresh(expected: number): Promise<string> {
    while (inFlight && inFlight.generation < expected) await inFlight.outcome
    if (generation !== expected) return 'stale'
    inFlight ??= {
      generation,
      outcome: fetchAndAttest(expected).finally(() => {
        inFlight = undefined
      }),
    }
    return inFlight.outcome
  }

  async function fetchAndAttest(expected: number): Promise<string> {
    try {
      const { outcome, list } = await options.fetchDevices()
      if (!(await isStill(expected))) return 'stale'
      if (outcome === 'ok' && Array.isArray(list)) {
        attest(attestedVmIdsFromDevices(list, getDeviceIdSource()), true)
      } else if (LOGIN_REFUSED.includes(outcome)) attest([], false)
      return outcome
    } catch (error) {
      log(`attestation refresh failed: ${describeFailure(error)}`)
      return 'error'
    }
  }

  /** Replaces the list, never adds to it, so that unbinding a device takes effect at once. */
  function attest(vmIds: string[], isOnline: boolean) {
    proof = { identityHash: identityHash ?? '', authContextHash: account, vmIds, updatedAt: now() }
    hasOnlineSnapshot = isOnline
    proofFile.write(proof)
  }
}

/** The devices that were bound on this computer, whatever their status. */
function attestedVmIdsFromDevices(devices: unknown[], source: string): string[] {
  const own = devices
    .map(fieldsOf)
    .filter(({ type, box_sn }) => source && type === DESKTOP_DEVICE && box_sn === source)
  return validVmIds(own.map(({ id }) => id))
}
