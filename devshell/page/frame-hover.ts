/**
 * Chromium tells a page that the mouse has gone into a frame with a process of its own, but not for a mouse that is
 * driven from outside. Such a frame gets its `:hover` here.
 */
import type { Point } from 'electron'
import type { Page } from './page.ts'

export function createFrameHover(page: Page) {
  let hasForeignFrame = false
  let isReady = false
  let hovered: number | undefined
  page.handle({
    foreignFrame() {
      hasForeignFrame = true
    },
    'DOM.documentUpdated'() {
      isReady = false
    },
  })

  async function prepare() {
    isReady = true
    hovered = undefined
    await page.send('DOM.enable')
    await page.send('DOM.getDocument', { depth: 0 })
    await page.send('CSS.enable')
  }

  async function frameAt({ x, y }: Point): Promise<number | undefined> {
    const place = { x: Math.round(x), y: Math.round(y) }
    const { backendNodeId } = await page.send('DOM.getNodeForLocation', place)
    const { node } = await page.send('DOM.describeNode', { backendNodeId })
    if (node.localName !== 'iframe') return
    const { nodeIds } = await page.send('DOM.pushNodesByBackendIdsToFrontend', {
      backendNodeIds: [backendNodeId],
    })
    return nodeIds[0]
  }

  return async function hoverFrame(point: Point) {
    if (!hasForeignFrame) return
    try {
      if (!isReady) await prepare()
      const before = hovered
      hovered = await frameAt(point)
      if (hovered === before) return
      const force = (nodeId: number | undefined, forcedPseudoClasses: string[]) =>
        nodeId && page.send('CSS.forcePseudoState', { nodeId, forcedPseudoClasses })
      await force(before, [])
      await force(hovered, ['hover'])
    } catch {
      // The page, or the frame that was hovered, has gone.
    }
  }
}
