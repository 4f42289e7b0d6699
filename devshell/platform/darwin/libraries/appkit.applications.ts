/** AppKit's running applications: those that own one of the played desktop's other windows. */
import { findOtherProcess, type OtherWindow, readOtherWindows } from '../../other-windows.ts'
import { defineClass, pointerTo } from '../objects.ts'

/**
 * Takes the place of an NSString, whose characters the caller gets by sending it UTF8String.
 */
const text = (value: string) => pointerTo({ UTF8String: () => value })

const application = ({ pid, executable, startedAt }: OtherWindow) =>
  pointerTo({
    processIdentifier: () => pid,
    bundleIdentifier: () => text('test.orvodesk.other'),
    bundleURL: () => pointerTo({ path: () => text(executable) }),
    launchDate: () => pointerTo({ timeIntervalSince1970: () => startedAt }),
    isTerminated: () => false,
    // Read anew at each call, unlike the fields taken from the window above, so a kept object
    // follows changes of the frontmost window, the last in the list.
    isActive: () => readOtherWindows().at(-1)?.pid === pid,
  })

defineClass('NSRunningApplication', {
  'runningApplicationWithProcessIdentifier:'(pid: number) {
    const owner = findOtherProcess(pid)
    return owner ? application(owner) : 0
  },
})
