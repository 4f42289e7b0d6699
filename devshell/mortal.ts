/**
 * Windows, pages and frames go while the client still holds them; the shell then answers with an
 * error.
 */
import type { EventEmitter } from 'node:events'
import { withEvents } from './unavailable.ts'

interface Life {
  isGone: () => boolean
  complaint: string
  /** What can still be asked afterwards. */
  outliving: string[]
}

/**
 * The members on top of an event emitter. Once gone, reading a value throws at once, and a function
 * when it is called.
 */
export function mortal<T extends object>(members: T, life: Life): EventEmitter & T {
  const complain = () => {
    throw new TypeError(life.complaint)
  }
  const isOver = (key: string | symbol) =>
    life.isGone() && Object.hasOwn(members, key) && !life.outliving.includes(String(key))
  return new Proxy(withEvents(members), {
    get(target, key, receiver) {
      if (!isOver(key)) return Reflect.get(target, key, receiver)
      const isFunction = typeof Object.getOwnPropertyDescriptor(target, key)?.value === 'function'
      return isFunction ? complain : complain()
    },
  })
}
