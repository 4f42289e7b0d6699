/** For tests named NAME.windows.test.ts. */
import { afterAll } from 'vitest'
import { startWindows, type Windows } from './windows.ts'

export { hasWindowsCompiler } from './windows.ts'

/** One Windows for all tests of a file: `const windows = await shareWindows()` at its top. */
export async function shareWindows(): Promise<Windows> {
  const windows = await startWindows()
  afterAll(windows.stop)
  return windows
}
