import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { watchPetPublishers } from './main-window-link'

const frame = (routingId: number, frameTreeNodeId = routingId) => ({
  isDestroyed: () => false,
  processId: 1,
  routingId,
  frameTreeNodeId,
})

test('tasks leave with their document and those inside it, not with a download', () => {
  const mainFrame = { framesInSubtree: [frame(1), frame(2), frame(3)] }
  const page = Object.assign(new EventEmitter(), { id: 5, mainFrame, isDestroyed: () => false })
  const released = new Set<string>()
  watchPetPublishers(page as never, {
    releaseSender: id => void released.add(`page ${id}`),
    releaseFrame: (_id, _processId, routingId) => void released.add(`frame ${routingId}`),
  })

  page.emit('did-start-navigation', { isMainFrame: true, frame: frame(1) })
  page.emit('did-stop-loading')
  expect([...released]).toEqual([])

  page.emit('did-start-navigation', { isMainFrame: false, frame: frame(2) })
  mainFrame.framesInSubtree = [frame(1), frame(4, 2)]
  page.emit('did-frame-navigate', {}, '', 200, '', false, 1, 4)
  expect([...released]).toEqual(['frame 2', 'frame 3'])

  page.emit('did-navigate', {}, '')
  expect(released).toContain('page 5')
})
