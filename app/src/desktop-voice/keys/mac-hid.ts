/**
 * The physical keys of a Mac, through one IOKit HID manager that never seizes a keyboard. Only copies of key states
 * leave this module, and an ordinary key is not named. An `open` can fail every few seconds for days: it leaks nothing.
 */
import koffi from 'koffi'
import { lazy } from '../../lib/lazy'
import { callbackType, functionsOf, macFramework, type Ref } from './native-calls'

/** Apple's own usage. The Fn flag of key events would not do: another application's event tap can remove it. */
const FN_PAGE = 0xff
const FN_USAGE = 3
const KEYBOARD_PAGE = 7
/**
 * IOKit numbers the input types of elements lowest, so this limit in `stateOf` leaves out outputs,
 * features and collections.
 */
const LAST_INPUT_TYPE = 4

/** The keys that Fn changes: modifiers, F1 to F20, navigation, the keypad, Help. */
const BLOCKING_USAGES = [
  ...range(0xe0, 0xe7),
  ...range(0x3a, 0x45),
  ...range(0x68, 0x6f),
  ...range(0x49, 0x63),
  0x67,
  0x75,
]
/**
 * Usages 0 to 3 of the keyboard page report no key or an error such as roll-over, so the keys
 * start at 4.
 */
const ALL_KEY_USAGES = range(4, 0xe7)
/** From usage 0xE0 on: the left keys, then the right ones. */
const MODIFIER_NAMES = ['Control', 'Shift', 'Alt', 'Super', 'Control', 'Shift', 'Alt', 'Super']

/**
 * A device needs to match one of these rules, but all the fields within that rule.
 */
const DEVICE_RULES: Rule[] = [
  { DeviceUsagePage: 1, DeviceUsage: 6 },
  { DeviceUsagePage: FN_PAGE, VendorID: 0x05ac },
]

/**
 * The preflight call only looks the permission up, while the request may show the system's prompt.
 */
const graphics = functionsOf(macFramework('CoreGraphics'))
const CGPreflightListenEventAccess = graphics<boolean>('bool CGPreflightListenEventAccess()')
const CGRequestListenEventAccess = graphics<boolean>('bool CGRequestListenEventAccess()')

const foundation = functionsOf(macFramework('CoreFoundation'))
const CFRelease = foundation<void>('void CFRelease(uintptr_t)')
const CFRunLoopGetMain = foundation<Ref>('uintptr_t CFRunLoopGetMain()')
const CFSetGetCount = foundation('long CFSetGetCount(uintptr_t)')
const CFSetGetValues = foundation<void>('void CFSetGetValues(uintptr_t, void *)')
const CFArrayGetCount = foundation('long CFArrayGetCount(uintptr_t)')
const CFArrayGetValueAtIndex = foundation<Ref>('uintptr_t CFArrayGetValueAtIndex(uintptr_t, long)')
const CFDataCreate = foundation<Ref>('uintptr_t CFDataCreate(uintptr_t, void *, long)')
const CFPropertyListCreateWithData = foundation<Ref>(
  'uintptr_t CFPropertyListCreateWithData(uintptr_t, uintptr_t, unsigned long, void *, void *)',
)
/**
 * The symbol is a variable that holds a reference, so its content is read, not its address.
 */
const defaultRunLoopMode = lazy<Ref>(() =>
  koffi.decode(
    koffi.load(macFramework('CoreFoundation')).symbol('kCFRunLoopDefaultMode'),
    'uintptr_t',
  ),
)

const iokit = functionsOf(macFramework('IOKit'))
const ofManager = (name: string, rest: string) => iokit<void>(`void ${name}(uintptr_t, ${rest})`)
const IOHIDManagerCreate = iokit<Ref>('uintptr_t IOHIDManagerCreate(uintptr_t, uint32_t)')
const IOHIDManagerOpen = iokit('int32_t IOHIDManagerOpen(uintptr_t, uint32_t)')
const IOHIDManagerClose = iokit('int32_t IOHIDManagerClose(uintptr_t, uint32_t)')
const IOHIDManagerCopyDevices = iokit<Ref>('uintptr_t IOHIDManagerCopyDevices(uintptr_t)')
const matchDevices = ofManager('IOHIDManagerSetDeviceMatchingMultiple', 'uintptr_t')
const matchValues = ofManager('IOHIDManagerSetInputValueMatchingMultiple', 'uintptr_t')
const onValue = ofManager('IOHIDManagerRegisterInputValueCallback', 'void *, void *')
const onDevice = ofManager('IOHIDManagerRegisterDeviceMatchingCallback', 'void *, void *')
const onRemoval = ofManager('IOHIDManagerRegisterDeviceRemovalCallback', 'void *, void *')
const schedule = ofManager('IOHIDManagerScheduleWithRunLoop', 'uintptr_t, uintptr_t')
const unschedule = ofManager('IOHIDManagerUnscheduleFromRunLoop', 'uintptr_t, uintptr_t')
const IOHIDDeviceCopyMatchingElements = iokit<Ref>(
  'uintptr_t IOHIDDeviceCopyMatchingElements(uintptr_t, uintptr_t, uint32_t)',
)
const IOHIDDeviceGetValue = iokit('int32_t IOHIDDeviceGetValue(uintptr_t, uintptr_t, void *)')
const IOHIDValueGetElement = iokit<Ref>('uintptr_t IOHIDValueGetElement(uintptr_t)')
const IOHIDValueGetIntegerValue = iokit('long IOHIDValueGetIntegerValue(uintptr_t)')
const IOHIDElementGetDevice = iokit<Ref>('uintptr_t IOHIDElementGetDevice(uintptr_t)')
const IOHIDElementGetUsagePage = iokit('uint32_t IOHIDElementGetUsagePage(uintptr_t)')
const IOHIDElementGetUsage = iokit('uint32_t IOHIDElementGetUsage(uintptr_t)')
const IOHIDElementGetType = iokit('uint32_t IOHIDElementGetType(uintptr_t)')
const IOHIDElementGetCookie = iokit('uint32_t IOHIDElementGetCookie(uintptr_t)')

/** Context, result, sender, and the value or the device. */
const newCallback = callbackType('void', ['uintptr_t', 'int32_t', 'uintptr_t', 'uintptr_t'])

/**
 * Names of HID properties with the integers they must equal. `matchingList` makes a native
 * dictionary of each rule.
 */
type Rule = Record<string, number>

export interface KeyState {
  /** Unique within its device. */
  key: string
  /**
   * Set in both modes, unlike `shortcut`, so Fn can be recognized without observing the whole
   * keyboard.
   */
  fn: boolean
  down: boolean
  /** The name of Fn or of a modifier, when all keys are observed. */
  shortcut?: string
}

export interface DeviceEvent {
  type: 'device'
  id: string
  /**
   * The state of each watched key when the device was seen, including the keys that are up.
   */
  values: KeyState[]
}

/**
 * A "device" event may name a device that `open` has already returned, so a listener has to ignore
 * ids it knows.
 */
export type HidEvent =
  | DeviceEvent
  | { type: 'removed'; id: string }
  | { type: 'value'; id: string; value: KeyState }
  | { type: 'error' }

export type MacHidInput = ReturnType<typeof createMacHidInput>

/** Without `observeKeyboard`, ordinary typing causes no events at all. */
export function createMacHidInput({ observeKeyboard = false } = {}) {
  // Two filters work together. `keyRules` tells IOKit which values to deliver, and `keptUsages`
  // sorts out elements in `stateOf`, which also sees the unfiltered elements of a snapshot. By
  // default there are 57 blocking usages, so 57 key rules and one for Fn.
  const keptUsages = observeKeyboard ? ALL_KEY_USAGES : BLOCKING_USAGES
  const keyRules: Rule[] = observeKeyboard
    ? [{ UsagePage: KEYBOARD_PAGE }]
    : BLOCKING_USAGES.map(Usage => ({ UsagePage: KEYBOARD_PAGE, Usage }))
  // Koffi keeps a registered callback until it is unregistered, so each one made by `open` is
  // remembered here for `close`.
  const callbacks: bigint[] = []
  let manager: Ref = 0
  let isScheduled = false
  let listener: ((event: HidEvent) => void) | undefined

  return {
    permissionGranted: () => CGPreflightListenEventAccess(),
    requestPermission: () => CGRequestListenEventAccess(),
    open,
    close,
  }

  /** Returns the devices that are there. The message of what it throws is the reason's code. */
  function open(onEvent: (event: HidEvent) => void): DeviceEvent[] {
    // Ends an earlier session first, so that its manager and callbacks aren't lost when the
    // variables are overwritten.
    close()
    if (!CGPreflightListenEventAccess()) throw new Error('INPUT_MONITORING_REQUIRED')
    try {
      manager = required(IOHIDManagerCreate(0, 0))
      withOwned(matchingList(DEVICE_RULES), list => matchDevices(manager, list))
      const valueRules = [{ UsagePage: FN_PAGE, Usage: FN_USAGE }, ...keyRules]
      withOwned(matchingList(valueRules), list => matchValues(manager, list))
      listener = onEvent
      onValue(manager, reporting(valueEvent), null)
      onDevice(manager, reporting(snapshot), null)
      onRemoval(manager, reporting(removalEvent), null)
      // The matching rules and callbacks are in place before the manager opens, and events begin
      // to flow only once it is scheduled on the run loop below.
      if (IOHIDManagerOpen(manager, 0) !== 0) throw new Error('HID_UNAVAILABLE')
      // The main run loop delivers the callbacks on the main thread, where JavaScript runs in
      // Electron's main process.
      schedule(manager, CFRunLoopGetMain(), defaultRunLoopMode())
      // Kept apart from `manager`, because `open` can fail while a manager exists that was never
      // scheduled, and `close` has to tell the two states apart.
      isScheduled = true
      const devices = IOHIDManagerCopyDevices(manager)
      // No set means no devices, which is no failure here. A device whose elements can't be listed
      // makes the whole `open` fail.
      return devices ? withOwned(devices, set => membersOf(set).map(snapshot)) : []
    } catch (error) {
      // Frees whatever had been made up to the failure, then passes the error on with its code.
      close()
      throw error
    }
  }

  function close() {
    // The order matters: without a listener a late callback does nothing, then the manager is
    // stopped and released, and only then are the callbacks freed that it could have called. Each
    // step checks its own state, so closing twice, or after half an `open`, does no harm.
    listener = undefined
    if (isScheduled) unschedule(manager, CFRunLoopGetMain(), defaultRunLoopMode())
    if (manager) withOwned(manager, () => IOHIDManagerClose(manager, 0))
    isScheduled = false
    manager = 0
    for (const callback of callbacks.splice(0)) koffi.unregister(callback)
  }

  /** A native callback, out of which no exception escapes. */
  function reporting(toEvent: (object: Ref) => HidEvent | undefined): bigint {
    const callback = newCallback((_context, result, _sender, object) => {
      if (!listener) return
      try {
        // A result other than zero is IOKit's error code, and the object is then not looked at. An
        // exception from the listener itself also ends up as an "error" event.
        const event = result ? ({ type: 'error' } as const) : toEvent(object!)
        if (event) listener(event)
      } catch {
        listener({ type: 'error' })
      }
    })
    callbacks.push(callback)
    return callback
  }

  function valueEvent(hidValue: Ref): HidEvent | undefined {
    const element = IOHIDValueGetElement(hidValue)
    // The value is read through a function, so that `stateOf` can reject an element before its
    // value is touched. Anything but 0 counts as down.
    const value = stateOf(element, () => IOHIDValueGetIntegerValue(hidValue) !== 0)
    return value && { type: 'value', id: String(IOHIDElementGetDevice(element)), value }
  }

  function snapshot(device: Ref): DeviceEvent {
    const all = required(IOHIDDeviceCopyMatchingElements(device, 0, 0), 'FN_DEVICE_UNAVAILABLE')
    // The array is owned and released, but its elements are only borrowed, so their states are
    // copied out before that. An empty array gives range(0, -1), which is an empty list.
    const values = withOwned(all, () =>
      range(0, CFArrayGetCount(all) - 1)
        .map(index => CFArrayGetValueAtIndex(all, index))
        .flatMap(element => stateOf(element, () => isDownNow(device, element)) ?? []),
    )
    // String gives the same digits for a number and a bigint, so an id from the copied set equals
    // the one that a callback reports for that device.
    return { type: 'device', id: String(device), values }
  }

  /** Undefined for an element that is not watched. */
  function stateOf(element: Ref, isDown: () => boolean): KeyState | undefined {
    const page = IOHIDElementGetUsagePage(element)
    const usage = IOHIDElementGetUsage(element)
    const fn = page === FN_PAGE && usage === FN_USAGE
    const isKept = fn || (page === KEYBOARD_PAGE && keptUsages.includes(usage))
    if (!isKept || IOHIDElementGetType(element) > LAST_INPUT_TYPE) return
    const state = { key: String(IOHIDElementGetCookie(element)), fn, down: isDown() }
    // Usage 0xE2 gives index 2 and 0xE6 gives index 6, both "Alt". An ordinary key such as usage 4
    // gives index -220 and so stays undefined.
    return observeKeyboard
      ? { ...state, shortcut: fn ? 'Fn' : MODIFIER_NAMES[usage - 0xe0] }
      : state
  }
}

function removalEvent(device: Ref): HidEvent {
  return { type: 'removed', id: String(device) }
}

/** A key that can't be read counts as down, so that it can't start a recording. */
function isDownNow(device: Ref, element: Ref): boolean {
  // Room for the one reference that IOKit writes. It is borrowed, so it isn't released.
  const value = new BigUint64Array(1)
  if (IOHIDDeviceGetValue(device, element, value) !== 0 || !value[0]) return true
  return IOHIDValueGetIntegerValue(value[0]) !== 0
}

/** The caller releases the list. */
function matchingList(rules: Rule[]): Ref {
  // A rule such as { UsagePage: 7, Usage: 0x3a } becomes a dictionary with the integers 7 and 58,
  // and CoreFoundation parses the text into the native array.
  const dictionaries = rules.map(rule => {
    const pairs = Object.entries(rule).map(([key, n]) => `<key>${key}</key><integer>${n}</integer>`)
    return `<dict>${pairs.join('')}</dict>`
  })
  const xml = Buffer.from(
    `<?xml version="1.0" encoding="UTF-8"?><plist version="1.0"><array>${dictionaries.join('')}</array></plist>`,
  )
  return withOwned(required(CFDataCreate(0, xml, xml.length)), data =>
    required(CFPropertyListCreateWithData(0, data, 0, null, null)),
  )
}

function membersOf(set: Ref): bigint[] {
  // The references stay valid only while the set is held, so they are used inside its `withOwned`.
  const members = new BigUint64Array(CFSetGetCount(set))
  if (members.length > 0) CFSetGetValues(set, members)
  return [...members]
}

/**
 * Releases the object exactly once, even when `use` throws. CFRelease crashes on null, so callers
 * check the reference first, and nothing that still needs the object may be returned.
 */
function withOwned<Value>(object: Ref, use: (object: Ref) => Value): Value {
  try {
    return use(object)
  } finally {
    CFRelease(object)
  }
}

function required(object: Ref, reason = 'HID_UNAVAILABLE'): Ref {
  if (!object) throw new Error(reason)
  return object
}

/**
 * Both ends are included: range(0xe0, 0xe7) has 8 numbers.
 */
function range(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index)
}
