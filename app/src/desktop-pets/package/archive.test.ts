/*
 * Runs `readPackage` on archives built in memory and pins which error code each kind of bad
 * package gets. One table groups refused packages by code, and a second group covers damaged input
 * that must fail without any code. The remaining tests accept sheets of each supported encoding
 * and fix the exact text of a normalised manifest. Most packages start from the fixture's pet with
 * one part replaced or added, so that a failure points to that part.
 */
import { expect, test } from 'vitest'
import { buildZip, type ZipMember } from '../../lib/zip.fixture'
import { readPackage } from './archive'
import { validateManifest } from './manifest'
import { petJson, petPackage, pngSheet } from './pet.fixture'

const MIB = 1024 * 1024
const { states } = petJson()
const manifestFile = (name: string) => ({ name, content: JSON.stringify(petJson()) })
const withFiles = (...more: ZipMember[]) => petPackage({ more })
const withManifest = (manifest: object) => petPackage({ manifest })
const withSheet = (sheet: Buffer<ArrayBuffer>) => petPackage({ sheet })

/**
 * Builds a WebP from chunk types and hex payloads. The four dots after a type are overwritten with
 * the little-endian length, and an odd payload gets a padding byte: five bytes yield length 5 and
 * six bytes of data. The size field after `RIFF` stays as dots, since the header check does not
 * read it.
 */
function webp(...chunks: [type: string, hex: string][]) {
  const parts = chunks.flatMap(([type, hex]) => {
    const head = Buffer.from(`${type}....`)
    head.writeUInt32LE(hex.length / 2, 4)
    return [head, Buffer.from(hex, 'hex'), Buffer.alloc((hex.length / 2) % 2)]
  })
  return Buffer.concat([Buffer.from('RIFF....WEBP'), ...parts])
}
/**
 * The canvas stores each side less one in three little-endian bytes: `ff0500` is 1535, so 1536
 * wide, and `af0500` is 1455, so 1456 high. That is the sheet's size, so in the cases that use it
 * another chunk must cause the refusal.
 */
const CANVAS: [string, string] = ['VP8X', '10000000ff0500af0500']

/**
 * The outer keys are the expected codes and the inner keys complete the test names. Each package
 * is a function, so the large buffers exist only while their case runs. Several cases sit just
 * past a limit, such as one byte over 20 MiB. The narrow WebP has a fitting canvas, but its `VP8L`
 * bits hold 1534, which means 1535 pixels, and one wrong size is enough to refuse it.
 */
const REFUSED: Record<string, Record<string, () => unknown>> = {
  PACKAGE_TOO_LARGE: {
    'an empty archive': () => Buffer.alloc(0),
    'an archive over 20 MiB': () => Buffer.alloc(20 * MIB + 1),
    'a bomb that declares one byte': () =>
      withFiles({ name: 'a.md', content: Buffer.alloc(51 * MIB), size: 1 }),
    'files that pass 50 MiB together': () =>
      withFiles(...['a.md', 'b.md'].map(name => ({ name, content: Buffer.alloc(25 * MIB) }))),
  },
  INVALID_PACKAGE: {
    'no entry': () => buildZip([]),
    '33 entries': () => withFiles(...Array.from({ length: 31 }, (_, n) => ({ name: `${n}/` }))),
    ...Object.fromEntries(
      ['../a.md', 'a/./b.md', '/a.md', 'a\\b.md', 'c:a.md', '../', 'run.exe', 'pet.json'].map(
        name => [`the further entry ${name}`, () => withFiles({ name })],
      ),
    ),
    'a link': () => withFiles({ name: 'a.md', linkTo: '/etc/passwd' }),
    'a declared size over 50 MiB': () => withFiles({ name: 'a.md', size: 50 * MIB + 1 }),
  },
  INVALID_MANIFEST: {
    'two manifests': () => withFiles(manifestFile('cat/pet.json')),
    'a manifest two folders deep': () => buildZip([manifestFile('a/b/pet.json')]),
    'a manifest over 64 KiB': () => withManifest({ notes: 'x'.repeat(65_536) }),
    'a numeric id': () => withManifest({ id: 123 }),
    'a blank name': () => withManifest({ displayName: '   ' }),
    'a null description': () => withManifest({ description: null }),
    'the reserved sheet name': () => withManifest({ spritesheetPath: 'preview.png' }),
    'a sheet in a folder': () => withManifest({ spritesheetPath: 'a/sheet.png' }),
    'an empty thumbnail name': () => withManifest({ thumbnailPath: '' }),
    'a wrong grid': () => withManifest({ grid: { columns: 8, rows: 9 } }),
  },
  INVALID_ACTION: {
    'a missing state': () => withManifest({ states: { idle: states.idle } }),
    'an unknown state': () => withManifest({ states: { ...states, sleeping: states.idle } }),
    'a row as text': () => withManifest({ states: { ...states, idle: { row: '0', frames: 6 } } }),
  },
  INVALID_IMAGE: {
    'no sheet': () => buildZip([manifestFile('pet.json')]),
    'an animated PNG': () => withSheet(pngSheet({ chunk: 'acTL' })),
    'a truncated PNG': () => withSheet(pngSheet({ dataBytes: 99 }).subarray(0, 60)),
    'an animated WebP': () => withSheet(webp(CANVAS, ['ALPH', '00'], ['ANMF', ''])),
  },
  INVALID_IMAGE_SIZE: {
    'a narrow PNG': () => withSheet(pngSheet({ width: 1535 })),
    'a WebP narrower than its canvas': () => withSheet(webp(CANVAS, ['VP8L', '2ffec56b01'])),
    'another kind of image': () => withSheet(Buffer.from('GIF89a')),
  },
}

// Flattens the two levels into rows of name, code and function, so each case is reported as a test
// of its own.
test.each(
  Object.entries(REFUSED).flatMap(([code, cases]) =>
    Object.entries(cases).map(([what, make]) => [what, code, make] as const),
  ),
)('refuses %s with %s', async (_what, code, make) => {
  await expect(readPackage(make())).rejects.toMatchObject({ code })
})

test.each([
  ['no ZIP', Buffer.from('not an archive at all, but long enough')],
  ['a damaged entry', withFiles({ name: 'a.md', content: 'a', crc32: 1 })],
  ['a manifest that is no JSON', buildZip([{ name: 'pet.json', content: '{' }])],
])('fails on %s without a code', async (_what, archive) => {
  const error = await readPackage(archive).catch(error => error)
  expect(error).toBeInstanceOf(Error)
  // `codedError` is kept for refusals that a page can explain. Errors from reading an entry are
  // wrapped anew in `inflate`, which strips the ZIP reader's code, and a `SyntaxError` from
  // `JSON.parse` has none.
  expect(error.code).toBeUndefined()
})

// The PNG has an animation chunk after its end chunk, where the walk has already stopped. In the
// lossy WebP the width field is 0x4600 and the height field 0x45b0; their low 14 bits give 1536
// and 1456, so the upper two bits must be masked off.
test.each([
  ['PNG', Buffer.concat([pngSheet(), pngSheet({ chunk: 'acTL' }).subarray(8)])],
  ['lossless WebP', webp(CANVAS, ['VP8L', '2fffc56b01'])],
  ['lossy WebP', webp(['VP8 ', '0000009d012a0046b045'])],
])('finds a %s sheet beside the manifest in a folder', async (_kind, content) => {
  const files = [{ name: 'cat/' }, manifestFile('cat/pet.json'), { name: 'cat/sheet.png', content }]
  // The `sheet.png` at the root is a decoy: the sheet must come from the manifest's own folder.
  // `README.MD` shows that the extension check ignores case.
  const archive = buildZip([...files, { name: 'sheet.png' }, { name: 'README.MD' }])
  expect((await readPackage(new Uint8Array(archive))).bytes).toEqual(content)
})

test('the text of a normalised manifest, which installed hashes cover, is fixed', async () => {
  // Each field here needs normalising: a padded name, a thumbnail name to replace, states out of
  // row order and an extra `loop` key.
  const archive = withManifest({
    displayName: ' Cat ',
    thumbnailPath: 'thumb.webp',
    states: { waving: { frames: 4, row: 4, loop: true }, idle: states.idle },
  })
  const { manifest } = await readPackage(archive, { complete: false })
  const text =
    '{"id":"cat","displayName":"Cat","description":"","format":"orvo-pet-lite-v1","spritesheetPath":"sheet.png",' +
    '"thumbnailPath":"preview.png","cellSize":{"width":192,"height":208},"grid":{"columns":8,"rows":7},' +
    '"states":{"idle":{"row":0,"frames":6},"waving":{"row":4,"frames":4}}}'
  expect(JSON.stringify(manifest)).toBe(text)
  // Validating the stored text must give the same text again, because `inspect` validates the
  // manifest from disk before hashing it.
  expect(JSON.stringify(validateManifest(JSON.parse(text)))).toBe(text)
})
