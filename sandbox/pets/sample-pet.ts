/** Makes the sample pet into a package. As a script, `node sandbox/pets/sample-pet.ts FILE.zip` writes one to import. */
import fs from 'node:fs'
import { createRequire } from 'node:module'
import { drawSheet, POSES } from './drawing.ts'
import { storedZip } from './stored-zip.ts'

type Encoding = 'png' | 'webp'

export const SAMPLE_PET = {
  id: 'mochi',
  displayName: '小团子',
  description: '头顶一棵小芽的糯米团子。',
}

/**
 * Filled by `sampleSheet`, one picture per encoding, and kept as long as the module is loaded.
 * Callers share the same buffer, so whoever writes into it changes every later package.
 */
const sheets: Partial<Record<Encoding, Buffer>> = {}

interface Variant {
  id?: string
  displayName?: string
  encoding?: Encoding
  sheet?: Buffer
}

/**
 * The default sheet is drawn only when the caller gives none. A given `sheet` is packed as it is,
 * and `encoding` then decides nothing but the extension in the package.
 */
export function samplePetPackage({
  id = SAMPLE_PET.id,
  displayName = SAMPLE_PET.displayName,
  encoding = 'webp',
  sheet = sampleSheet(encoding),
}: Variant = {}): Buffer {
  // A state's row is its place among the keys of `POSES`, counted from 0, so reordering the poses
  // renumbers the rows.
  const states = Object.entries(POSES).map(([name, { length }], row) => [
    name,
    { row, frames: length },
  ])
  const manifest = {
    id,
    displayName,
    description: SAMPLE_PET.description,
    format: 'orvo-pet-lite-v1',
    spritesheetPath: `spritesheet.${encoding}`,
    cellSize: { width: 192, height: 208 },
    grid: { columns: 8, rows: 7 },
    states: Object.fromEntries(states),
  }
  return storedZip([
    { name: 'pet.json', content: JSON.stringify(manifest, null, 2) },
    { name: manifest.spritesheetPath, content: sheet },
  ])
}

export function sampleSheet(encoding: Encoding): Buffer {
  sheets[encoding] ??= encode(encoding)
  return sheets[encoding]
}

function encode(encoding: Encoding): Buffer {
  // Every test starts the sample service, and few need the codecs.
  const codecs: typeof import('@napi-rs/image') = createRequire(import.meta.url)('@napi-rs/image')
  const picture = codecs.Transformer.fromSvg(drawSheet())
  return encoding === 'png' ? picture.pngSync() : picture.webpLosslessSync()
}

if (import.meta.main)
  fs.writeFileSync(process.argv[2] ?? `${SAMPLE_PET.id}.zip`, samplePetPackage())
