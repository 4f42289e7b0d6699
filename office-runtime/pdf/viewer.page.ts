/** The scrolling pages, and the place and zoom that a reader comes back to. */
import { AnnotationEditorType, AnnotationMode, type PDFDocumentProxy } from 'pdfjs-dist'
import {
  EventBus,
  PDFFindController,
  PDFLinkService,
  PDFViewer,
} from 'pdfjs-dist/web/pdf_viewer.mjs'
import { errorMessage } from '../../app/src/lib/coded-error'
import { unreadable } from '../package/failure'
import { html } from '../page/dom.page'
import { query } from '../page/setting.page'
import { type ReadingState, recall, remember } from './reading-state.page'

/** The client's names for a zoom, where pdf.js has another. */
const ZOOMS: Record<string, string> = { 'actual-size': 'page-actual' }
const USUAL_ZOOM = 'page-width'

export function createViewer(main: HTMLElement, hasForms: boolean): PDFViewer {
  const container = html('div', { className: 'pages', tabIndex: 0 })
  container.append(html('div', { className: 'pdfViewer' }))
  main.append(container)

  const eventBus = new EventBus()
  const linkService = new PDFLinkService({ eventBus, ignoreDestinationZoom: true })
  linkService.externalLinkEnabled = false
  const viewer = new PDFViewer({
    container,
    eventBus,
    linkService,
    findController: new PDFFindController({ eventBus, linkService }),
    annotationMode: hasForms ? AnnotationMode.ENABLE_FORMS : AnnotationMode.ENABLE,
    annotationEditorMode: AnnotationEditorType.DISABLE,
    enableAutoLinking: false,
  })
  linkService.setViewer(viewer)
  return viewer
}

/** Resolves once a page is drawn. */
export async function showDocument(viewer: PDFViewer, pdf: PDFDocumentProxy, fileKey: string) {
  const { eventBus, container } = viewer
  // A file that was changed outside is loaded again, and the reader stays where he was.
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  const zoom = navigation?.type === 'reload' ? null : query.get('zoom')
  const start = zoom
    ? { page: 1, zoom: ZOOMS[zoom] ?? zoom }
    : (recall(fileKey) ?? { page: 1, zoom: USUAL_ZOOM })
  if (start.page > pdf.numPages) start.page = 1
  // The viewer would wait for ever for a page that can't be read.
  const [, startPage] = await Promise.all([pdf.getPage(1), pdf.getPage(start.page)]).catch(fail)

  let state: ReadingState = start
  eventBus.on('updateviewarea', ({ location }: { location: Place }) => {
    const { pageNumber, left, top } = location
    state = { page: pageNumber, zoom: viewer.currentScaleValue, left, top }
  })
  eventBus.on('pagesinit', () => {
    for (const page of container.querySelectorAll<HTMLElement>('.page')) {
      page.dataset.page = page.dataset.pageNumber
    }
    if (start.page > 1) viewer.getPageView(start.page - 1).setPdfPage(startPage)
    goTo(viewer, start)
    keepFitting(viewer)
  })
  const drawn = new Promise<{ error?: unknown }>(resolve => eventBus.on('pagerendered', resolve))
  const drawInFrames = drawWithoutFrames()
  ;(viewer.linkService as PDFLinkService).setDocument(pdf)
  viewer.setDocument(pdf)
  const { error } = await drawn
  drawInFrames()
  if (error) fail(error)
  addEventListener('pagehide', () => remember(fileKey, state))
}

/**
 * pdf.js draws for 15 ms in each animation frame. The view is hidden until the first page is drawn, and Chromium gives a page
 * that nobody sees one frame a second, or none at all in a minimised window. So timers take their place. Returns how to end this.
 */
function drawWithoutFrames(): () => void {
  const { requestAnimationFrame } = window
  // No frame has a negative number, so `cancelAnimationFrame` calls off no other one. pdf.js ignores the timer then.
  window.requestAnimationFrame = draw => -setTimeout(() => draw(performance.now()))
  return () => {
    window.requestAnimationFrame = requestAnimationFrame
  }
}

type Place = { pageNumber: number; left: number; top: number }

function goTo(viewer: PDFViewer, { page, zoom, left, top }: ReadingState) {
  viewer.currentPageNumber = page
  viewer.currentScaleValue = zoom
  if (top === undefined) return
  const destArray = [null, { name: 'XYZ' }, left, top, null]
  viewer.scrollPageIntoView({ pageNumber: page, destArray, allowNegativeOffset: true })
}

/** A zoom such as "page-width" follows the size of the view. */
function keepFitting(viewer: PDFViewer) {
  const size = () => `${viewer.container.offsetWidth} ${viewer.container.offsetHeight}`
  let fitted = size()
  new ResizeObserver(() => {
    if (fitted === size()) return
    fitted = size()
    const zoom = viewer.currentScaleValue
    if (zoom.startsWith('page-')) viewer.currentScaleValue = zoom
    viewer.update()
  }).observe(viewer.container)
}

function fail(error: unknown): never {
  throw unreadable('corrupted', errorMessage(error))
}
