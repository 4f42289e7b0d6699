/** The keyboards of the played Windows: which keys are down, and the raw input that windows have asked for. */
import { postWindowMessage } from '../../window-messages.ts'

const WM_INPUT = 0xff
const RIDEV_REMOVE = 0x1
const RIDEV_INPUTSINK = 0x100
const HEADER_SIZE = 24
const KEYBOARD = { type: 1, usage: 6 }
const SYSTEM_CONTROL = { type: 2, usage: 0x80 }
const VK_MENU = 0x12
const [VK_LMENU, VK_RMENU] = [0xa4, 0xa5]
const FAILED = 0xffffffff

const keysDown = new Set<number>()
/** The receiving window by usage. */
export const receivers = new Map<number, bigint>()
/** For tests: the usages that each HID device reports, which are also its preparsed data (hid.ts). */
export const hidDevices = new Map<number, number[]>()
const records = new Map<number, Buffer>()
let lastRecord = 0

/** For tests and the viewer. With `isLost` the key changes, but no window hears of it. */
export function setKey(key: number, isDown: boolean, { isLost = false } = {}) {
  if (isDown) keysDown.add(key)
  else keysDown.delete(key)
  const data = Buffer.alloc(16)
  data.writeUInt16LE((isDown ? 0 : 1) | (key === VK_RMENU ? 2 : 0), 2)
  data.writeUInt16LE(key === VK_LMENU || key === VK_RMENU ? VK_MENU : key, 6)
  if (!isLost) post(KEYBOARD, 0, data)
}

/** For tests. A report is its id, and then the usages that are down. */
export function sendReport(device: number, report: number[]) {
  const sizes = Buffer.from(Uint32Array.of(report.length, 1).buffer)
  post(SYSTEM_CONTROL, device, Buffer.concat([sizes, Buffer.from(report)]))
}

export function GetAsyncKeyState(key: number) {
  const keys = key === VK_MENU ? [VK_LMENU, VK_RMENU] : [key]
  return keys.some(one => keysDown.has(one)) ? -0x8000 : 0
}

/** The user types in other programs, so only a sink hears anything. */
export function RegisterRawInputDevices(device: Buffer) {
  const [usage, flags] = [device.readUInt16LE(2), device.readUInt32LE(4)]
  if (flags & RIDEV_REMOVE) receivers.delete(usage)
  else if (flags & RIDEV_INPUTSINK) receivers.set(usage, device.readBigInt64LE(8))
  return 1
}

export function GetRawInputData(handle: bigint, _: number, into: Buffer | null, size: Uint32Array) {
  return copyOut(records.get(Number(handle)), into, size)
}

export function GetRawInputDeviceList(list: Buffer | null, count: Uint32Array) {
  count[0] = hidDevices.size
  for (const [index, device] of [...hidDevices.keys()].entries()) {
    list?.writeUInt32LE(device, index * 16)
    list?.writeUInt32LE(SYSTEM_CONTROL.type, index * 16 + 8)
  }
  return list ? hidDevices.size : 0
}

export function GetRawInputDeviceInfoW(
  device: bigint,
  _command: number,
  into: Buffer | null,
  size: Uint32Array,
) {
  const usages = hidDevices.get(Number(device))
  return copyOut(usages && Buffer.from(usages), into, size)
}

/** The record is valid only while its message is handled. */
function post({ type, usage }: typeof KEYBOARD, device: number, data: Buffer) {
  const window = receivers.get(usage)
  if (!window) return
  const header = Uint32Array.of(type, HEADER_SIZE + data.length, device, 0, 0, 0)
  const handle = ++lastRecord
  records.set(handle, Buffer.concat([Buffer.from(header.buffer), data]))
  postWindowMessage(window, WM_INPUT, 1, handle)
  setImmediate(() => records.delete(handle))
}

function copyOut(data: Buffer | undefined, into: Buffer | null, size: Uint32Array) {
  if (!data) return FAILED
  size[0] = data.length
  return into ? data.copy(into) : 0
}
