/** Electron reports only the press of a global shortcut. Carbon's hot-key events give its release, without any permission. */
import koffi from 'koffi'
import { callbackType, functionsOf, macFramework, type Ref } from './native-calls'

const kEventClassKeyboard = 0x6b657962
const kEventHotKeyPressed = 5
const kEventHotKeyReleased = 6
const kEventParamDirectObject = 0x2d2d2d2d
const typeEventHotKeyID = 0x686b6964
const noErr = 0
const eventNotHandledErr = -9874

const carbon = functionsOf(macFramework('Carbon'))
const GetEventDispatcherTarget = carbon<Ref>('uintptr_t GetEventDispatcherTarget()')
const GetEventKind = carbon('uint32_t GetEventKind(uintptr_t)')
const GetEventParameter = carbon(
  'int32_t GetEventParameter(uintptr_t, uint32_t, uint32_t, void *, unsigned long, void *, void *)',
)
const InstallEventHandler = carbon(
  'int32_t InstallEventHandler(uintptr_t, void *, unsigned long, void *, void *, void *)',
)
const RemoveEventHandler = carbon('int32_t RemoveEventHandler(uintptr_t)')

/** The next handler, the event, and user data. */
const newHandler = callbackType('int32_t', ['uintptr_t', 'uintptr_t', 'uintptr_t'])

/** `onRelease` runs inside Carbon's dispatch, and may only queue work. */
export function createHotKeyWatch(onRelease: () => void) {
  /** The last press that no trigger has claimed yet. */
  let pressed: { key: string; isDown: boolean } | undefined
  let heldKey: string | undefined
  let installed: { handler: bigint; callback: bigint } | undefined

  return {
    isDown: () => heldKey !== undefined,

    /** On the dispatcher, not the application: Electron replaces its handler there whenever no shortcut is left. */
    install() {
      if (installed) return
      const target = GetEventDispatcherTarget()
      const kinds = [kEventHotKeyPressed, kEventHotKeyReleased]
      const types = Uint32Array.from(kinds.flatMap(kind => [kEventClassKeyboard, kind]))
      const handler = new BigUint64Array(1)
      const callback = newHandler((_next, event) => handle(event!))
      if (InstallEventHandler(target, callback, kinds.length, types, null, handler) !== noErr) {
        koffi.unregister(callback)
        throw new Error('VOICE_NATIVE_UNAVAILABLE')
      }
      installed = { handler: handler[0]!, callback }
    },

    /** Ties a shortcut's trigger to the hot key that was pressed last. False when none was. */
    claimPress(): boolean {
      if (!pressed) return false
      heldKey = pressed.isDown ? pressed.key : undefined
      pressed = undefined
      if (!heldKey) onRelease()
      return true
    },

    dispose() {
      pressed = heldKey = undefined
      if (!installed) return
      RemoveEventHandler(installed.handler)
      koffi.unregister(installed.callback)
      installed = undefined
    },
  }

  /** Only the release of the held key is consumed. */
  function handle(event: Ref): number {
    try {
      const key = hotKeyOf(event)
      const kind = key && GetEventKind(event)
      if (key && kind === kEventHotKeyPressed) pressed = { key, isDown: true }
      if (kind !== kEventHotKeyReleased) return eventNotHandledErr
      if (pressed && pressed.key === key) pressed.isDown = false
      if (heldKey !== key) return eventNotHandledErr
      heldKey = undefined
      onRelease()
      return noErr
    } catch {
      return eventNotHandledErr // nothing may escape into Carbon
    }
  }
}

function hotKeyOf(event: Ref): string | undefined {
  const identity = new Uint32Array(2) // EventHotKeyID
  const parameter = [kEventParamDirectObject, typeEventHotKeyID]
  const status = GetEventParameter(event, ...parameter, null, identity.byteLength, null, identity)
  return status === noErr ? identity.join(':') : undefined
}
