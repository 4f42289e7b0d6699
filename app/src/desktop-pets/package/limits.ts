/** How large a pet package and its parts may be, in bytes. */

/** Holds for the package, and for the sprite sheet in it. */
export const MAX_ARCHIVE = 20 * 1024 * 1024
export const MAX_EXPANDED = 50 * 1024 * 1024
export const MAX_MANIFEST = 64 * 1024
