/** What devshell builds Electron's API from: objects that throw for a missing member, and events like Electron's. */
import { EventEmitter } from 'node:events'

interface ObjectOptions {
  /** For a caller that needs the emitter before the object exists. */
  events?: EventEmitter
  life?: Life
}

/** Windows, pages and frames can be destroyed while the client holds them; Electron's objects throw from then on. */
interface Life {
  isGone: () => boolean
  /** The members that still work afterwards. */
  outliving: string[]
  complaint?: string
}

/** One of Electron's objects, with the members that devshell implements. */
export function shellObject<Shell extends object>(
  name: string,
  members: Partial<Shell>,
  { events = new EventEmitter(), life }: ObjectOptions = {},
): Shell {
  const object = Object.defineProperties(events, Object.getOwnPropertyDescriptors(members))
  return nameGaps(name, life ? endWith(life, members, object) : object) as object as Shell
}

function endWith<T extends object>(life: Life, members: object, object: T): T {
  const { isGone, outliving, complaint = 'Object has been destroyed' } = life
  return new Proxy(object, {
    get(target, key, receiver) {
      const isMortal = Object.hasOwn(members, key) && !outliving.includes(String(key))
      if (isMortal && isGone()) throw new TypeError(complaint)
      return Reflect.get(target, key, receiver)
    },
  })
}

/** The base of Electron's classes, such as `Tray`. */
export class ShellClass extends EventEmitter {
  constructor() {
    super()
    // biome-ignore lint/correctness/noConstructorReturn: the same object, which throws for a missing member
    return nameGaps(new.target.name, this)
  }
}

/** Stands in for a whole export of Electron: it fits every type and throws as soon as it is used. */
export function unavailable(name: string): never {
  const fail = () => {
    throw gap(name)
  }
  const members = nameGaps(name, {})
  return new Proxy(() => {}, {
    apply: fail,
    construct: fail,
    get: (_target, key) => Reflect.get(members, key),
  }) as never
}

export function gap(name: string): Error {
  return new Error(`not available in devshell: ${name}`)
}

/**
 * The same object, but a member that it lacks throws instead of being undefined. Also sent into pages as text, so
 * it uses nothing from outside.
 */
export function nameGaps<T extends object>(name: string, object: T): T {
  return new Proxy(object, {
    get(target, key, receiver) {
      // `await`, `JSON.stringify` and bundlers probe for these.
      if (key in target || typeof key === 'symbol' || /^(then|toJSON|__esModule)$/.test(key))
        return Reflect.get(target, key, receiver)
      throw new Error(`not available in devshell: ${name}.${key}`)
    },
  })
}

/** The first argument of Electron's events. */
interface ShellEvent {
  preventDefault(): void
  readonly defaultPrevented: boolean
}

export function createEvent(details: object = {}): ShellEvent {
  let defaultPrevented = false
  const event = {
    preventDefault() {
      defaultPrevented = true
    },
    get defaultPrevented() {
      return defaultPrevented
    },
  }
  return Object.defineProperties(event, Object.getOwnPropertyDescriptors(details))
}

/** Emits an event; returns false when a listener has called `preventDefault`. */
export function tell(events: EventEmitter, name: string, ...args: unknown[]): boolean {
  const event = createEvent()
  emit(events, name, event, ...args)
  return !event.defaultPrevented
}

/** Returns whether there were listeners and none of them threw. */
export function emit(events: EventEmitter, name: string, ...args: unknown[]): boolean {
  return guarded(() => events.emit(name, ...args)) ?? false
}

/** Runs the client's code. As in Electron, what it throws is an uncaught exception and never reaches the caller. */
export function guarded<T>(run: () => T): T | undefined {
  try {
    return run()
  } catch (error) {
    process.nextTick(() => {
      throw error
    })
    return undefined
  }
}
