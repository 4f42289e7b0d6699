/** Reserves loopback ports, which must stay free until a client listens on them. */
import { randomInt } from 'node:crypto'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { createServer } from 'node:net'

/** Below the ports that systems hand out by themselves, and above the client's usual ones. */
const RANGE = [20_000, 32_000] as const

/** Other tests pass the port over as long as this process lives, because it holds the UDP port of the same number. */
export async function reservePort(): Promise<number> {
  const port = randomInt(...RANGE)
  const claim = createSocket('udp4').bind(port, '127.0.0.1').unref()
  const probe = createServer().listen(port, '127.0.0.1')
  const outcomes = await Promise.allSettled([once(claim, 'listening'), once(probe, 'listening')])
  await new Promise(resolve => probe.close(resolve))
  if (outcomes.every(({ status }) => status === 'fulfilled')) return port
  claim.close()
  return reservePort()
}
