/**
 * Tells whether a text that the user has changed is still the same one when others have saved the film. Its name alone says
 * nothing, as names are counted. An identity is what the film has for the text, as hashes with blanks between them.
 */

/** More would take much room beside each change. */
const MOST_SHOWN = 200

/**
 * `own` says what the text itself is made of, `around` what belongs to it, such as the other texts of its card, and `shown`
 * all that the film shows, in its order. Without `around` nobody can tell what belongs to it.
 */
export function videoTextIdentity(own: string, around: string | undefined, shown: string[]) {
  return [own, around ?? '', ...(shown.length > MOST_SHOWN ? [] : shown)].join(' ')
}

export function isSameVideoTextIdentity(before = '', now = ''): boolean {
  const [own, around, ...shown] = before.split(' ')
  const [ownNow, aroundNow, ...shownNow] = now.split(' ')
  if (!own || own !== ownNow) return false
  if (around && around === aroundNow) return true
  // All that was shown still is, so others have only added to it.
  let found = 0
  for (const part of shownNow) if (part === shown[found]) found++
  return shown.length > 0 && found === shown.length
}
