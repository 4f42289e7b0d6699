/** The Objective-C runtime. Its classes come from the frameworks' stand-ins, through `defineClass`. */
import { windowOf } from '../../window-handles.ts'
import { classNamed, type Methods, objectAt } from '../objects.ts'

const selectors: string[] = ['']

export const objc_getClass = classNamed
export const objc_autoreleasePoolPush = () => 1
export function objc_autoreleasePoolPop() {}

export function sel_registerName(name: string) {
  return selectors.includes(name) ? selectors.indexOf(name) : selectors.push(name) - 1
}

/** A message to nil returns 0. */
export function objc_msgSend(receiver: number | bigint, selector: number, ...args: never[]) {
  if (!receiver) return 0
  const name = selectors[selector]!
  const method = (methodsOfWindow(receiver) ?? objectAt<Methods>(receiver))[name]
  if (!method) throw new Error(`not available in devshell: the selector ${name}`)
  return method(...args)
}

/** One handle stands for a window of the client and for its content view. There is only one Space. */
function methodsOfWindow(handle: number | bigint): Methods | undefined {
  const window = windowOf(handle)
  return window && { window: () => handle, isOnActiveSpace: () => window.isVisible() }
}
