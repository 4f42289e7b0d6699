/** Checks that a decoded sprite sheet holds exactly the frames that its manifest lists, each cut out. */
import type { NativeImage } from 'electron'
import { codedError } from '../../lib/coded-error'
import type { PetManifest } from '../records'
import { CELL, GRID, SHEET } from './manifest'

const CORNERS = [
  [0, 0],
  [CELL.width - 1, 0],
  [0, CELL.height - 1],
  [CELL.width - 1, CELL.height - 1],
] as const

/** Returns the bitmap, which is 9 MB to copy: four bytes a pixel, the alpha last. */
export function validateSpritesheet(
  image: Pick<NativeImage, 'getSize' | 'toBitmap'> | undefined,
  manifest: PetManifest,
): Uint8Array {
  const size = image?.getSize()
  if (!image || size?.width !== SHEET.width || size.height !== SHEET.height) {
    throw codedError('INVALID_IMAGE_SIZE')
  }
  const bitmap = image.toBitmap()
  if (bitmap.length !== SHEET.width * SHEET.height * 4) throw codedError('INVALID_IMAGE')

  const states = Object.values(manifest.states)
  const cells = Array.from({ length: GRID.rows * GRID.columns }, (_, index) => {
    const [row, column] = [Math.floor(index / GRID.columns), index % GRID.columns]
    return { row, column, isUsed: states.some(state => state.row === row && column < state.frames) }
  })
  if (cells.some(({ row, column, isUsed }) => isOccupied(bitmap, row, column) !== isUsed)) {
    throw codedError('INVALID_FRAME')
  }
  for (const { row, column } of cells) {
    if (CORNERS.some(([x, y]) => bitmap[alphaIndex(row, column, y) + x * 4] !== 0)) {
      throw codedError('OPAQUE_BACKGROUND')
    }
  }
  return bitmap
}

/** Where the bitmap holds the alpha of the first pixel in line `y` of a cell. */
export function alphaIndex(row: number, column: number, y: number): number {
  return ((row * CELL.height + y) * SHEET.width + column * CELL.width) * 4 + 3
}

function isOccupied(bitmap: Uint8Array, row: number, column: number): boolean {
  for (let y = 0; y < CELL.height; y++) {
    const start = alphaIndex(row, column, y)
    const end = start + CELL.width * 4
    for (let index = start; index < end; index += 4) if (bitmap[index] !== 0) return true
  }
  return false
}
