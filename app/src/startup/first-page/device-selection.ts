/**
 * Reads the account's device list and decides which device the main window opens first. The address of a device
 * carries its id with a one-letter prefix for the kind of device and its environment; pages are always built from
 * that prefixed id, never from the record's own.
 */

export const VUDE_TYPE = { cloud: 0, local: 1, box: 2, wsl: 3, elec: 4, inner: 5 } as const

export interface DeviceRecord {
  type?: number
  status?: string
  vm_status?: number
  origin_status?: number
  /** The identity under which a desktop client was bound. */
  box_sn?: string
  url?: string
}

type HostKind = 'cloud' | 'box' | 'wsl' | 'none'

/** The prefix letters of the kinds, production first. */
const PREFIXES = { cloud: 'pt', box: 'om', wsl: 'wl' } as const

const KIND_OF_TYPE: Record<number, keyof typeof PREFIXES> = {
  [VUDE_TYPE.cloud]: 'cloud',
  [VUDE_TYPE.box]: 'box',
  [VUDE_TYPE.wsl]: 'wsl',
}

export interface StartupDevice {
  device: DeviceRecord
  vmId: string
  status: 'online' | 'offline'
}

/** What the first label of a device's host says. */
function resolveHostLabelInfo(hostname: string | undefined): {
  vmId: string
  kind: HostKind
  isProd?: boolean
} {
  const label = (hostname ?? '').split('.')[0]!
  if (label.length === 32) return { vmId: label, kind: 'cloud' }
  if (label.length === 33)
    for (const kind of ['cloud', 'box', 'wsl'] as const) {
      const environment = PREFIXES[kind].indexOf(label[0]!)
      if (environment >= 0) return { vmId: label.slice(1), kind, isProd: environment === 0 }
    }
  return { vmId: '', kind: 'none' }
}

/** The record's type decides when the address shows another kind; the environment stays. */
function correctHostPrefix(
  vmIdHost: string,
  vmId: string,
  kind: HostKind,
  type: number | undefined,
): string {
  const wanted = KIND_OF_TYPE[type ?? -1]
  if (!wanted || kind === 'none' || wanted === kind) return vmIdHost
  const environment = PREFIXES[kind].indexOf(vmIdHost.replace(vmId, '')[0] ?? ' ')
  return (PREFIXES[wanted][environment] ?? '') + vmId
}

/** The prefixed id, or '' for a device without an address. */
export function vmIdFromVudeHostUrl(device: DeviceRecord | null | undefined): string {
  const url = String(device?.url ?? '').trim()
  // The label becomes a part of the page's host, and must not name another one.
  const label = /^(?:https?:\/\/)?([a-z\d-]+)(?:\.|$)/i.exec(url)?.[1] ?? ''
  const { vmId, kind } = resolveHostLabelInfo(label)
  return correctHostPrefix(label, vmId, kind, device?.type)
}

function filterValidDevices(devices: readonly (DeviceRecord | null)[] = []): DeviceRecord[] {
  return devices.filter(
    (device): device is DeviceRecord =>
      !!device &&
      device.status !== 'reclaimed' &&
      device.vm_status !== 3 &&
      device.origin_status !== 8 &&
      device.type !== VUDE_TYPE.local &&
      (device.type !== VUDE_TYPE.wsl || device.status === 'online'),
  )
}

/** Compares the whole identity: after a reinstallation the account still lists the old one with the same machine. */
export function isThisMachineElec(
  device: DeviceRecord | null | undefined,
  deviceIdSource: string,
): boolean {
  return (
    !!deviceIdSource &&
    device?.type === VUDE_TYPE.elec &&
    device.box_sn === deviceIdSource &&
    isReachable(device)
  )
}

/**
 * The last used device first, then this computer's own, then the first that can be opened; nothing for a computer
 * that is not bound. The verdicts are left in the trace.
 */
export function selectStartupVm(
  list: readonly (DeviceRecord | null)[] | undefined,
  {
    deviceIdSource,
    lastVMId,
    trace = {},
  }: { deviceIdSource: string; lastVMId?: string; trace?: Record<string, unknown> },
): StartupDevice | undefined {
  const valid = filterValidDevices(list)
  trace.totalDevices = list?.length ?? 0
  trace.validCount = valid.length
  trace.typeCounts = countTypes(valid)
  trace.reason = 'no_valid_devices'
  if (valid.length === 0) return

  const bound = valid.find(device => isThisMachineElec(device, deviceIdSource))
  trace.hasBoundElec = bound !== undefined
  trace.elecCount = valid.filter(device => device.type === VUDE_TYPE.elec).length
  trace.reason = 'not_bound'
  if (!bound) return

  const isLastUsed = (device: DeviceRecord) =>
    isReachable(device) && vmIdFromVudeHostUrl(device) === lastVMId
  const candidates = [
    { reason: 'hit_lastvmid', device: lastVMId ? valid.find(isLastUsed) : undefined },
    { reason: 'hit_elec', device: bound },
    { reason: 'hit_first', device: valid.find(device => vmIdFromVudeHostUrl(device)) },
  ]
  for (const { reason, device } of candidates) {
    const vmId = vmIdFromVudeHostUrl(device)
    if (!device || !vmId) continue
    const status = device.status === 'online' ? 'online' : 'offline'
    Object.assign(trace, { reason, pickStatus: status, pickType: device.type })
    return { device, vmId, status }
  }
  trace.reason = 'no_openable_vm'
}

function isReachable({ status }: DeviceRecord): boolean {
  return status === 'online' || status === 'offline'
}

function countTypes(devices: DeviceRecord[]): Record<string, number> {
  const counts: Record<string, number> = {}
  for (const { type } of devices) {
    const name = String(type ?? 'na')
    counts[name] = (counts[name] ?? 0) + 1
  }
  return counts
}
