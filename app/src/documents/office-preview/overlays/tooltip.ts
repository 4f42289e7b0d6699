/** The tooltip of a toolbar button in the workspace page, which reaches down onto a document view. */
import fs from 'node:fs'
import path from 'node:path'
import type { BrowserWindow, WebContents } from 'electron'
import { pageScript } from '../../../lib/page-script'
import { quietly } from '../../../lib/quietly'
import { addView, setViewVisible } from '../../../window/view-layers'
import type { Bounds } from '../channels'
import { createOverlayView, type OverlayNeeds } from './overlay-view'

const OFFICE_TOOLTIP_VIEW_PARTITION = 'orvo-office-preview-tooltip'
const OFFICE_TOOLTIP_ELEMENT_ID = 'orvo-office-preview-toolbar-tooltip'
const OFFICE_TOOLTIP_GAP = 10
const OFFICE_TOOLTIP_ARROW_HEIGHT = 4
const OFFICE_TOOLTIP_BODY_HEIGHT = 35
const OFFICE_TOOLTIP_HEIGHT = OFFICE_TOOLTIP_ARROW_HEIGHT + OFFICE_TOOLTIP_BODY_HEIGHT
const MARGIN = 8
const MAX_TEXT_LENGTH = 256

export type TooltipOverlay = ReturnType<typeof createDefaultTooltipOverlay>

export function createDefaultTooltipOverlay(needs: OverlayNeeds, win: BrowserWindow) {
  const { view, run, close } = createOverlayView(needs, win, {
    html: fs.readFileSync(path.join(__dirname, 'page', 'tooltip.html'), 'utf8'),
    partition: OFFICE_TOOLTIP_VIEW_PARTITION,
  })
  /** Counts the tooltips, so that one which is drawn too late isn't shown any more. */
  let revision = 0

  return {
    /** Returns before the text is drawn. The anchor is in window coordinates. */
    show(anchor: Bounds, content: string): boolean {
      hide()
      try {
        const { arrowX, ...bounds } = placeTooltip(anchor, content, win.getContentBounds().width)
        view.setBounds(bounds)
        addView(win, view, 'tooltip')
        draw(content.slice(0, MAX_TEXT_LENGTH), arrowX)
        return true
      } catch {
        return false // the window is closing
      }
    },
    hide,
    dispose() {
      hide()
      close()
    },
  }

  async function draw(text: string, arrowX: number) {
    const drawing = revision
    const isDrawn = await run(`{
      const tooltip = document.getElementById('${OFFICE_TOOLTIP_ELEMENT_ID}')
      tooltip.style.setProperty('--tooltip-arrow-x', '${arrowX}px')
      tooltip.textContent = ${JSON.stringify(text)}
      true
    }`)
    if (!isDrawn || drawing !== revision) return
    quietly(() => view.setVisible(true))
  }

  function hide() {
    revision++
    quietly(() => setViewVisible(win, view, false))
  }
}

/** Centred under the anchor as far as the window allows; the arrow keeps pointing at the anchor. */
export function placeTooltip(anchor: Bounds, content: string, windowWidth: number) {
  const width = estimateTooltipWidth(content)
  const centre = anchor.x + anchor.width / 2
  const x = Math.max(MARGIN, Math.min(Math.round(centre - width / 2), windowWidth - width - MARGIN))
  return {
    x,
    y: anchor.y + anchor.height + OFFICE_TOOLTIP_GAP,
    width,
    height: OFFICE_TOOLTIP_HEIGHT,
    arrowX: Math.max(MARGIN, Math.min(width - MARGIN, centre - x)),
  }
}

/** The view needs its size before its page can measure anything. */
function estimateTooltipWidth(content: string): number {
  let width = 16
  for (const character of content.slice(0, MAX_TEXT_LENGTH)) width += character > '\xff' ? 12 : 7
  return Math.max(32, Math.min(width, 256))
}

/** For a view whose tooltip overlay could not be made. An empty text removes the tooltip. */
export function drawTooltipInPage(page: WebContents, view: Bounds, anchor: Bounds, text: string) {
  const tooltip = {
    id: OFFICE_TOOLTIP_ELEMENT_ID,
    text: text.slice(0, MAX_TEXT_LENGTH),
    centre: anchor.x + anchor.width / 2 - view.x,
    top: anchor.y + anchor.height + OFFICE_TOOLTIP_GAP + OFFICE_TOOLTIP_ARROW_HEIGHT - view.y,
  }
  try {
    const script = pageScript(path.join(__dirname, 'page', 'inline-tooltip.page.js'), tooltip)
    page.executeJavaScript(script).catch(() => {}) // nothing but the tooltip is lost
    return true
  } catch {
    return false
  }
}
