/** The one parser of global shortcuts, and their canonical form. */

export const MODIFIERS = ['Control', 'Alt', 'Shift', 'Super']
const KEY = /^([A-Z0-9]|Space|F([1-9]|1\d|2[0-4]))$/
const MAX_LENGTH = 80

/** Single keys that only a native key adapter can watch. */
export interface SingleKeys {
  allowFn?: boolean
  allowStandaloneAlt?: boolean
  allowStandaloneModifiers?: boolean
}

export function normalizeShortcut(value: unknown, singleKeys: SingleKeys = {}): string | null {
  if (typeof value !== 'string' || value.length > MAX_LENGTH) return null
  if (isAllowedSingleKey(value, singleKeys)) return value
  const given = value.split('+').map(part => (part === 'Meta' ? 'Super' : part))
  const key = given.pop()!
  const modifiers = MODIFIERS.filter(modifier => given.includes(modifier))
  // A repeated or unknown modifier makes the two lists differ in length.
  const isValid = modifiers.length > 0 && modifiers.length === given.length && KEY.test(key)
  return isValid ? [...modifiers, key].join('+') : null
}

function isAllowedSingleKey(value: string, keys: SingleKeys) {
  if (value === 'Fn') return keys.allowFn
  if (value === 'AltLeft' || value === 'AltRight') return keys.allowStandaloneAlt
  return MODIFIERS.includes(value) && keys.allowStandaloneModifiers
}
