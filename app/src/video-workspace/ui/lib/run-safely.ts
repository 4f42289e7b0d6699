/** For a callback that an effect calls: an exception thrown there would unmount the whole page. */
export function runSafely(callback: () => void) {
  try {
    callback()
  } catch (error) {
    reportError(error)
  }
}
