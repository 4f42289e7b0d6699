import type { EventEmitter } from 'node:events'

/**
 * Whether there are listeners, and all of them got through. As in the shell, one that throws is an
 * uncaught exception but does not disturb what it was told about.
 */
export function emit(emitter: unknown, name: string, ...args: unknown[]): boolean {
  try {
    return (emitter as EventEmitter).emit(name, ...args)
  } catch (error) {
    process.nextTick(() => {
      throw error
    })
    return false
  }
}
