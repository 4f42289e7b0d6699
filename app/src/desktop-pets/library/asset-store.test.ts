/*
 * Exercises the asset store on a real scratch folder, with a fake decoder whose calls can be
 * counted. The tests install packages, then look at both the answers and the files left on disk,
 * since a refused or failed installation must leave nothing behind. Some damage an installed pet,
 * or open a second store on the same folder to see what survives without the first one's memory.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { BODY, decodeFixture, petPackage, pngSheet } from '../package/pet.fixture'
import { desktopPet } from '../replies'
import { createPetAssetStore } from './asset-store'

/**
 * 64 lowercase hex digits; the same key in capitals is refused below.
 */
const KEY = 'ab'.repeat(32)

function setUp() {
  const root = scratchFolder()
  const decodeImage = vi.fn(decodeFixture)
  // A new store on the same folder, which knows only what is on disk.
  const restart = () => createPetAssetStore({ root, decodeImage })
  const installed = (...names: string[]) => path.join(root, KEY, 'installed', ...names)
  return { root, store: restart(), restart, decodeImage, installed }
}

test('installs a pet once, and keeps it against another of the same id', async () => {
  const { store, installed } = setUp()
  // The manifest names a thumbnail of its own, yet the preview.png checked below is cut from the
  // sheet.
  const archive = petPackage({ manifest: { thumbnailPath: 'thumb.webp' } })
  // Started together, so the store has to take them in order: the second meets the first one's
  // pet, and the third gets the very object that the first produced.
  const [first, conflict, again] = await Promise.all([
    store.install(KEY, archive, 'preset', { catalogId: 'cat-1' }),
    store.install(KEY, petPackage()).catch(error => error.code),
    store.install(KEY, archive),
  ])
  expect(conflict).toBe('PET_ID_CONFLICT')
  expect(again).toBe(first)

  const read = (name: string) => fs.readFileSync(installed('cat', name), 'utf8')
  // The checksum covers the installed manifest followed by the bytes of the sheet, in that order.
  const hash = createHash('sha256').update(read('pet.json')).update(pngSheet()).digest('hex')
  const { installedAt } = first.record
  // Compared as text, so the order of the keys counts too. The source stays preset although the
  // third call gave none.
  expect(read('installed.json')).toBe(
    JSON.stringify({ hash, source: 'preset', installedAt, catalogId: 'cat-1' }),
  )
  // Fixture images are written as the JSON list of their crops, so a picture tells where it was
  // cut: here one whole cell of 192 by 208.
  expect(JSON.parse(read('preview.png'))).toEqual([{ x: 0, y: 0, width: 192, height: 208 }])
  expect(fs.readdirSync(installed())).toEqual(['cat'])
  const pet = desktopPet(first.record)
  expect(pet).toMatchObject({ source: 'preset', catalogId: 'cat-1', assetChecksum: hash })
  expect(JSON.parse(pet.idlePreview.frames[5]!)).toEqual([{ ...BODY, x: 5 * 192 + BODY.x }])
})

test('a refused package reaches no decoder, and neither it nor a preview leaves a trace', async () => {
  const { root, store, decodeImage } = setUp()
  // An acTL chunk marks an animated PNG.
  const animated = petPackage({ sheet: pngSheet({ chunk: 'acTL' }) })
  await expect(store.install(KEY, animated)).rejects.toThrow('INVALID_IMAGE')
  expect(decodeImage).not.toHaveBeenCalled()
  await expect(store.install(KEY.toUpperCase(), petPackage())).rejects.toThrow('INVALID_PROFILE')
  // Joined to a path, this id would lead out of the folder of installed pets.
  await expect(store.load(KEY, '../cat')).rejects.toThrow('INVALID_PET_ID')
  await expect(store.load(KEY, 'cat')).rejects.toMatchObject({ code: 'ENOENT' })
  expect(await store.preview(petPackage())).toMatchObject({
    mimeType: 'image/png',
    visualBounds: { width: 150, height: 190 },
  })
  expect(await store.list(KEY)).toEqual([])
  // Not even a folder for the profile was made, and listing a profile without one gives an empty
  // list.
  expect(fs.readdirSync(root)).toEqual([])
})

/**
 * Each entry gives a name, the expected code and the damage. Spaces after the JSON leave the
 * record parseable, so only its size can be the reason for refusal.
 */
const DAMAGE: [string, string, (cat: string) => void][] = [
  [
    'a changed sheet',
    'PACKAGE_CHANGED',
    cat => fs.appendFileSync(path.join(cat, 'sheet.png'), 'x'),
  ],
  [
    'an oversized record',
    'INVALID_PACKAGE',
    cat => fs.appendFileSync(path.join(cat, 'installed.json'), ' '.repeat(4096)),
  ],
  [
    'a linked folder',
    'INVALID_PACKAGE',
    cat => {
      // The link leads to the same intact files, so it is the link itself that is refused. The
      // renamed folder must not show up in the list either.
      fs.renameSync(cat, `${cat}.real`)
      fs.symlinkSync(`${cat}.real`, cat, 'junction')
    },
  ],
]

test.each(DAMAGE)('a pet with %s fails, and hides no other', async (_what, code, damage) => {
  const { store, installed } = setUp()
  await store.install(KEY, petPackage())
  await store.install(KEY, petPackage({ manifest: { id: 'dog' } }))
  damage(installed('cat'))
  await expect(store.load(KEY, 'cat')).rejects.toThrow(code)
  // Installing the same package again does not repair the damaged pet; it meets the same error.
  await expect(store.install(KEY, petPackage())).rejects.toThrow(code)
  expect(await store.list(KEY)).toMatchObject([{ petId: 'dog' }])
})

test('lists newest first without decoding, and decodes a pet once for all who load it', async () => {
  const { store, restart, decodeImage } = setUp()
  // Installed one after the other, so that dog is the newer.
  for (const id of ['cat', 'dog']) await store.install(KEY, petPackage({ manifest: { id } }))
  // Forgets the decodes of the installation; only those of the later store are counted.
  decodeImage.mockClear()
  const later = restart()
  const [one, other] = await Promise.all([later.load(KEY, 'cat'), later.load(KEY, 'cat')])
  expect(one).toBe(other)
  // Only cat has been loaded, so dog comes first but with its preview pending, and the count of
  // decodes stays at one.
  expect(await later.list(KEY, { progressive: true })).toEqual([
    expect.objectContaining({ petId: 'dog', previewStatus: 'pending' }),
    one.record,
  ])
  expect(decodeImage).toHaveBeenCalledOnce()
})

test('a failed commit leaves no staging folder', async () => {
  const { store, installed } = setUp()
  // A folder that isn't empty stands where the pet should go, so the final rename fails.
  fs.mkdirSync(installed('cat', 'in-the-way'), { recursive: true })
  await expect(store.install(KEY, petPackage())).rejects.toMatchObject({ syscall: 'rename' })
  expect(fs.readdirSync(installed())).toEqual(['cat'])
})
