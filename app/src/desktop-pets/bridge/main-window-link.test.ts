/*
 * Drives the link between the main window and the pet with fake pages and frames. Navigation
 * events are emitted by hand while the list of frames changes between them, and the released ids
 * are collected. For the pushes, fake timers decide when a burst of reports ends.
 */
import { EventEmitter } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DesktopPetState, PetState } from '../records'
import { createPetPushes, watchPetPublishers } from './main-window-link'

/**
 * By default a frame sits in a tree node of its own number; frame(4, 2) is a new document in the
 * place of frame 2.
 */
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

  // A navigation that stops loading without did-navigate, as a download does, has replaced no
  // document.
  page.emit('did-start-navigation', { isMainFrame: true, frame: frame(1) })
  page.emit('did-stop-loading')
  expect([...released]).toEqual([])

  // Frame 2 gets a new document, and frame 3, which was inside it, goes too. No event names 3; it
  // is found by its absence from the list.
  page.emit('did-start-navigation', { isMainFrame: false, frame: frame(2) })
  mainFrame.framesInSubtree = [frame(1), frame(4, 2)]
  page.emit('did-frame-navigate', {}, '', 200, '', false, 1, 4)
  expect([...released]).toEqual(['frame 2', 'frame 3'])

  page.emit('did-navigate', {}, '')
  expect(released).toContain('page 5')
})

test('a burst of reports is one push, and the pictures come only with changed settings', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const pushed: string[] = []
  // Each push is noted as its channel, its action key and whether picture data went with it.
  const page = {
    url: 'https://work.orvodesk.test/',
    isDestroyed: () => false,
    send: (channel: string, state: PetState) =>
      pushed.push(`${channel} ${state.actionKey} ${JSON.stringify(state).includes('data:')}`),
  }
  const idlePreview = { frames: ['data:'], fallbackImage: 'data:' }
  const pictures = { selectedPet: { idlePreview }, pet: { idlePreview, thumbnail: 'data:' } }
  const report = (actionKey: string, revision: number) =>
    push({ ...pictures, actionKey, revision } as PetState)
  const push = createPetPushes({
    getMainWindow: () =>
      ({
        isDestroyed: () => false,
        webContents: { isDestroyed: () => false, mainFrame: { framesInSubtree: [page] } },
      }) as never,
    getDesktopPetState: () => ({ ...pictures }) as unknown as DesktopPetState,
  })

  for (const key of ['1', '2', '3']) report(key, 1)
  vi.runAllTimers()
  report('4', 1)
  vi.runAllTimers()
  // Three reports give one push with the last key, and the settings follow because revision 1 is
  // new. The fourth report has the same revision, so no settings go with it. The settings state
  // here has no actionKey, hence undefined.
  expect(pushed).toEqual([
    'desktop-pets:changed 3 false',
    'DesktopPetStateChanged undefined true',
    'desktop-pets:changed 4 false',
  ])
})
