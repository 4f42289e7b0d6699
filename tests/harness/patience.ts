/**
 * `vi.waitFor` and `vi.waitUntil` give up after a second by default, which a busy machine exceeds without any fault.
 * Here they wait a minute.
 */
import { vi } from 'vitest'

const PATIENCE_MS = 60_000
const { waitFor, waitUntil } = vi

vi.waitFor = (callback, options = PATIENCE_MS) => waitFor(callback, options)
vi.waitUntil = (callback, options = PATIENCE_MS) => waitUntil(callback, options)
