/** What every part of the layer is made of: objects that name their gaps, and events as the shell sends them. */
import { EventEmitter } from 'node:events'

interface ObjectOptions {
  /** Given by who tells events before the object is made. */
  events?: EventEmitter
  life?: Life
}

/** Windows, pages and frames go while the client still holds them; the shell then answers with an error. */
interface Life {
  isGone: () => boolean
  /** What can still be asked afterwards. */
  outliving: string[]
  complaint?: string
}

/** One of the shell's objects, with the members that exist here. */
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

/** For the shell's classes. */
export class ShellClass extends EventEmitter {
  constructor() {
    super()
    // biome-ignore lint/correctness/noConstructorReturn: the same object, which names its gaps
    return nameGaps(new.target.name, this)
  }
}

/** Stands for a whole export of the shell; it fits every type and throws as soon as it is used. */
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
 * The same object, but a member that it lacks throws instead of being undefined. Also sent into pages as text: it
 * uses nothing from outside.
 */
export function nameGaps<T extends object>(name: string, object: T): T {
  return new Proxy(object, {
    get(target, key, receiver) {
      // JavaScript itself looks for some, for example when a value is awaited.
      if (key in target || typeof key === 'symbol' || key === 'then' || key === 'toJSON')
        return Reflect.get(target, key, receiver)
      throw new Error(`not available in devshell: ${name}.${key}`)
    },
  })
}

/** The first argument of the shell's events: a listener may prevent what is about to happen. */
export interface ShellEvent {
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

/** Whether no listener prevents what is about to happen. */
export function tell(events: EventEmitter, name: string, ...args: unknown[]): boolean {
  const event = createEvent()
  emit(events, name, event, ...args)
  return !event.defaultPrevented
}

/**
 * Whether there are listeners, and all of them got through. As in the shell, one that throws is an
 * uncaught exception but does not disturb what it was told about.
 */
export function emit(events: EventEmitter, name: string, ...args: unknown[]): boolean {
  try {
    return events.emit(name, ...args)
  } catch (error) {
    process.nextTick(() => {
      throw error
    })
    return false
  }
}
