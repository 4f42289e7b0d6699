/** What the Fn hold and the modifier holds share: a registration, and the state of every key of every keyboard. */
import { errorMessage } from '../../lib/coded-error'
import type { DeviceEvent, HidEvent, KeyState, MacHidInput } from './mac-hid'

const NO_PERMISSION = 'INPUT_MONITORING_REQUIRED'

export interface HeldKey extends KeyState {
  device: string
}

/** The decisions of one kind of hold. */
export interface HoldRules {
  /** A registration needs a keyboard with such a key, and fails with `missingReason` without one. */
  isEligible(key: KeyState): boolean
  missingReason: string
  /** Keys that are down when a device is first seen are no new press. */
  onDevice(keys: KeyState[]): void
  onRemoved(device: string, keys: KeyState[]): void
  /** After a key has changed or a device has gone. */
  onChange(): void
  onReset(): void
}

export function watchKeys(api: MacHidInput, rules: HoldRules) {
  const devices = new Map<string, Map<string, KeyState>>()
  /** There while registered. Events that were queued for an earlier registration are dropped. */
  let registration: { onPress(): void } | undefined
  let reason = 'HID_UNAVAILABLE'
  let disposed = false

  return {
    keysDown: () => allKeys().filter(key => key.down),
    press: () => registration?.onPress(),

    operations: {
      register,
      unregister: reset,
      isAvailable: () => !!registration && api.permissionGranted(),
      unavailableReason: () => (api.permissionGranted() ? reason : NO_PERMISSION),
      requestPermission: api.requestPermission,
      dispose() {
        disposed = true
        reset()
      },
    },
  }

  function register(onPress: () => void): boolean {
    if (disposed) return false
    reset()
    const own = { onPress }
    try {
      // On a later turn and in order: no window is made inside a native callback, and no release overtakes its press.
      const queue = (event: HidEvent) => setImmediate(() => registration === own && handle(event))
      api.open(queue).forEach(addDevice)
      if (!allKeys().some(rules.isEligible)) throw new Error(rules.missingReason)
    } catch (error) {
      const known = [NO_PERMISSION, rules.missingReason].find(code => code === errorMessage(error))
      giveUp(known)
      return false
    }
    registration = own
    reason = ''
    return true
  }

  function handle(event: HidEvent) {
    if (event.type === 'error') return giveUp()
    if (event.type === 'device') return addDevice(event)
    const keys = devices.get(event.id)
    if (!keys) return
    if (event.type === 'value') keys.set(event.value.key, event.value)
    else {
      devices.delete(event.id)
      rules.onRemoved(event.id, [...keys.values()])
    }
    rules.onChange()
  }

  function addDevice({ id, values }: DeviceEvent) {
    if (devices.has(id)) return
    devices.set(id, new Map(values.map(value => [value.key, value])))
    rules.onDevice(values)
  }

  function allKeys(): HeldKey[] {
    return [...devices].flatMap(([device, keys]) =>
      [...keys.values()].map(key => ({ ...key, device })),
    )
  }

  function giveUp(why = 'HID_UNAVAILABLE') {
    reason = why
    reset()
  }

  function reset() {
    registration = undefined
    api.close()
    devices.clear()
    rules.onReset()
  }
}
