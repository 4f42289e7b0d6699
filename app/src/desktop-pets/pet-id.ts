/** The names of pets. */

/** Also the form of a preset's catalogue id. A pet's id names its folder on disk. */
export const PET_ID = /^[a-z0-9][a-z0-9_-]{0,79}$/

export const isPetId = (value: unknown): value is string =>
  typeof value === 'string' && PET_ID.test(value)
