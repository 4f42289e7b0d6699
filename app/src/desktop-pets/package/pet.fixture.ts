/** Pet packages whose sheets are headers only, and a decoder that paints their pixels instead. */
import type { NativeImage, Rectangle } from 'electron'
import { buildZip, type ZipMember } from '../../lib/zip.fixture'
import { ACTION_FRAMES, CELL, FORMAT, GRID, SHEET, validateManifest } from './manifest'

/**
 * Offsets within one cell. The rectangle keeps clear of the cell's four corners, which
 * `validateSpritesheet` wants transparent: it starts at x 20 and y 10 and ends before x 170 and y
 * 200.
 */
export const BODY = { x: 20, y: 10, width: 150, height: 190 }

/**
 * `changes` is spread last and only one level deep, so passing `states` replaces the whole table
 * instead of merging into it.
 */
export function petJson(changes: object = {}) {
  // A state's row is its position in `ACTION_FRAMES`, so reordering that table moves the painted
  // rows too.
  const states = Object.entries(ACTION_FRAMES).map(([name, frames], row) => [name, { row, frames }])
  return {
    id: 'cat',
    format: FORMAT,
    displayName: 'Cat',
    spritesheetPath: 'sheet.png',
    cellSize: CELL,
    grid: GRID,
    states: Object.fromEntries(states),
    ...changes,
  }
}

export function pngSheet({ width = SHEET.width as number, chunk = 'IDAT', dataBytes = 8 } = {}) {
  const pngChunk = (type: string, data: Buffer) => {
    // The four dots only hold room for the big-endian length, which the next line writes over
    // them.
    const head = Buffer.from(`....${type}`)
    head.writeUInt32BE(data.length)
    // The checksum stays four zero bytes, so this suits only readers that don't verify it.
    return Buffer.concat([head, data, Buffer.alloc(4)])
  }
  const size = Buffer.alloc(13)
  size.writeUInt32BE(width)
  size.writeUInt32BE(SHEET.height, 4)
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    pngChunk('IHDR', size),
    pngChunk(chunk, Buffer.alloc(dataBytes)),
    pngChunk('IEND', Buffer.alloc(0)),
  ])
}

/**
 * The sheet is stored under whatever `spritesheetPath` the changed manifest names, so overriding
 * the path keeps both in step.
 */
export function petPackage({ manifest = {}, sheet = pngSheet(), more = [] as ZipMember[] } = {}) {
  const json = petJson(manifest)
  return buildZip([
    { name: 'pet.json', content: JSON.stringify(json) },
    { name: json.spritesheetPath, content: sheet },
    ...more,
  ])
}

/** Every frame of the manifest holds the same solid rectangle. */
export function paintSheet(body: Rectangle = BODY, manifest = validateManifest(petJson())) {
  const bitmap = Buffer.alloc(SHEET.width * SHEET.height * 4)
  for (const { row, frames } of Object.values(manifest.states)) {
    for (let column = 0; column < frames; column++) paint(bitmap, row, column, body)
  }
  return bitmap
}

export function paint(bitmap: Buffer, row: number, column: number, area: Rectangle, alpha = 255) {
  for (let y = area.y; y < area.y + area.height; y++) {
    // Four bytes a pixel, so `fill` gives all four channels the same value; an `alpha` of 0 erases
    // the area.
    const start = ((row * CELL.height + y) * SHEET.width + column * CELL.width + area.x) * 4
    bitmap.fill(alpha, start, start + area.width * 4)
  }
  return bitmap
}

/** Its pictures say how they were cut. */
export function imageOf(bitmap: Buffer, cut: object[] = []): NativeImage {
  // Each cut returns a new picture with a longer list and leaves the earlier one as it was. The
  // bitmap and reported size stay those of the whole sheet.
  const derive = (change: object) => imageOf(bitmap, [...cut, change])
  return {
    getSize: () => SHEET,
    toBitmap: () => bitmap,
    crop: derive,
    resize: derive,
    toDataURL: () => JSON.stringify(cut),
    toPNG: () => Buffer.from(JSON.stringify(cut)),
  } as unknown as NativeImage
}

export const decodeFixture = async () => imageOf(paintSheet())
