/**
 * Decides whether a page's gateway socket tries the local core before the cloud: it does when the page shows this
 * computer's own VM and the core has not been found down. No connection waits for the decision.
 */
import { BOX_SERIAL, BOX_SERIAL_NOW, VM_MAP_UPDATE, type VmEntry } from '../../bridge/channels'
import { LOCAL_DIRECT_ENABLED } from '../../foundation/build-env'
import { errorMessage } from '../../lib/coded-error'
import { ask, askNow, tell } from '../../lib/messages.preload'
import { CORE_HEALTH, CURRENT_VM } from './channels'
import { buildMyUrl, isThisMachine, parseVmId, pickBoxSn } from './vm-matching'

const HEALTH_MAX_AGE_MS = 2000

export function createLocalFirst(ensureLocalMid: () => string | null) {
  const connVmId = parseVmId(location.hostname)
  /** Decided at most once for a document. */
  let isLocalVm: boolean | undefined
  let syncSeedTried = false
  let localVmResolving = false
  let coreHealthy = true
  let coreHealthCheckedAt = -Infinity

  return {
    /** Called just before each gateway socket is built. */
    prepareVudeConnection() {
      ignoringFailure(() => tell(CURRENT_VM))
      if (!LOCAL_DIRECT_ENABLED || !connVmId) return
      const mid = ensureLocalMid()
      if (mid) {
        trySyncSeed(connVmId, mid)
        void kickResolveLocalVm(connVmId, mid)
      }
      void refreshCoreHealth()
    },

    preferLocal: () => isLocalVm === true && coreHealthy,
  }

  /** With a remembered serial, even the document's first socket goes to the local core. */
  function trySyncSeed(vmId: string, mid: string) {
    if (syncSeedTried) return
    syncSeedTried = true
    const boxSn = ignoringFailure(() => askNow(BOX_SERIAL_NOW, vmId))
    if (boxSn) isLocalVm = isThisMachine(boxSn, mid)
  }

  async function kickResolveLocalVm(vmId: string, mid: string) {
    if (isLocalVm !== undefined || localVmResolving) return
    localVmResolving = true
    try {
      const remembered = await ask(BOX_SERIAL, vmId).catch(() => null)
      const boxSn = remembered || (await lookUpBoxSn(vmId, mid))
      if (!boxSn) return log('local-vm unresolved (no box_sn); retry on next connect')
      isLocalVm = isThisMachine(boxSn, mid)
      log(`local-vm resolved=${isLocalVm} vmId=${vmId}`)
    } catch (error) {
      log(`local-vm resolve error: ${errorMessage(error)}`)
    } finally {
      localVmResolving = false
    }
  }

  async function refreshCoreHealth() {
    if (performance.now() - coreHealthCheckedAt < HEALTH_MAX_AGE_MS) return
    coreHealthCheckedAt = performance.now()
    coreHealthy = (await ask(CORE_HEALTH).catch(() => false)) === true
  }
}

/** Also has the main process remember the serials of all devices. */
async function lookUpBoxSn(vmId: string, mid: string) {
  const list = await fetchDeviceList(vmId, mid)
  const entries = list.map(entry => ({ id: entry?.id, box_sn: entry?.box_sn }))
  if (entries.length) ignoringFailure(() => tell(VM_MAP_UPDATE, entries))
  return pickBoxSn(list, vmId)
}

/** Asked as the page itself, with its login. */
async function fetchDeviceList(vmId: string, mid: string): Promise<VmEntry[]> {
  // Late, since it loads Node.js's crypto module.
  const { buildSignHeaders } = await import('../../foundation/identity/sign-headers.js')
  const signed = buildSignHeaders({ mid, userAgent: navigator.userAgent, vmId })
  const headers = Object.entries(signed).map(([name, value]): [string, string] => [
    name,
    `${value}`,
  ])
  const response = await fetch(buildMyUrl(location.origin), { credentials: 'include', headers })
  const body = response.ok ? await response.json() : undefined
  return [body?.data?.list, body?.data, body?.list].find(Array.isArray) ?? []
}

/** A message that fails only postpones the decision, and must not fail the page's socket. */
function ignoringFailure<Result>(send: () => Result): Result | undefined {
  try {
    return send()
  } catch {
    return undefined
  }
}

function log(message: string) {
  console.log(`[vude-ws] ${message}`)
}
