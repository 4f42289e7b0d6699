/**
 * Finds out whether the VM that a workspace page shows is this computer. The page's host carries the VM's id, and only
 * the account's device list links that to a device id: the entry's `box_sn` is the device id, "_" and the account.
 */
import { fieldsOf, textOf } from '../../lib/values'

/** The device list's type of a VM that a desktop client hosts. */
const DESKTOP_VM = 4

export interface VmConnection {
  vmId: string
  isProd: boolean
}

/** Null for every host but that of a desktop VM, whose first label is n (production) or c (test) and the id. */
export function parseVmConnection(hostname: unknown): VmConnection | null {
  const [, letter, vmId] = /^([nc])([^.]{32})(?:\.|$)/.exec(textOf(hostname)) ?? []
  return vmId ? { vmId, isProd: letter === 'n' } : null
}

export function parseVmId(hostname: unknown): string | null {
  return parseVmConnection(hostname)?.vmId ?? null
}

/** The device list, through the page's own host. */
export function buildMyUrl(origin: string): string {
  return `${origin}/orvo/api/vude/my?appsource=kx&app_platform=clawelec`
}

export function pickBoxSn(list: unknown, vmId: string | null): string | null {
  if (!Array.isArray(list) || !vmId) return null
  return boxSnOfEntry(list.find(entry => entry?.id === vmId && entry.type === DESKTOP_VM))
}

/** Throws when the entry's `api_url` has a malformed escape. */
function boxSnOfEntry(entry: unknown): string | null {
  const { box_sn, api_url } = fieldsOf(entry)
  const [, deviceId = ''] = /[?&]device_id=([^&]*)/.exec(textOf(api_url)) ?? []
  return textOf(box_sn) || decodeURIComponent(deviceId) || null
}

function deviceMidOf(boxSn: unknown): string | null {
  return textOf(boxSn).split('_')[0] || null
}

export function isThisMachine(boxSn: unknown, localMid: string | null): boolean {
  return !!localMid && deviceMidOf(boxSn) === localMid
}
