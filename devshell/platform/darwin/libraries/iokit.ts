/** The keyboards of the played Mac, as a HID manager sees them. At first there is one, Apple's. */
import { callBack } from '../../callbacks.ts'
import { objectAt, ownedPointerTo, pointerTo } from '../objects.ts'

export { countCallbacks } from '../../callbacks.ts'

const FN = { UsagePage: 0xff, Usage: 3 }
const BUTTON = 2
/**
 * The bitwise operation makes it a signed 32-bit number, -536870175, as a function returning a C
 * int delivers it.
 */
const NOT_READABLE = 0xe00002e1 | 0

/** A usage of the keyboard page, or Fn. */
type Key = number | 'Fn'

interface Element {
  UsagePage: number
  Usage: number
  device: number
  cookie: number
  /** Undefined while it can't be read. */
  value: number | undefined
}

interface Manager {
  /**
   * An element is reported if it has all the properties of at least one rule. With no rules, no
   * value is reported.
   */
  valueRules: Record<string, number>[]
  callbacks: Partial<Record<'value' | 'device' | 'removal', bigint>>
  isOpen?: boolean
}

/** The elements of each device. */
export const keyboards = new Map<number, Map<Key, number>>()
const scheduled = new Set<Manager>()

// Has to come after the two collections above, which it uses as the module loads.
plugIn()

/** For tests. Returns the device. */
export function plugIn({ hasFn = true, unreadable = [] as Key[] } = {}): number {
  const device = pointerTo('keyboard')
  // Usages 0 to 0xe7, the last being the right Meta key. Index, usage and cookie coincide, and Fn
  // follows with cookie 232.
  const keys: Key[] = Array.from({ length: 0xe8 }, (_, usage) => usage)
  if (hasFn) keys.push('Fn')
  const elements = keys.map((key, cookie): [Key, number] => {
    const usage = key === 'Fn' ? FN : { UsagePage: 7, Usage: key }
    return [
      key,
      pointerTo({ ...usage, device, cookie, value: unreadable.includes(key) ? undefined : 0 }),
    ]
  })
  // Entered before the report, so that a callback can already ask for the device's elements.
  keyboards.set(device, new Map(elements))
  for (const manager of scheduled) report(manager, 'device', device)
  return device
}

/** For tests. */
export function unplugAll() {
  for (const device of keyboards.keys()) {
    // Removed before the report, so a callback that copies the devices no longer finds this one.
    // Its objects are not freed and can still be read.
    keyboards.delete(device)
    for (const manager of scheduled) report(manager, 'removal', device)
  }
}

/** For tests and the viewer: on the keyboard that was plugged in last. */
export function setKey(key: Key, isDown: boolean) {
  // Throws when no keyboard is plugged in, or when the last one lacks the key, such as Fn after
  // hasFn: false.
  const pointer = [...keyboards.values()].at(-1)!.get(key)!
  const element = objectAt<Element & Record<string, unknown>>(pointer)
  // This also makes an unreadable element readable from now on.
  element.value = Number(isDown)
  // The rule { UsagePage: 7 } matches the A key, usage 4 on page 7, but not Fn, which is on page
  // 0xff. Setting the same state twice reports it twice.
  for (const manager of scheduled)
    if (manager.valueRules.some(rule => Object.keys(rule).every(key => rule[key] === element[key])))
      report(manager, 'value', currentValue(pointer))
}

export const IOHIDManagerCreate = () => ownedPointerTo({ valueRules: [], callbacks: {} })
export const IOHIDManagerSetDeviceMatchingMultiple = (_: number, list: number) =>
  void objectAt(list)
export const IOHIDManagerRegisterInputValueCallback = callbackSetter('value')
export const IOHIDManagerRegisterDeviceMatchingCallback = callbackSetter('device')
export const IOHIDManagerRegisterDeviceRemovalCallback = callbackSetter('removal')
export const IOHIDManagerOpen = openSetter(true)
export const IOHIDManagerClose = openSetter(false)
/**
 * Without keyboards the result is 0, which must not be released. Otherwise the caller owns the
 * array but not the devices, which survive its release.
 */
export const IOHIDManagerCopyDevices = () => keyboards.size && ownedPointerTo([...keyboards.keys()])

export function IOHIDManagerSetInputValueMatchingMultiple(manager: number, list: number) {
  objectAt<Manager>(manager).valueRules = objectAt(list)
}

/** The run loop then reports the devices that are there once more. */
export function IOHIDManagerScheduleWithRunLoop(pointer: number, _loop: number, mode: number) {
  const manager = objectAt<Manager>(pointer)
  // Throws if the mode is not a live object.
  objectAt(mode)
  scheduled.add(manager)
  // Deferred, so no callback runs inside this call, and a manager opened later in the same turn
  // still hears of the devices. One unscheduled by then hears nothing.
  setImmediate(() => {
    if (scheduled.has(manager))
      for (const device of keyboards.keys()) report(manager, 'device', device)
  })
}

export const IOHIDManagerUnscheduleFromRunLoop = (manager: number) =>
  void scheduled.delete(objectAt(manager))

export const IOHIDDeviceCopyMatchingElements = (device: number | bigint) =>
  ownedPointerTo([...keyboards.get(Number(device))!.values()])

export function IOHIDDeviceGetValue(_device: number, element: number, value: BigUint64Array) {
  // The output stays untouched here, so the caller must check the result before using it.
  if (objectAt<Element>(element).value === undefined) return NOT_READABLE
  value[0] = BigInt(currentValue(element))
  return 0
}

export const IOHIDValueGetElement = (value: number) => objectAt<number[]>(value)[0]
export const IOHIDValueGetIntegerValue = (value: number) => objectAt<number[]>(value)[1]
export const IOHIDElementGetDevice = (element: number) => objectAt<Element>(element).device
export const IOHIDElementGetUsagePage = (element: number) => objectAt<Element>(element).UsagePage
export const IOHIDElementGetUsage = (element: number) => objectAt<Element>(element).Usage
export const IOHIDElementGetCookie = (element: number) => objectAt<Element>(element).cookie
export const IOHIDElementGetType = () => BUTTON

function currentValue(element: number) {
  // A snapshot of element and state: a value already handed out does not change when the key does.
  return pointerTo([element, objectAt<Element>(element).value])
}

function report({ callbacks, isOpen }: Manager, kind: keyof Manager['callbacks'], object: number) {
  // The zeros fill the context, result and sender of a HID callback. A closed manager misses the
  // event for good, as nothing is queued.
  if (isOpen && callbacks[kind]) callBack(callbacks[kind], 0, 0, 0, object)
}

function callbackSetter(kind: keyof Manager['callbacks']) {
  return (manager: number, callback: bigint) => {
    // A null callback ends the reports of this kind, since report skips it.
    objectAt<Manager>(manager).callbacks[kind] = callback
  }
}

function openSetter(isOpen: boolean) {
  return (manager: number, options: number) => {
    if (options !== 0) throw new Error('not available in devshell: seizing a keyboard')
    // Closing keeps the rules, callbacks and scheduling, so opening again is enough to resume
    // reports.
    objectAt<Manager>(manager).isOpen = isOpen
    return 0
  }
}
