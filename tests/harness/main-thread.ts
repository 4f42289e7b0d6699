import type { Client } from './running-client.ts'

/** Returns how to ask for the longest time, in ms, that the client's main thread has been held since. */
export async function watchMainThread(client: Client) {
  type Watching = { delays: ReturnType<typeof import('node:perf_hooks').monitorEventLoopDelay> }
  await client.evaluate(() => {
    const delays = process
      .getBuiltinModule('node:perf_hooks')
      .monitorEventLoopDelay({ resolution: 1 })
    Object.assign(globalThis, { delays })
    delays.enable()
  })
  return () =>
    client.evaluate(() => {
      const { delays } = globalThis as unknown as Watching
      delays.disable()
      return delays.max / 1e6
    })
}
