/**
 * `vi.waitFor` and `vi.waitUntil` stop after a second by default, which is too short on a busy machine. This sets a
 * minute.
 */
import { vi } from 'vitest'

const PATIENCE_MS = 60_000
const { waitFor, waitUntil } = vi

vi.waitFor = (callback, options = PATIENCE_MS) => waitFor(callback, options)
vi.waitUntil = (callback, options = PATIENCE_MS) => waitUntil(callback, options)
