/** The HTTP cache behind `net.request`, by the simplest of Chromium's rules: an answer serves until its max-age is over. */
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'

/** The longest answer that is kept. A longer one, or one of unknown length, goes to the client while it arrives. */
const MOST_BYTES = 1024 * 1024

export interface StepAnswer {
  status: number
  statusText: string
  /** Names in lower case. */
  headers: Record<string, string[]>
  /** Decoded. */
  body: Readable
  isFromHandler?: boolean
}

export function createHttpCache() {
  const entries = new Map<string, { answer: StepAnswer; content: Buffer; until: number }>()

  return {
    find(url: string): StepAnswer | undefined {
      const entry = entries.get(url)
      if (!entry || entry.until < Date.now()) return undefined
      return { ...entry.answer, body: Readable.from([entry.content]) }
    },

    async keep(url: string, answer: StepAnswer): Promise<StepAnswer> {
      const { status, headers } = answer
      const [, seconds] = /max-age=(\d+)/.exec(String(headers['cache-control'])) ?? []
      const size = Number(headers['content-length'] ?? Infinity)
      entries.delete(url)
      if (status !== 200 || !Number(seconds) || size > MOST_BYTES) return answer
      const content = await buffer(answer.body)
      const { 'set-cookie': _stored, ...lasting } = headers
      const until = Date.now() + Number(seconds) * 1000
      entries.set(url, { answer: { ...answer, headers: lasting }, content, until })
      return { ...answer, body: Readable.from([content]) }
    },
  }
}
