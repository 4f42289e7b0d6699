/**
 * Decodes, checks and measures a sprite sheet, and cuts the pictures for the pet lists out of it.
 * Each step works on megabytes, so the event loop gets a turn between them.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { NativeImage, Rectangle } from 'electron'
import { measurePet } from '../package/geometry'
import { CELL } from '../package/manifest'
import { validateSpritesheet } from '../package/spritesheet'
import type { IdlePreview, PetGeometry, PetManifest } from '../records'

const THUMBNAIL_WIDTH = 80

export type DecodeImage = (bytes: Buffer) => Promise<NativeImage>

interface Artwork {
  image: NativeImage
  geometry: PetGeometry
}

/**
 * Validation comes first because it yields the bitmap that is measured; a sheet that fails it is
 * never measured.
 */
export async function checkArtwork(image: NativeImage, manifest: PetManifest): Promise<Artwork> {
  await nextTurn()
  const bitmap = validateSpritesheet(image, manifest)
  await nextTurn()
  return { image, geometry: measurePet(bitmap, manifest) }
}

export async function picturesOf({ image, geometry: { bounds } }: Artwork, manifest: PetManifest) {
  await nextTurn()
  // resize gets only a width, so the height follows in proportion.
  return {
    thumbnail: firstCell(image).resize({ width: THUMBNAIL_WIDTH }).toDataURL(),
    visualBounds: { width: bounds.width, height: bounds.height },
    idlePreview: await idlePreview(image, manifest, bounds),
  }
}

export const firstCell = (image: NativeImage) => image.crop({ x: 0, y: 0, ...CELL })

/**
 * All frames are cut with the same box, so they have equal size and the body keeps its place from
 * one to the next.
 */
async function idlePreview(
  image: NativeImage,
  { states: { idle } }: PetManifest,
  bounds: Rectangle,
): Promise<IdlePreview> {
  const frames: string[] = []
  for (let frame = 0; frame < idle.frames; frame++) {
    await nextTurn()
    // The bounds are relative to a cell. With cells 192 wide, frame 5 starts at 5 * 192 = 960,
    // plus bounds.x.
    const corner = { x: frame * CELL.width + bounds.x, y: idle.row * CELL.height + bounds.y }
    // The corner is spread last and replaces the x and y of the bounds; width and height remain.
    frames.push(image.crop({ ...bounds, ...corner }).toDataURL())
  }
  // Relies on the manifest having at least one idle frame.
  return { frames, fallbackImage: frames[0]! }
}
