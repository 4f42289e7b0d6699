/*
 * Plays short scripts of page events on a fake page and checks what both kinds of watcher report.
 * `openPage` supplies the page, the script player and a snapshot of frame 1, and both watchers are
 * registered before a script runs, since they hear only later events. A table row gives the
 * script, the outcomes in order, and how often the callback for frame 1 is called.
 */
import { EventEmitter } from 'node:events'
import type { WebContents } from 'electron'
import { expect, test, vi } from 'vitest'
import { readFrameSnapshot } from '../lib/frames'
import { watchDocument, watchNavigations } from './navigation-watcher'

const URL = 'https://next.test/'

/** A page with two child frames, which sends Electron's events in Electron's order. */
function openPage() {
  const frames = [0, 1, 2].map(id => ({
    url: 'https://old.test/',
    processId: 1,
    routingId: id,
    frameTreeNodeId: id,
    isDestroyed: () => false,
  }))
  const page = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    mainFrame: { framesInSubtree: frames },
  })
  const steps = {
    start: (id: number) =>
      page.emit('did-start-navigation', { url: URL, isMainFrame: !id, frame: frames[id] }),
    commit(id: number) {
      // The frame needs its new id before the event goes out, because the watcher looks for the
      // event's ids among the page's frames. The snapshot of frame 1, taken earlier, keeps the old
      // id.
      frames[id]!.processId++
      page.emit('did-frame-navigate', {}, URL, 200, '', !id, frames[id]!.processId, id)
      if (!id) page.emit('did-navigate', {}, URL)
    },
    fail: (code: number) => page.emit('did-fail-load', {}, code, '', URL, true, 1, 0),
    stop: () => page.emit('did-stop-loading'),
    crash: () => page.emit('render-process-gone'),
  }
  const play = (script: string) => {
    // `start 0` becomes the name `start` and the value 0. A step without a number gets NaN, which
    // `stop` and `crash` ignore.
    for (const [name, value] of script.split(', ').map(step => step.split(' ')))
      steps[name as keyof typeof steps](Number(value))
  }
  const contents = page as unknown as WebContents
  return { contents, play, document: { ...readFrameSnapshot(frames[1] as never)!, contents } }
}

// Where the top page overtakes frame 1, `commit 0` clears every pending navigation, so `stop`
// reports nothing as stayed. The later crash adds no second call, because the document watcher has
// already removed its listeners.
test.each([
  ['a page arrives', 'start 0, commit 0, stop', ['replaced 0'], 1],
  ['a download', 'start 0, stop', ['stayed 0'], 0],
  ['an aborted load', 'start 0, fail -3, stop', ['stayed 0'], 0],
  ['an error page', 'start 0, fail -105, stop', ['replaced 0'], 1],
  ['the frame itself moves on', 'start 1, start 2, commit 1, stop', ['replaced 1', 'stayed 2'], 1],
  ['its neighbour moves on', 'start 2, commit 2, stop', ['replaced 2'], 0],
  ['the top page overtakes it', 'start 1, start 0, commit 0, stop, crash', ['replaced 0'], 1],
  ['a crash', 'crash', [], 1],
])('%s', (_case, script, outcomes, timesGone) => {
  const { contents, play, document } = openPage()
  const seen: string[] = []
  watchNavigations(contents, {
    replaced: ({ from }) => seen.push(`replaced ${from?.frameTreeNodeId}`),
    stayed: ({ from }) => seen.push(`stayed ${from?.frameTreeNodeId}`),
  })
  const onGone = vi.fn()
  watchDocument(document, onGone)
  play(script)
  expect(seen).toEqual(outcomes)
  expect(onGone).toHaveBeenCalledTimes(timesGone)
})
