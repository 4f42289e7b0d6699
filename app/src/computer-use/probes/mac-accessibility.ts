/** The C boundary to the accessibility interface of macOS, and nothing else. A reference is an integer; 0 is none. */
import { nativeFunction, nativeFunctionOnWorker } from '../../lib/native-function'

const SERVICES = '/System/Library/Frameworks/ApplicationServices.framework/ApplicationServices'
const FOUNDATION = '/System/Library/Frameworks/CoreFoundation.framework/CoreFoundation'

/**
 * Both forms occur because a pointer-sized integer can exceed 2 ** 53 - 1, beyond which a `number`
 * is no longer exact. Test for none by truthiness, since `0` and `0n` are both falsy but not
 * strictly equal.
 */
export type Ref = number | bigint

/**
 * The type arguments are not checked against the C declaration in the string, so the two have to
 * be changed together.
 */
const services = <Arguments extends unknown[], Result>(declaration: string) =>
  bindTo(SERVICES, nativeFunction<Arguments, Result>(declaration))
const foundation = <Arguments extends unknown[], Result>(declaration: string) =>
  bindTo(FOUNDATION, nativeFunction<Arguments, Result>(declaration))
/** These wait for the other application, which may hang. */
const blocking = <Arguments extends unknown[]>(declaration: string) =>
  bindTo(SERVICES, nativeFunctionOnWorker<Arguments, number>(declaration))

/**
 * Ownership follows the Core Foundation naming rule: what a function with Create or Copy in its
 * name hands out must be given back once with `CFRelease`. `CFArrayGetValueAtIndex` only lends its
 * element, which needs a `CFRetain` to outlive the array. The AX functions with a `Buffer` write
 * their answer there and return a status, where 0 is success: a pid and a window number take 4
 * bytes, a copied attribute value takes 8.
 */
export const accessibility = {
  AXIsProcessTrusted: services<[], boolean>('bool AXIsProcessTrusted()'),
  AXUIElementCreateApplication: services<[number], Ref>(
    'uintptr_t AXUIElementCreateApplication(int32_t)',
  ),
  AXUIElementSetMessagingTimeout: services<[Ref, number], number>(
    'int32_t AXUIElementSetMessagingTimeout(uintptr_t, float)',
  ),
  AXUIElementGetPid: services<[Ref, Buffer], number>(
    'int32_t AXUIElementGetPid(uintptr_t, void *)',
  ),
  AXUIElementCopyAttributeValue: blocking<[Ref, Ref, Buffer]>(
    'int32_t AXUIElementCopyAttributeValue(uintptr_t, uintptr_t, void *)',
  ),
  _AXUIElementGetWindow: blocking<[Ref, Buffer]>(
    'int32_t _AXUIElementGetWindow(uintptr_t, void *)',
  ),
  CFStringCreateWithCString: foundation<[0, string, number], Ref>(
    'uintptr_t CFStringCreateWithCString(uintptr_t, const char *, uint32_t)',
  ),
  CFRetain: foundation<[Ref], Ref>('uintptr_t CFRetain(uintptr_t)'),
  CFRelease: foundation<[Ref], void>('void CFRelease(uintptr_t)'),
  CFGetTypeID: foundation<[Ref], Ref>('uintptr_t CFGetTypeID(uintptr_t)'),
  CFArrayGetTypeID: foundation<[], Ref>('uintptr_t CFArrayGetTypeID()'),
  CFArrayGetCount: foundation<[Ref], number>('intptr_t CFArrayGetCount(uintptr_t)'),
  CFArrayGetValueAtIndex: foundation<[Ref, number], Ref>(
    'uintptr_t CFArrayGetValueAtIndex(uintptr_t, intptr_t)',
  ),
  CFBooleanGetTypeID: foundation<[], Ref>('uintptr_t CFBooleanGetTypeID()'),
  CFBooleanGetValue: foundation<[Ref], boolean>('bool CFBooleanGetValue(uintptr_t)'),
}

/**
 * Fixes the library as the first argument and passes the result through untouched, so a call made
 * on a worker still yields whatever `nativeFunctionOnWorker` returns.
 */
function bindTo<Arguments extends unknown[], Result>(
  library: string,
  call: (library: string, ...args: Arguments) => Result,
) {
  return (...args: Arguments) => call(library, ...args)
}
