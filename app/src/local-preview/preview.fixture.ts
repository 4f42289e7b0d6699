/** A home folder with files, and a page with frames, for the tests of the previews. */
import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { onTestFinished, vi } from 'vitest'
import type { AttestedOwner } from '../bridge/frame-owner'
import { scratchFolder } from '../lib/scratch-folder.fixture'

/**
 * The host repeats the `vmId` that `ownerOf` reports, so the two have to change together.
 */
export const OWNER_ORIGIN = `https://n${'ab'.repeat(16)}.vm.orvodesk.test`

/**
 * Call it while a test is running: the clean-up is tied to the end of that test.
 */
export function scratchHome() {
  const home = scratchFolder()
  vi.stubEnv('ORVODESK_HOME', home)
  vi.stubEnv('ORVODESK_STATE_DIR', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  const at = (name: string) => path.join(home, name)
  // The default content is ten bytes, each equal to its offset: the range 2-4 must give "234".
  function write(name: string, content = '0123456789') {
    fs.mkdirSync(path.dirname(at(name)), { recursive: true })
    fs.writeFileSync(at(name), content)
    return at(name)
  }
  return { home, at, write }
}

export interface TestFrame {
  url: string
  parent: TestFrame | null
  frameTreeNodeId: number
  routingId: number
}

export function testPage() {
  const frames: TestFrame[] = []
  let lastId = 0
  function addFrame(parent: TestFrame | null, url = ''): TestFrame {
    const id = ++lastId
    const frame = { url, parent, frameTreeNodeId: id, routingId: id, processId: 1, detached: false }
    // Looks at the list at the time of the call, so a frame counts as destroyed once `removeFrame`
    // has taken it out.
    frames.push(Object.assign(frame, { isDestroyed: () => !frames.includes(frame) }))
    return frame
  }
  // The same array that `addFrame` extends, so frames added later appear in the subtree too.
  const top = Object.assign(addFrame(null, `${OWNER_ORIGIN}/chat`), { framesInSubtree: frames })
  const contents = Object.assign(new EventEmitter(), {
    id: 7,
    mainFrame: top,
    isDestroyed: () => false,
  })
  // The spread copies the frame's address and ids as they are now, while `frame` stays the live
  // object.
  const ownerOf = (frame: TestFrame) =>
    ({
      ...frame,
      frame,
      contents,
      ownerOrigin: OWNER_ORIGIN,
      caller: { vmId: 'ab'.repeat(16) },
      localDeviceId: 'device',
      authorizationGeneration: 0,
    }) as unknown as AttestedOwner
  const removeFrame = (frame: TestFrame) => frames.splice(frames.indexOf(frame), 1)
  return { top, contents, addFrame, removeFrame, ownerOf }
}
