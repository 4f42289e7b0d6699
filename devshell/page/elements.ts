/** Finds elements in a page's frames for the played user (user.ts), and chooses files for him. */
import type { Point, WebFrameMain } from 'electron'
import type { createFileChoosers } from './file-choosers.ts'
import type { Frames } from './frames.ts'
import type { Page } from './page.ts'

/** Some things never stand still. */
const LONGEST_MOVE_MS = 1000

type FileChoosers = ReturnType<typeof createFileChoosers>

export function createElements(page: Page, frames: Frames, { answerNext }: FileChoosers) {
  return {
    middleOf,

    async pickFiles(frame: WebFrameMain, selector: string, files: string[]) {
      const element = await find(frame, selector)
      const chosen = answerNext(files)
      const functionDeclaration = 'function () { this.click() }'
      await page.send('Runtime.callFunctionOn', {
        ...element,
        functionDeclaration,
        userGesture: true,
      })
      await chosen
    },
  }

  /**
   * Scrolls the element into view and, like a person, waits until it stands still: Chromium sends the mouse to where things were
   * drawn last. The point is in CSS pixels of the top frame's viewport.
   */
  async function middleOf(frame: WebFrameMain, selector: string): Promise<Point> {
    const end = Date.now() + LONGEST_MOVE_MS
    let before: Point | undefined
    for (;;) {
      const middle = await measure(frame, selector)
      const standsStill = middle.x === before?.x && middle.y === before.y
      // A frame that has just come isn't in its place yet.
      const isInView = middle.x >= 0 && middle.y >= 0
      if ((standsStill && isInView) || Date.now() > end) return middle
      before = middle
      await drawn(frame)
    }
  }

  async function measure(frame: WebFrameMain, selector: string): Promise<Point> {
    const element = await find(frame, selector)
    const { quads } = await page
      .send('DOM.scrollIntoViewIfNeeded', element)
      .then(() => page.send('DOM.getContentQuads', element))
      .catch(() => ({ quads: [] }))
    if (!quads.length) {
      const functionDeclaration = 'function () { return this.isConnected }'
      const { result } = await page.send('Runtime.callFunctionOn', {
        ...element,
        functionDeclaration,
      })
      if (result.value) throw new Error(`"${selector}" has no place on the page`)
      return measure(frame, selector) // the page has drawn it anew since it was found
    }
    const [left, top, , , right, bottom] = quads[0]
    return { x: (left + right) / 2, y: (top + bottom) / 2 }
  }

  /** A hidden page draws nothing. */
  function drawn(frame: WebFrameMain) {
    const inTwoFrames = 'requestAnimationFrame(() => requestAnimationFrame(done))'
    return evaluate(frame, `new Promise(done => { ${inTwoFrames}; setTimeout(done, 100) })`)
  }

  async function evaluate(frame: WebFrameMain, expression: string) {
    return page.send('Runtime.evaluate', {
      uniqueContextId: await frames.byWebFrame(frame)!.document.pageWorld.promise,
      expression,
      awaitPromise: true,
    })
  }

  async function find(frame: WebFrameMain, selector: string): Promise<{ objectId: string }> {
    const { result } = await evaluate(frame, `document.querySelector(${JSON.stringify(selector)})`)
    if (result.subtype !== 'node') throw new Error(`No element "${selector}" in ${frame.url}`)
    return { objectId: result.objectId }
  }
}
