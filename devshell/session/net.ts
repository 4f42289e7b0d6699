/** Requests in the default session. */
import type { Net } from 'electron'
import { withClearGaps } from '../unavailable.ts'
import { session } from './session.ts'

export const net = withClearGaps('net', {
  fetch: async (input, init) => session.defaultSession.fetch(input, init),
  isOnline: () => true, // for a test to replace
} satisfies Partial<Net>)
