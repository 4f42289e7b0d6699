import type { EventEmitter } from 'node:events'

/** As in the shell, a listener that throws is an uncaught exception, but does not disturb what it was told about. */
export function emit(emitter: unknown, name: string, ...args: unknown[]): boolean {
  try {
    return (emitter as EventEmitter).emit(name, ...args)
  } catch (error) {
    process.nextTick(() => {
      throw error
    })
    return true
  }
}
