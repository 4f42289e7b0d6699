/** The accessibility interface, over the played desktop's other windows. */
import { findOtherWindow, readOtherWindows, readPermissions } from '../../other-windows.ts'
import { objectAt, ownedPointerTo, pointerTo } from '../objects.ts'

const INVALID_ELEMENT = -25202
const ATTRIBUTE_UNSUPPORTED = -25205

/** An application's element has no window. */
type Element = { pid: number; windowId?: number }

export const AXIsProcessTrusted = () => readPermissions().accessibility
export const AXUIElementCreateApplication = (pid: number) => ownedPointerTo({ pid })
export const AXUIElementSetMessagingTimeout = () => 0

export function AXUIElementGetPid(element: number, pid: Buffer) {
  pid.writeInt32LE(objectAt<Element>(element).pid)
  return 0
}

export function _AXUIElementGetWindow(element: number, id: Buffer) {
  // For an application's element this writes 0 and still reports success.
  id.writeUInt32LE(objectAt<Element>(element).windowId ?? 0)
  return 0
}

export function AXUIElementCopyAttributeValue(element: number, attribute: number, value: Buffer) {
  const { pid, windowId } = objectAt<Element>(element)
  const window = windowId ? findOtherWindow(windowId) : undefined
  // An element can outlive its window, so the window is looked up at each call. An application's
  // element has no window to lose and passes.
  if (windowId && !window) return INVALID_ELEMENT
  // Functions, not values, so that only the requested attribute creates an owned object. The
  // others would otherwise count as retained with nobody to release them.
  const copy = {
    AXRole: () => ownedPointerTo(window ? 'AXWindow' : 'AXApplication'),
    AXMinimized: () => ownedPointerTo(window?.state === 'minimized'),
    AXHidden: () => ownedPointerTo(false),
    AXWindows() {
      const own = readOtherWindows().filter(other => other.pid === pid)
      const elements = own.map(({ id }) => pointerTo({ pid, windowId: id }))
      // The elements are also the array's parts, so they are freed with it. A caller that needs
      // one for longer must retain it first.
      return ownedPointerTo(elements, elements)
    },
  }[objectAt<string>(attribute)]
  if (!copy) return ATTRIBUTE_UNSUPPORTED
  // Written on success only; the caller then owns the object behind the pointer.
  value.writeBigUInt64LE(BigInt(copy()))
  return 0
}
