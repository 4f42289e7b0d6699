/** Finds elements in a page's frames for the played user (user.ts), and chooses files in the page's file chooser. */
import type { Point, WebFrameMain } from 'electron'
import { makers } from '../makers.ts'
import type { Frames } from './frames.ts'
import type { Page } from './page.ts'

export function createElements(page: Page, frames: Frames) {
  return {
    answerChoosers,
    middleOf,

    async pickFiles(frame: WebFrameMain, selector: string, files: string[]) {
      const element = await find(frame, selector)
      const chosen = Promise.withResolvers<void>()
      await answerChoosers(async () => files, chosen.resolve)
      const functionDeclaration = 'function () { this.click() }'
      await page.send('Runtime.callFunctionOn', {
        ...element,
        functionDeclaration,
        userGesture: true,
      })
      await chosen.promise
    },
  }

  /** Scrolls the element into view. The point is in CSS pixels of the top frame's viewport. */
  async function middleOf(frame: WebFrameMain, selector: string): Promise<Point> {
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
      return middleOf(frame, selector) // the page has drawn it anew since it was found
    }
    const [left, top, , , right, bottom] = quads[0]
    return { x: (left + right) / 2, y: (top + bottom) / 2 }
  }

  /** From now on `choose` supplies the files whenever the page opens its file chooser. */
  async function answerChoosers(
    choose: (isMultiple: boolean) => Promise<string[]>,
    onChosen?: () => void,
  ) {
    const answer = async ({ mode, backendNodeId }: { mode: string; backendNodeId: number }) => {
      const files = await makers.duringDialog(() => choose(mode === 'selectMultiple'))
      await page.send('DOM.setFileInputFiles', { backendNodeId, files })
    }
    // Not awaited: the page's other events go on while the user chooses.
    page.handle({
      'Page.fileChooserOpened': opened => void answer(opened).then(onChosen, onChosen),
    })
    await page.send('Page.setInterceptFileChooserDialog', { enabled: true }).catch(() => {}) // the page has gone
  }

  async function find(frame: WebFrameMain, selector: string): Promise<{ objectId: string }> {
    const { result } = await page.send('Runtime.evaluate', {
      uniqueContextId: await frames.byWebFrame(frame)!.document.pageWorld.promise,
      expression: `document.querySelector(${JSON.stringify(selector)})`,
    })
    if (result.subtype !== 'node') throw new Error(`No element "${selector}" in ${frame.url}`)
    return { objectId: result.objectId }
  }
}
