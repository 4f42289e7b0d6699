/*
 * Runs the watcher on real files in a scratch home, with its pauses cut to 20 ms, and collects the
 * event types that it reports. Reports come late, so the tests poll for what they expect; watchers
 * that should stay silent are checked last, once another has reported.
 */
import fs from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchHome } from '../preview.fixture'
import { createLocalPreviewWatcher } from './watcher'

function watch(file: string, watchRoot?: string) {
  const events: string[] = []
  const { close } = createLocalPreviewWatcher(file, ({ eventType }) => events.push(eventType), {
    initialStat: fs.statSync(file),
    watchRoot,
    debounceMs: 20,
    stabilityMs: 20,
    pollIntervalMs: 20,
  })
  onTestFinished(close)
  return { events, close }
}

test('a burst of writes is one change; a folder in its place means that the file is deleted', async () => {
  const { write } = scratchHome()
  const file = write('a.txt')
  const [closed, { events }] = [watch(file), watch(file)]
  closed.close()
  for (const content of ['1', '22', '333']) write('a.txt', content)
  await expect.poll(() => events).toEqual(['changed'])
  fs.rmSync(file)
  // `inspect` accepts only a regular file, so the folder counts as missing.
  fs.mkdirSync(file)
  await expect.poll(() => events).toEqual(['changed', 'deleted'])
  fs.rmdirSync(file)
  write('a.txt')
  await expect.poll(() => events).toEqual(['changed', 'deleted', 'recreated'])
  expect(closed.events).toEqual([])
})

test("an asset's change counts only for a file with a watch root", async () => {
  const { at, write } = scratchHome()
  const file = write('site/index.html')
  write('site/css/a.css')
  const [alone, withAssets] = [watch(file), watch(file, at('site'))]
  // Writes anew at each try; the 200 ms between tries leave time for the quiet period and the
  // second look. The file directly in the root is noticed even where recursive watching fails.
  await expect
    .poll(() => write('site/css/a.css') && write('site/b.css') && withAssets.events, {
      interval: 200,
    })
    .toContain('changed')
  expect(alone.events).toEqual([])
})

test('files on a server that hangs hold only few file threads', async () => {
  const { write } = scratchHome()
  const files = Array.from({ length: 9 }, (_, at) => write(`${at}.txt`))
  const stat = vi.spyOn(fs.promises, 'stat').mockReturnValue(new Promise(() => {}))
  onTestFinished(() => stat.mockRestore())
  for (const file of files) watch(file)
  // Nine watchers each ask for a lookup, but `foreignFiles` lets only two through while neither is
  // answered.
  await expect.poll(() => stat.mock.calls.length).toBe(2)
})
