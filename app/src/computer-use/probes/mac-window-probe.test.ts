import { expect, test } from 'vitest'
import type { accessibility } from './mac-accessibility'
import { createMacWindowProbe } from './mac-window-probe'

/**
 * The numbers differ from the windows 6 and 7, because a reference also serves as its own type id
 * here.
 */
const [APPLICATION, LIST, TEXT, FLAG] = [1001, 1002, 1003, 1004]

/** An element is its window's number; 0 stands for one that cannot be read. Counts the references that are held. */
function openApplication() {
  const system = { windows: [6, 7], owner: 70, isTrusted: true, isElementValid: true, held: 0 }
  const hold = (ref: number | bigint) => {
    system.held++
    return ref
  }
  // The fake ignores the name reference passed to it and goes by the string created last, so the
  // probe must create each name just before using it.
  let attribute = ''
  const ax: typeof accessibility = {
    AXIsProcessTrusted: () => system.isTrusted,
    AXUIElementCreateApplication: () => hold(APPLICATION),
    AXUIElementSetMessagingTimeout: () => 0,
    // The write returns the offset after it, here 4, and `4 && 0` yields the status 0.
    AXUIElementGetPid: (_element, pid) => pid.writeInt32LE(system.owner) && 0,
    async AXUIElementCopyAttributeValue(_element, _name, value) {
      if (attribute === 'AXRole' && !system.isElementValid) return -25202
      return value.writeBigUInt64LE(BigInt(hold(attribute === 'AXWindows' ? LIST : FLAG))) && 0
    },
    _AXUIElementGetWindow: async (element, number) => number.writeUInt32LE(Number(element)) && 0,
    CFStringCreateWithCString(_allocator, name) {
      attribute = name
      return hold(TEXT)
    },
    CFRetain: hold,
    CFRelease: () => void system.held--,
    CFGetTypeID: Number,
    CFArrayGetTypeID: () => LIST,
    CFArrayGetCount: () => system.windows.length,
    // Lent without `hold`, as in the real array.
    CFArrayGetValueAtIndex: (_list, index) => system.windows[index]!,
    CFBooleanGetTypeID: () => FLAG,
    CFBooleanGetValue: () => false,
  }
  return { system, probe: createMacWindowProbe({ pid: 70, windowId: 7 }, ax) }
}

// Only the last row proves a closure: the element is invalid, the owner is still 70, and the list
// is fully readable without 7. In the third row the unreadable 0 might be window 7.
test.each([
  [{ isTrusted: false }, 'unknown'],
  [{ isElementValid: false }, 'unknown'],
  [{ isElementValid: false, windows: [6, 0] }, 'unknown'],
  [{ isElementValid: false, owner: 71 }, 'unknown'],
  [{ isElementValid: false, windows: [6] }, 'closed'],
])('after %j the window is %s, and all is released once', async (change, status) => {
  const { system, probe } = openApplication()
  expect(await probe.observe()).toEqual({ status: 'present', minimized: false, hidden: false })
  Object.assign(system, change)
  expect((await probe.observe()).status).toBe(status)
  const inFlight = probe.observe()
  probe.dispose()
  // Disposal must not pull references from under the running observation.
  expect(system.held).toBeGreaterThanOrEqual(2)
  await inFlight
  // A second disposal must release nothing more, or the count would fall below zero.
  probe.dispose()
  expect(system.held).toBe(0)
})
