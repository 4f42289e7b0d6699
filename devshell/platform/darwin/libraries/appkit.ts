/** AppKit's pasteboard and workspace. Further classes go into files named appkit.SUBJECT.ts. */
import { clipboardSequence } from '../../../desktop/clipboard.ts'
import { readOtherWindows } from '../../other-windows.ts'
import { defineClass, pointerTo } from '../objects.ts'

/** A framework also resolves the symbols of the libraries that it links. */
export { objc_getClass } from './objc.ts'

const pasteboard = pointerTo({ changeCount: clipboardSequence })
const frontmost = pointerTo({
  processIdentifier: () => readOtherWindows().at(-1)?.pid ?? process.pid,
})
const workspace = pointerTo({ frontmostApplication: () => frontmost })

defineClass('NSPasteboard', { generalPasteboard: () => pasteboard })
defineClass('NSWorkspace', { sharedWorkspace: () => workspace })
