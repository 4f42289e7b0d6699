/** Windows' raw input: it shows every key of the desktop without lying on the keyboard's path, and consumes none. */
import { functionsOf, type Ref } from './native-calls'

export const WM_INPUT = 0x00ff
export const RIM_TYPEKEYBOARD = 1
export const RIM_TYPEHID = 2
export const RI_KEY_BREAK = 0x1
export const RI_KEY_E0 = 0x2
export const GENERIC_DESKTOP_PAGE = 1
/** Of `RAWINPUTHEADER`. Pointers are 8 bytes wide on every Windows that the client runs on. */
export const HEADER_SIZE = 24

const RID_INPUT = 0x10000003
const RIDEV_INPUTSINK = 0x100
const RIDEV_REMOVE = 0x1
const MAX_RECORD_SIZE = 4096
const KEY_DOWN = 0x8000

const user32 = functionsOf('user32.dll')
const RegisterRawInputDevices = user32('int RegisterRawInputDevices(void *, uint32_t, uint32_t)')
const GetRawInputData = user32(
  'uint32_t GetRawInputData(uintptr_t, uint32_t, void *, void *, uint32_t)',
)
const GetAsyncKeyState = user32('int16_t GetAsyncKeyState(int)')

export const isKeyDown = (virtualKey: number) => (GetAsyncKeyState(virtualKey) & KEY_DOWN) !== 0

/** Also while the window is not in the foreground. */
export const watchDevices = (usage: number, window: bigint) =>
  register(usage, RIDEV_INPUTSINK, window)

export const unwatchDevices = (usage: number) => register(usage, RIDEV_REMOVE, 0n)

/** The handle is valid only while its message is being handled. Undefined for a malformed or oversized record. */
export function readRawInput(handle: Ref): Buffer | undefined {
  const size = new Uint32Array(1)
  if (GetRawInputData(handle, RID_INPUT, null, size, HEADER_SIZE) !== 0) return
  const length = size[0]!
  if (length < HEADER_SIZE + 8 || length > MAX_RECORD_SIZE) return
  const record = Buffer.alloc(length)
  if (GetRawInputData(handle, RID_INPUT, record, size, HEADER_SIZE) === length) return record
}

function register(usage: number, flags: number, window: bigint): boolean {
  const device = Buffer.alloc(16) // RAWINPUTDEVICE
  device.writeUInt16LE(GENERIC_DESKTOP_PAGE, 0)
  device.writeUInt16LE(usage, 2)
  device.writeUInt32LE(flags, 4)
  device.writeBigInt64LE(window, 8)
  return RegisterRawInputDevices(device, 1, device.length) !== 0
}
