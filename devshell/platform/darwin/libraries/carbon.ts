/** The hot-key events of the played Mac. They pass the dispatcher's handlers before Electron hears of a press. */
import { shortcuts } from '../../../desktop/desktop.ts'
import { callBack } from '../../callbacks.ts'
import { objectAt, pointerTo } from '../objects.ts'

const DISPATCHER = pointerTo('event dispatcher')
const [PRESSED, RELEASED] = [5, 6]
const NOT_HANDLED = -9874

const handlers = new Map<bigint, bigint>()
const hotKeyIds = new Map<string, number>()

/** For tests and the viewer. True when a handler consumed the event. */
export function setHotKey(accelerator: string, isDown: boolean): boolean {
  const id = hotKeyIds.get(accelerator) ?? hotKeyIds.size + 1
  hotKeyIds.set(accelerator, id)
  const event = pointerTo({ kind: isDown ? PRESSED : RELEASED, id })
  const isConsumed = [...handlers.values()].some(
    call => callBack(call, 0, event, 0) !== NOT_HANDLED,
  )
  if (isDown && !isConsumed) shortcuts.get(accelerator)?.()
  return isConsumed
}

export const GetEventDispatcherTarget = () => DISPATCHER
export const GetEventKind = (event: number) => objectAt<{ kind: number }>(event).kind

export function GetEventParameter(event: number, ...rest: unknown[]) {
  const identity = rest.at(-1) as Uint32Array
  identity.set([0, objectAt<{ id: number }>(event).id])
  return 0
}

export function InstallEventHandler(_target: number, callback: bigint, ...rest: unknown[]) {
  const handler = rest.at(-1) as BigUint64Array
  handler[0] = BigInt(pointerTo('event handler'))
  handlers.set(handler[0], callback)
  return 0
}

export const RemoveEventHandler = (handler: bigint) => (handlers.delete(handler) ? 0 : -50)
