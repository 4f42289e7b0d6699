import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { prepareBundleWorker } from './bundle-worker.fixture'
import { createBundleWorker } from './bundle-worker-protocol'

const FILM = {
  version: 2 as const,
  width: 320,
  height: 180,
  fps: 30,
  scenes: [{ id: 'intro', name: '', durationFrames: 6, elements: [] }],
}

/** The processes that `pgrep` finds. */
function find(...search: string[]): number[] {
  try {
    return execFileSync('pgrep', search, { encoding: 'utf8' }).trim().split('\n').map(Number)
  } catch {
    return [] // there are none
  }
}

it('compiles on after its compiler has died, and ends when nobody needs it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const folder = scratchFolder()
  const { script, layout } = prepareBundleWorker(folder)
  const worker = createBundleWorker({ layout, script })
  onTestFinished(() => worker.dispose())
  const project = path.join(folder, 'project')
  fs.mkdirSync(project)
  const compile = (name: string) => {
    const output = path.join(folder, name)
    return worker.compilePreview({ project, revision: '', film: FILM, scenes: {}, output })
  }

  await compile('first')
  const [process_] = find('-f', script)
  const [compiler] = find('-P', String(process_))
  process.kill(compiler!, 'SIGKILL')
  await Promise.all([compile('second'), compile('third')])
  expect(find('-f', script)).toEqual([process_])

  vi.advanceTimersByTime(299_000)
  await compile('fourth')
  vi.advanceTimersByTime(299_000)
  expect(find('-f', script)).toEqual([process_])
  vi.advanceTimersByTime(2000)
  await compile('fifth')
  expect(find('-f', script)).not.toContain(process_)
})
