/** Makes the layer's gaps speak: what the client uses and nobody built yet throws with its name. */
import { EventEmitter } from 'node:events'

// JavaScript itself looks for these, for example when a value is awaited.
const LOOKED_FOR_BY_THE_LANGUAGE = ['then', 'toJSON']

/** Stands for a whole export of the shell; it fits every type and throws as soon as it is used. */
export function unavailable(name: string): never {
  const fail = () => {
    throw gap(name)
  }
  return new Proxy(() => {}, {
    apply: fail,
    construct: fail,
    get: (_target, key) => readMember({}, name, key),
  }) as never
}

/** The same object, but a member that it lacks throws instead of being undefined. */
export function withClearGaps<T extends object>(name: string, members: T): T {
  return new Proxy(members, {
    get: (target, key, receiver) => readMember(target, name, key, receiver),
  })
}

/** The members on top of an event emitter, accessors included. */
export function withEvents<T extends object>(members: T): EventEmitter & T {
  const descriptors = Object.getOwnPropertyDescriptors(members)
  return Object.defineProperties(new EventEmitter(), descriptors) as EventEmitter & T
}

export function gap(name: string): Error {
  return new Error(`not available in devshell: ${name}`)
}

function readMember(target: object, name: string, key: string | symbol, receiver?: unknown) {
  if (key in target) return Reflect.get(target, key, receiver)
  if (typeof key === 'symbol' || LOOKED_FOR_BY_THE_LANGUAGE.includes(key)) return undefined
  throw gap(`${name}.${key}`)
}
