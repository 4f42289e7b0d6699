/**
 * The read-only calls into macOS for the clipboard monitor and the fullscreen probe, with no decisions of their own.
 * What a function with Create or Copy in its name returns must be released: the probe runs twice a second for days.
 */
import { lazy } from '../../lib/lazy'
import { nativeFunction } from '../../lib/native-function'
import type { Rectangle } from '../../lib/rectangle'

const framework = (name: string) => `/System/Library/Frameworks/${name}.framework/${name}`
const APPKIT = framework('AppKit')
const COLOR_SYNC = framework('ColorSync')
const CORE_FOUNDATION = framework('CoreFoundation')
const CORE_GRAPHICS = framework('CoreGraphics')
const SKYLIGHT = '/System/Library/PrivateFrameworks/SkyLight.framework/SkyLight'
const OBJC = '/usr/lib/libobjc.A.dylib'

const WINDOW_KEYS = ['kCGWindowOwnerPID', 'kCGWindowLayer', 'kCGWindowBounds']
const kCGWindowListOptionOnScreenOnly = 1
const kCFStringEncodingUTF8 = 0x08000100
const kCFNumberSInt64Type = 4

/** A pointer; 0 is none. Tagged pointers are too large for a number. */
type Ref = number | bigint

/** Looked up through AppKit, whose loading registers the classes. */
const objc_getClass = bind(APPKIT, 'uintptr_t objc_getClass(const char *)')
const sel_registerName = bind(OBJC, 'uintptr_t sel_registerName(const char *)')
const sendForObject = messenger<Ref>('uintptr_t')
const sendForLong = messenger<number>('long')
const sendForInt = messenger<number>('int32_t')
const sendForBool = messenger<boolean>('bool')

const CFRelease = bind<void>(CORE_FOUNDATION, 'void CFRelease(uintptr_t)')
const CFArrayGetCount = bind<number>(CORE_FOUNDATION, 'long CFArrayGetCount(uintptr_t)')
const CFArrayGetValueAtIndex = bind(
  CORE_FOUNDATION,
  'uintptr_t CFArrayGetValueAtIndex(uintptr_t, long)',
)
const CFDictionaryGetValue = bind(
  CORE_FOUNDATION,
  'uintptr_t CFDictionaryGetValue(uintptr_t, uintptr_t)',
)
const CFNumberGetValue = bind<boolean>(
  CORE_FOUNDATION,
  'bool CFNumberGetValue(uintptr_t, long, void *)',
)
const CFStringCreateWithCString = bind(
  CORE_FOUNDATION,
  'uintptr_t CFStringCreateWithCString(uintptr_t, const char *, uint32_t)',
)
const CFUUIDCreateString = bind(
  CORE_FOUNDATION,
  'uintptr_t CFUUIDCreateString(uintptr_t, uintptr_t)',
)
const CGWindowListCopyWindowInfo = bind(
  CORE_GRAPHICS,
  'uintptr_t CGWindowListCopyWindowInfo(uint32_t, uint32_t)',
)
const CGRectMakeWithDictionaryRepresentation = bind<boolean>(
  CORE_GRAPHICS,
  'bool CGRectMakeWithDictionaryRepresentation(uintptr_t, void *)',
)
const CGDisplayCreateUUIDFromDisplayID = bind(
  COLOR_SYNC,
  'uintptr_t CGDisplayCreateUUIDFromDisplayID(uint32_t)',
)
const CGSMainConnectionID = bind<number>(SKYLIGHT, 'int32_t CGSMainConnectionID()')
const CGSManagedDisplayGetCurrentSpace = bind(
  SKYLIGHT,
  'uint64_t CGSManagedDisplayGetCurrentSpace(int32_t, uintptr_t)',
)
const CGSSpaceGetType = bind<number>(SKYLIGHT, 'int CGSSpaceGetType(int32_t, uint64_t)')

export interface WindowListEntry {
  ownerPid: number
  /** 0 for ordinary application windows. */
  layer: number
  bounds: Rectangle
}

/** The reader returns the general pasteboard's change count. */
export const createPasteboardSequenceReader = lazy(() => {
  const pasteboards = objc_getClass('NSPasteboard')
  if (!pasteboards) throw new Error('NSPasteboard unavailable')
  const pasteboard = sendForObject(pasteboards, 'generalPasteboard')
  if (!pasteboard) throw new Error('General pasteboard unavailable')
  return () => sendForLong(pasteboard, 'changeCount')
})

/** The reader returns 0 when no application is in front. */
export function createFrontmostPidReader() {
  const workspace = sendForObject(objc_getClass('NSWorkspace'), 'sharedWorkspace')
  if (!workspace) throw new Error('NSWorkspace unavailable')
  return () => {
    const application = sendForObject(workspace, 'frontmostApplication')
    return application ? sendForInt(application, 'processIdentifier') : 0
  }
}

/** Takes a window's native handle, which is its content view. */
export function isOnActiveSpace(handle: Buffer): boolean {
  const view = handle.readBigUInt64LE()
  const window = view && sendForObject(view, 'window')
  return !!window && sendForBool(window, 'isOnActiveSpace')
}

/** The reader returns the type of a display's current Space. */
export function createActiveSpaceTypeReader() {
  const connection = CGSMainConnectionID()
  return (displayId: number): number | undefined =>
    withOwned(CGDisplayCreateUUIDFromDisplayID(displayId), uuid =>
      withOwned(CFUUIDCreateString(0, uuid), name => {
        const space = CGSManagedDisplayGetCurrentSpace(connection, name)
        return space ? CGSSpaceGetType(connection, space) : undefined
      }),
    )
}

export function createWindowListReader() {
  const keys = WINDOW_KEYS.map(key => CFStringCreateWithCString(0, key, kCFStringEncodingUTF8))
  const integer = new BigInt64Array(1)
  const rect = new Float64Array(4)
  if (!keys.every(Boolean)) {
    dispose()
    throw new Error('CoreGraphics window keys unavailable')
  }
  return { read, dispose }

  /** The windows on the screen, from front to back. */
  function read(): WindowListEntry[] {
    const entries = withOwned(
      CGWindowListCopyWindowInfo(kCGWindowListOptionOnScreenOnly, 0),
      list =>
        Array.from({ length: CFArrayGetCount(list) }, (_, index) =>
          entryOf(CFArrayGetValueAtIndex(list, index)),
        ),
    )
    if (!entries) throw new Error('CoreGraphics window list unavailable')
    return entries.filter(entry => entry !== undefined)
  }

  function entryOf(window: Ref): WindowListEntry | undefined {
    const [owner, level, frame] = keys.map(key => window && CFDictionaryGetValue(window, key))
    const [ownerPid, layer] = [integerOf(owner), integerOf(level)]
    if (ownerPid === undefined || layer === undefined) return
    if (!frame || !CGRectMakeWithDictionaryRepresentation(frame, rect)) return
    const [x = 0, y = 0, width = 0, height = 0] = rect
    return { ownerPid, layer, bounds: { x, y, width, height } }
  }

  function integerOf(number: Ref | undefined): number | undefined {
    return number && CFNumberGetValue(number, kCFNumberSInt64Type, integer)
      ? Number(integer[0])
      : undefined
  }

  function dispose() {
    for (const key of keys.splice(0)) if (key) CFRelease(key)
  }
}

/** Releases the object after its use. Undefined when there is none. */
function withOwned<Value>(object: Ref, use: (object: Ref) => Value): Value | undefined {
  if (!object) return
  try {
    return use(object)
  } finally {
    CFRelease(object)
  }
}

/** `objc_msgSend` has to be declared once for each type of result. */
function messenger<Result>(type: string) {
  const send = bind<Result>(OBJC, `${type} objc_msgSend(uintptr_t, uintptr_t)`)
  return (receiver: Ref, selector: string) => send(receiver, sel_registerName(selector))
}

function bind<Result = Ref>(library: string, declaration: string) {
  const call = nativeFunction<unknown[], Result>(declaration)
  return (...args: unknown[]) => call(library, ...args)
}
