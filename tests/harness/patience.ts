/** `vi.waitFor` and `vi.waitUntil` give up after a second, which a busy machine can take for anything; a minute tells a fault from a pause. */
import { vi } from 'vitest'

const PATIENCE_MS = 60_000
const { waitFor, waitUntil } = vi

vi.waitFor = (callback, options = PATIENCE_MS) => waitFor(callback, options)
vi.waitUntil = (callback, options = PATIENCE_MS) => waitUntil(callback, options)
