import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { prepareBundleWorker } from '../bundle-worker.fixture'
import { createBundleWorker } from '../bundle-worker-host'
import { createExports, createRenderer } from './exports'

/** The compiler reads each constraint twice. */
const endlessType = (depth: number): string =>
  depth ? `[infer Inner extends ${endlessType(depth - 1)} ? 1 : 0]` : '1'

test('a cancel ends a compile that would take for ever', async () => {
  const folder = scratchFolder()
  const { script, layout } = prepareBundleWorker(folder)
  fs.mkdirSync(path.join(folder, 'src'))
  const source = `type Endless = 1 extends ${endlessType(60)} ? 1 : 0\nexport default () => null`
  fs.writeFileSync(path.join(folder, 'src', 'Intro.tsx'), source)
  const scenes = [{ id: 'intro', name: '', durationFrames: 6, elements: [] }]
  const film = {
    ...{ project: folder, revision: '', scenes: { intro: 'src/Intro.tsx' } },
    film: { version: 2 as const, width: 320, height: 180, fps: 30, scenes },
  }
  const output = path.join(folder, 'film.mp4')
  const stop = new AbortController()
  const render = createRenderer(
    () => createBundleWorker({ layout, script }),
    async () => layout,
  )
  const rendered = render(film, output, { signal: stop.signal })
  await vi.waitFor(() => expect(fs.existsSync(`${output}.partial/bundle`)).toBe(true), 20_000)
  stop.abort(new Error('enough'))
  await expect(rendered).rejects.toThrow('enough')
  expect(fs.readdirSync(folder)).not.toContain('film.mp4.partial')
})

test.each([
  ['ENOSPC: no space left on device, write', '磁盘已满，请清理空间后重新合成'],
  [
    'lattice: av_interleaved_write_frame(): No space left on device',
    '磁盘已满，请清理空间后重新合成',
  ],
  ['This picture cannot be shown: a.png', 'This picture cannot be shown: a.png'],
])('a render that fails with "%s" gives the reason %s', async (message, error) => {
  const exports = createExports(() => Promise.reject(new Error(message)))
  const film = {
    project: '',
    revision: '',
    scenes: {},
    film: { version: 2 as const, width: 2, height: 2, fps: 30, scenes: [] },
  }
  exports.start('session', scratchFolder(), '', async () => film)
  await exports.whenEnded()
  expect(exports.status('session')).toMatchObject({ status: 'error', error })
})
