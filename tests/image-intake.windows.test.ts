/** Images from other programs, with true Windows paths. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { shareWindows } from '../devshell/wine/fixture.ts'
import { SAMPLE_PNG, type StoreModule, writeHandoffRequest } from '../sandbox/image-viewer.ts'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { openWorkspace } from './client.ts'

const windows = await shareWindows()

test('an image to edit reaches the page', async () => {
  const workspace = await openWorkspace({
    platform: 'win32',
    windows,
    devices: SAMPLE_DEVICES.slice(1),
  })
  const file = path.join(workspace.home, 'a.png')
  fs.writeFileSync(file, SAMPLE_PNG)
  const args = ['--launch-intent', 'image-edit', '--', file]
  const page = await workspace.open({ signedIn: true, args }).devicePage()
  await expect.poll(() => page.text('#image-edit-images')).toBe(`a.png ${SAMPLE_PNG.length}`)
})

test("a viewer's image is given out, and a path with a backslash is refused", async () => {
  const sound = writeHandoffRequest(windows.folder)
  const escaping = writeHandoffRequest(windows.folder, { fields: { fileName: '..\\a.png' } })
  const sizes = await windows.run(
    async ({ load }, { tempDir, ids }) => {
      const store = load<StoreModule>(
        'src/intake/image-handoff/store/store',
      ).createImageHandoffStore({
        tempDir,
      })
      const take = async (id: string) => {
        await store.accept(id)
        const reissued = await store.reissueAfterContext(id)
        const image = reissued.ok ? await store.consume(reissued.context) : reissued
        return image.ok ? image.bytes.length : 0
      }
      return Promise.all(ids.map(take)).finally(store.dispose)
    },
    { tempDir: windows.path(windows.folder), ids: [sound.id, escaping.id] },
  )
  expect(sizes).toEqual([SAMPLE_PNG.length, 0])
  expect([sound.status(), escaping.status()]).toEqual(['accepted', 'failed MANIFEST_INVALID'])
})
