/**
 * Runs in the page's own world, to which it crosses as text. Electron copies an exposed object's values once, so an
 * object with a value that changes has to be put together there.
 */
export function exposeFloatingEntry(members: object, getEntrySource: () => string) {
  const entry = Object.defineProperty({ ...members }, 'currentEntrySource', {
    enumerable: true,
    get: () => getEntrySource(),
  })
  Object.defineProperty(window, 'orvoFloatingEntry', {
    value: Object.freeze(entry),
    enumerable: true,
  })
}
