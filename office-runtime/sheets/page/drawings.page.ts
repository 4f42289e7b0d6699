/** Pictures and charts above the cells. They take no part in any gesture, so they can't be moved or deleted. */
import {
  DRAWING_OBJECT_LAYER_INDEX,
  IRenderManagerService,
  Image as Picture,
  SheetSkeletonManagerService,
  type SpreadsheetSkeleton,
} from '@univerjs/preset-sheets-core'
import { drawChart } from '../../page/chart.page'
import { html } from '../../page/dom.page'
import type { Corner, Drawing } from '../model'
import type { Grid } from './grid.page'
import { LABELS } from './labels.page'
import { UNIT_ID } from './univer.page'

/** Enough for a sharp screen, or for some zoom. */
const PIXEL_RATIO = 2
/**
 * Counted before PIXEL_RATIO is applied, so a canvas has at most 4000 pixels on a side.
 */
const MAX_SIDE = 2000
const FRAME = {
  line: '#8f959e',
  fill: '#8f959e1a',
  text: '#747a83',
  font: '12px system-ui, sans-serif',
}

export function showDrawings(grid: Grid) {
  const render = grid.injector.get(IRenderManagerService).getRenderUnitById(UNIT_ID)!
  const pictures = new Map<Drawing, Picture>()

  render.with(SheetSkeletonManagerService).currentSkeleton$.subscribe(current => {
    if (!current) return
    // The map keeps the pictures of sheets shown earlier too, so all are hidden before those of
    // the current sheet are placed.
    for (const picture of pictures.values()) picture.hide()
    for (const drawing of grid.openedSheet(current.sheetId)?.drawings ?? []) {
      const [from, to] = [drawing.from, drawing.to].map(corner => pointOf(corner, current.skeleton))
      const box = { left: from!.x, top: from!.y, width: to!.x - from!.x, height: to!.y - from!.y }
      // Skipped before it is added, so a drawing without a visible area isn't painted until it has
      // one.
      if (box.width < 1 || box.height < 1) continue
      const picture = pictures.get(drawing) ?? add(drawing)
      picture.transformByState(box)
      picture.show()
    }
  })

  // The map's size is read before the new entry goes in: the first picture gets key drawing-0 and
  // zIndex 0, the next one 1, above it.
  function add(drawing: Drawing): Picture {
    const source =
      drawing.kind === 'picture'
        ? { url: grid.file.pictures[drawing.picture] }
        : { image: paint(drawing) as unknown as HTMLImageElement }
    const picture = new Picture(`drawing-${pictures.size}`, {
      ...source,
      evented: false,
      zIndex: pictures.size,
    })
    pictures.set(drawing, picture)
    render.scene.addObject(picture, DRAWING_OBJECT_LAYER_INDEX)
    return picture
  }
}

function pointOf({ row, column, rowOffset, columnOffset }: Corner, skeleton: SpreadsheetSkeleton) {
  const { startX, endX, startY, endY } = skeleton.getNoMergeCellWithCoordByIndex(row, column)
  // An offset ends at its cell's edge: in a column from 100 to 164, an offset of 80 gives 164, not
  // 180.
  return { x: Math.min(startX + columnOffset, endX), y: Math.min(startY + rowOffset, endY) }
}

function paint(drawing: Exclude<Drawing, { kind: 'picture' }>): HTMLCanvasElement {
  // A side of 0.4 becomes 1, since a canvas without width or height can't be drawn, and 3000
  // becomes 2000. The picture is then stretched to its place in the grid.
  const side = (length: number) => Math.min(Math.max(Math.round(length), 1), MAX_SIDE)
  const [width, height] = [side(drawing.box.width), side(drawing.box.height)]
  const canvas = html('canvas', { width: width * PIXEL_RATIO, height: height * PIXEL_RATIO })
  const context = canvas.getContext('2d')!
  const isChart = drawing.kind === 'chart'
  context.scale(PIXEL_RATIO, PIXEL_RATIO)
  context.fillStyle = isChart ? '#fff' : FRAME.fill
  context.fillRect(0, 0, width, height)
  if (isChart) {
    context.drawImage(drawChart(drawing.chart, width, height, PIXEL_RATIO), 0, 0, width, height)
  } else {
    Object.assign(context, {
      fillStyle: FRAME.text,
      font: FRAME.font,
      textAlign: 'center',
      textBaseline: 'middle',
    })
    const lines = (drawing.text || LABELS[drawing.what]).split('\n')
    lines.forEach((line, index) => {
      // Lines are 16 apart around the middle: two lie at -8 and 8, three at -16, 0 and 16.
      context.fillText(line, width / 2, height / 2 + (index - (lines.length - 1) / 2) * 16)
    })
    // Still in force for the frame below, which is therefore dashed here and solid around a chart.
    context.setLineDash([4, 3])
  }
  context.strokeStyle = isChart ? '#d9d9d9' : FRAME.line
  // Inset by half the line's width, or the canvas edge would cut off its outer half.
  context.strokeRect(0.5, 0.5, width - 1, height - 1)
  return canvas
}
