/** For a listener or a log, whose failure must not change the work that it is told about. */
export function quietly(tell: () => unknown) {
  try {
    tell()
  } catch {
    // Only the telling is lost.
  }
}
