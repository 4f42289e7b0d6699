/** Orders dotted version numbers. */

/**
 * Compares part by part, as whole numbers of any size: 1.10.0 is newer than 1.9.0, and a missing
 * part counts as 0. The caller has checked that both texts hold only digits and dots.
 */
export function compareVersions(left: string, right: string): -1 | 0 | 1 {
  const leftParts = left.split('.')
  const rightParts = right.split('.')
  for (let index = 0; index < Math.max(leftParts.length, rightParts.length); index++) {
    const difference = BigInt(leftParts[index] ?? 0) - BigInt(rightParts[index] ?? 0)
    if (difference !== 0n) return difference > 0n ? 1 : -1
  }
  return 0
}
