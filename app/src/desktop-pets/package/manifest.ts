/** The layout of a pet's sprite sheet, and the manifest that describes it. Usable on both sides. */
import { codedError } from '../../lib/coded-error'
import { type Fields, fieldsOf, isRecord } from '../../lib/values'
import { isPetId } from '../pet-id'
import type { PetManifest } from '../records'

export const FORMAT = 'orvo-pet-lite-v1'
export const MANIFEST_FILE = 'pet.json'
/** Written at installation, so no package may use the name for its sheet. */
export const PREVIEW_FILE = 'preview.png'

export const CELL = Object.freeze({ width: 192, height: 208 })
export const GRID = Object.freeze({ columns: 8, rows: 7 })
/**
 * Must stay the product of the two above: 8 * 192 = 1536 and 7 * 208 = 1456.
 */
export const SHEET = Object.freeze({ width: 1536, height: 1456 })

/** In the order of the sheet's rows. */
export const ACTION_FRAMES = Object.freeze({
  idle: 6,
  running: 6,
  waiting: 6,
  failed: 6,
  waving: 4,
  jumping: 5,
  review: 6,
})

/**
 * No separator and no leading dot can pass, so the name stays inside the package's or the pet's
 * folder. Only lower-case extensions match, which `sheetMimeType` relies on.
 */
const IMAGE_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,99}\.(png|webp)$/

/**
 * An absent key reaches its rule as undefined, so only the rules that allow undefined make a key
 * optional. Keys without a rule are ignored here and left out of the result.
 */
const KEY_RULES: Record<string, (value: unknown) => boolean> = {
  id: isPetId,
  format: value => value === FORMAT,
  displayName: value => typeof value === 'string' && value.length <= 80 && value.trim() !== '',
  description: value => value === undefined || (typeof value === 'string' && value.length <= 240),
  spritesheetPath: value => isImageName(value) && value !== PREVIEW_FILE,
  thumbnailPath: value => value === undefined || isImageName(value),
  cellSize: value => hasValues(value, CELL),
  grid: value => hasValues(value, GRID),
  states: isRecord,
}

/** Returns the normalised manifest. Without `complete`, only the idle state is required. */
export function validateManifest(value: unknown, { complete = false } = {}): PetManifest {
  const fields = fieldsOf(value)
  if (!Object.entries(KEY_RULES).every(([key, isValid]) => isValid(fields[key]))) {
    throw codedError('INVALID_MANIFEST')
  }
  const given = value as PetManifest
  // The result is built key by key in a fixed order, never copied whole, because the installation
  // hash is taken over its JSON text.
  return {
    id: given.id,
    displayName: given.displayName.trim(),
    description: given.description ?? '',
    format: FORMAT,
    spritesheetPath: given.spritesheetPath,
    ...(given.thumbnailPath && { thumbnailPath: PREVIEW_FILE }),
    cellSize: { ...CELL },
    grid: { ...GRID },
    states: validateStates(given.states, complete),
  }
}

export function sheetMimeType({ spritesheetPath }: PetManifest): string {
  return spritesheetPath.endsWith('.png') ? 'image/png' : 'image/webp'
}

function validateStates(given: Fields, complete: boolean): PetManifest['states'] {
  // The row is taken before the filter, so leaving out states does not shift the others: with only
  // idle and waving given, waving keeps row 4.
  const states = Object.entries(ACTION_FRAMES)
    .map(([name, frames], row) => [name, { row, frames }] as const)
    .filter(([name]) => complete || name === 'idle' || Object.hasOwn(given, name))
  const matches = states.every(([name, expected]) => hasValues(given[name], expected))
  // All expected states are present at this point, so a differing count means that the manifest
  // names an unknown one.
  if (!matches || Object.keys(given).length !== states.length) throw codedError('INVALID_ACTION')
  // Returns the table's own entries in row order, which drops extra fields of a given state, such
  // as `loop`.
  return Object.fromEntries(states) as PetManifest['states']
}

function isImageName(value: unknown): boolean {
  return typeof value === 'string' && IMAGE_NAME.test(value)
}

function hasValues(value: unknown, expected: Fields): boolean {
  // The comparison is strict, so a row of '0' does not pass for 0, while further keys in `value`
  // are tolerated.
  return Object.entries(expected).every(([key, wanted]) => fieldsOf(value)[key] === wanted)
}
