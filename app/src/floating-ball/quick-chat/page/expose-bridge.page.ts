/**
 * Runs in the page's own world, to which it crosses as text. Electron copies an exposed object's values once, so an
 * object with a value that changes has to be put together there.
 */
export function exposeQuickChatBridge(members: object, getEntrySource: () => string) {
  const bridge = Object.defineProperty({ ...members }, 'currentEntrySource', {
    enumerable: true,
    get: () => getEntrySource(),
  })
  Object.defineProperty(window, 'orvoFloatingEntry', {
    value: Object.freeze(bridge),
    enumerable: true,
  })
}
