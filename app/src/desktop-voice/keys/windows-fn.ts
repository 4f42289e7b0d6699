/** The Fn key on Windows, from HID reports. Most keyboards keep that key to their firmware and can't serve. */
import type { KeyEvent } from './key-adapter'
import { functionsOf } from './native-calls'
import {
  GENERIC_DESKTOP_PAGE,
  HEADER_SIZE,
  RIM_TYPEHID,
  unwatchDevices,
  watchDevices,
} from './raw-input'

/** System Function Shift. */
export const FN_USAGE = 0x97

const SYSTEM_CONTROL_USAGE = 0x80
/**
 * With this command the info call returns the device's parsed report description, which the HidP
 * functions need to read any of its reports.
 */
const RIDI_PREPARSEDDATA = 0x20000005
const HIDP_SUCCESS = 0x00110000
/**
 * Both raw input calls below report failure as an unsigned -1, which arrives as this value because
 * their results are declared `uint32_t`.
 */
const FAILED = 0xffffffff
/** The first arguments of the HidP functions: input reports, the usage page, any link collection. */
const INPUT_SCOPE = [0, GENERIC_DESKTOP_PAGE, 0]
/**
 * An entry is an 8-byte handle, a 4-byte device type and 4 bytes of padding.
 */
const LIST_ENTRY_SIZE = 16
/**
 * Upper bounds for sizes that come from outside, checked before a buffer is allocated. 16 caps in
 * 4096 bytes leave 256 bytes for each entry.
 */
const LIMITS = { devices: 4096, preparsedBytes: 65536, capsBytes: 4096, caps: 16, usages: 64 }

const user32 = functionsOf('user32.dll')
const GetRawInputDeviceList = user32('uint32_t GetRawInputDeviceList(void *, void *, uint32_t)')
const GetRawInputDeviceInfoW = user32(
  'uint32_t GetRawInputDeviceInfoW(uintptr_t, uint32_t, void *, void *)',
)
/**
 * The three fixed parameters are those that `INPUT_SCOPE` fills, so each call spreads it first and
 * adds only the rest.
 */
const hid = (name: string, rest: string) =>
  functionsOf('hid.dll')(`int32_t ${name}(int, uint16_t, uint16_t, ${rest})`)
/**
 * A keyboard may describe the key as a button or as a value. Both readers take the same arguments,
 * so one loop can try them.
 */
const CAPS_READERS = ['HidP_GetSpecificButtonCaps', 'HidP_GetSpecificValueCaps'].map(name =>
  hid(name, 'uint16_t, void *, void *, void *'),
)
const HidP_GetUsages = hid('HidP_GetUsages', 'void *, void *, void *, void *, uint32_t')
const HidP_GetUsageValue = hid('HidP_GetUsageValue', 'uint16_t, void *, void *, void *, uint32_t')

export function createWindowsFnShortcut(
  window: bigint,
  onKey: (event: KeyEvent) => void,
  api: ReturnType<typeof createWindowsFnApi>,
) {
  /** The preparsed data by device; there once Windows has accepted the registration. */
  let devices: Map<string, Buffer> | undefined
  // Ids of the devices on which the key is down. It is kept up even while no callback is
  // registered.
  const held = new Set<string>()
  let callback: (() => void) | undefined
  // True from an announced press to its release, so that no release is sent for a press that
  // nobody was told of.
  let triggered = false
  let disposed = false

  return {
    register(onPress: () => void): boolean {
      if (disposed) return false
      // A failed attempt leaves `devices` undefined, so the next call tries again. After a success
      // the list is kept and Windows isn't asked twice.
      devices ??= watchSupportedDevices()
      if (devices) callback = onPress
      return !!devices
    },

    unregister,
    isDown: () => held.size > 0,

    handle(record: Buffer) {
      for (const { id, report } of api.readReports(record)) {
        // Reports of devices outside the map are skipped, and so are those that say nothing about
        // the key: they must not count as a release.
        const preparsed = devices?.get(id)
        const isDown = preparsed && api.reportFnState(preparsed, report)
        if (isDown !== undefined) follow(id, isDown)
      }
    },

    // Sends no release. With `triggered` cleared, the key's later way up passes silently.
    suspend() {
      held.clear()
      triggered = false
    },

    // The flag comes first, so that a press already queued by `follow` is dropped. Windows is told
    // to stop only if it had accepted the registration.
    dispose() {
      disposed = true
      unregister()
      held.clear()
      if (devices) api.unregister()
      devices = undefined
    },
  }

  // Registers only if at least one device has the key. A throw from a native call also ends as
  // undefined, which makes `register` return false.
  function watchSupportedDevices() {
    try {
      const found = api.listSupportedDevices()
      return found.size > 0 && api.register(window) ? found : undefined
    } catch {
      return // reported as a shortcut that is unavailable
    }
  }

  /** Held on two keyboards, the key is pressed once and released by the last. */
  function follow(id: string, isDown: boolean) {
    // Read before the set changes. With keyboards A and B: A down is the press, B down finds the
    // set filled, A up leaves one id, and B up empties it and sends the release.
    const wasHeld = held.size > 0
    if (isDown) held.add(id)
    else held.delete(id)
    const onPress = callback
    if (!wasHeld && isDown && onPress) {
      triggered = true
      // Deferred until the window message has been handled. Immediates run in order, so a quick
      // release can't overtake its press.
      setImmediate(() => !disposed && onPress())
    } else if (triggered && held.size === 0) {
      triggered = false
      setImmediate(onKey, 'release')
    }
  }

  // Leaves the registration and the device list in place, so a later `register` only has to set
  // the callback again.
  function unregister() {
    callback = undefined
    triggered = false
  }
}

export function createWindowsFnApi() {
  return {
    listSupportedDevices,
    register: (window: bigint) => watchDevices(SYSTEM_CONTROL_USAGE, window),
    unregister: () => unwatchDevices(SYSTEM_CONTROL_USAGE),
    readReports,
    reportFnState,
  }
}

/**
 * The handle as a decimal string is the map's key. `readReports` forms its ids in the same way, or
 * the lookup in `handle` would find nothing.
 */
function listSupportedDevices(): Map<string, Buffer> {
  const supported = new Map<string, Buffer>()
  for (const device of listHidDevices()) {
    const preparsed = readPreparsedData(device)
    if (preparsed && supportsFn(preparsed)) supported.set(String(device), preparsed)
  }
  return supported
}

function listHidDevices(): bigint[] {
  const count = new Uint32Array(1)
  // Without a buffer the call only writes the number of devices. The second call fills the list.
  if (GetRawInputDeviceList(null, count, LIST_ENTRY_SIZE) === FAILED) return []
  const room = count[0]!
  if (room === 0 || room > LIMITS.devices) return []
  const list = Buffer.alloc(room * LIST_ENTRY_SIZE)
  const read = GetRawInputDeviceList(list, count, LIST_ENTRY_SIZE)
  if (read === FAILED) return []
  // The number of devices can change between the two calls, so no more entries are read than were
  // both returned and allocated.
  return Array.from({ length: Math.min(read, room) }, (_, index) => index * LIST_ENTRY_SIZE)
    .filter(at => list.readUInt32LE(at + 8) === RIM_TYPEHID)
    .map(at => list.readBigUInt64LE(at))
}

function readPreparsedData(device: bigint): Buffer | undefined {
  const size = new Uint32Array(1)
  if (GetRawInputDeviceInfoW(device, RIDI_PREPARSEDDATA, null, size) === FAILED) return
  if (size[0] === 0 || size[0]! > LIMITS.preparsedBytes) return
  const data = Buffer.alloc(size[0]!)
  if (GetRawInputDeviceInfoW(device, RIDI_PREPARSEDDATA, data, size) !== FAILED) return data
}

function supportsFn(preparsed: Buffer): boolean {
  return CAPS_READERS.some(readCaps => {
    // Goes in as the room in `caps` and comes back as the number of entries found.
    const count = Uint16Array.of(LIMITS.caps)
    const caps = Buffer.alloc(LIMITS.capsBytes)
    const status = readCaps(...INPUT_SCOPE, FN_USAGE, caps, count, preparsed)
    return status === HIDP_SUCCESS && count[0]! > 0
  })
}

/** The reports of a `RAWHID` record lie back to back after their size and their count. */
function readReports(record: Buffer): { id: string; report: Buffer }[] {
  const start = HEADER_SIZE + 8
  if (record.length < start || record.readUInt32LE(0) !== RIM_TYPEHID) return []
  const size = record.readUInt32LE(HEADER_SIZE)
  const count = record.readUInt32LE(HEADER_SIZE + 4)
  // For size 8 and count 2 the record needs 32 + 16 = 48 bytes, and the reports are bytes 32 to 39
  // and 40 to 47. The product is an ordinary number, so huge fields can't wrap round to a small
  // one.
  if (size === 0 || size * count > record.length - start) return []
  const id = String(record.readBigUInt64LE(8))
  // The reports are views into the record, not copies.
  return Array.from({ length: count }, (_, index) => ({
    id,
    report: record.subarray(start + index * size, start + (index + 1) * size),
  }))
}

/** Undefined for a report that does not concern the key. */
function reportFnState(preparsed: Buffer, report: Buffer): boolean | undefined {
  const source = [preparsed, report, report.length]
  const usages = new Uint16Array(LIMITS.usages)
  const count = Uint32Array.of(usages.length)
  // The list holds only the buttons that are on, so a released key shows by its absence.
  const hasButtons = HidP_GetUsages(...INPUT_SCOPE, usages, count, ...source) === HIDP_SUCCESS
  if (hasButtons && usages.subarray(0, count[0]).includes(FN_USAGE)) return true
  const value = new Uint32Array(1)
  if (HidP_GetUsageValue(...INPUT_SCOPE, FN_USAGE, value, ...source) === HIDP_SUCCESS)
    return value[0] !== 0
  // Readable buttons without the key mean that it is up. If neither buttons nor value could be
  // read, the report belongs to something else.
  return hasButtons ? false : undefined
}
