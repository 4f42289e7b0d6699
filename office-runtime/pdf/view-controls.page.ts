/** The toolbar's page number, zoom and search. */
import { FindState, type PDFViewer } from 'pdfjs-dist/web/pdf_viewer.mjs'
import { shortcutKey } from '../../app/src/lib/shortcut-key.page'
import { html } from '../page/dom.page'
import { ICONS } from '../page/icons.page'
import { translate } from '../page/setting.page'
import { button, type Control, select, separator } from '../page/toolbar.page'

const PERCENTAGES = [50, 75, 100, 125, 150, 200, 300, 400]
/**
 * 200 pixels of wheel movement double or halve the zoom.
 */
const WHEEL_PIXELS_PER_DOUBLING = 200
/**
 * The most that one wheel event counts for: 2 ** (40 / 200) is about 1.15, so one event changes
 * the zoom by some 15%, however far a mouse wheel jumps.
 */
const MAX_WHEEL_PIXELS = 40
const LABELS = translate({
  en: {
    page: 'Page',
    zoom: 'Zoom',
    zoomIn: 'Zoom in',
    zoomOut: 'Zoom out',
    fitWidth: 'Fit width',
    fitPage: 'Fit page',
    search: 'Search',
    previous: 'Previous match',
    next: 'Next match',
  },
  zh: {
    page: '页码',
    zoom: '缩放',
    zoomIn: '放大',
    zoomOut: '缩小',
    fitWidth: '适合宽度',
    fitPage: '适合页面',
    search: '搜索',
    previous: '上一个',
    next: '下一个',
  },
})

export function viewControls(viewer: PDFViewer, refresh: () => void) {
  viewer.eventBus.on('pagechanging', refresh)
  viewer.eventBus.on('scalechanging', refresh)
  return {
    place: [pageNumber(viewer), separator(), ...zoom(viewer)],
    search: search(viewer, refresh),
  }
}

function pageNumber(viewer: PDFViewer): Control {
  const field = input('page-number', LABELS.page)
  const total = html('span')
  const show = () => {
    field.value = String(viewer.currentPageNumber)
  }
  field.onfocus = () => field.select()
  // A refresh passes the field by while it has the focus, so it is brought up to date on leaving.
  field.onblur = show
  // Moving the focus away makes the browser fire `change` first, and that handler turns the page.
  // While an input method composes, Enter only confirms its text.
  field.onkeydown = ({ key, isComposing }) =>
    void (key === 'Enter' && !isComposing && viewer.container.focus())
  field.onchange = () => {
    // NFKC turns full-width digits, as Chinese input methods can type them, into plain ones.
    const page = parseInt(field.value.normalize('NFKC'), 10)
    // Without a number, or with 0, the page stays. Of 40 pages, "99" leads to page 40 and "-3" to
    // page 1.
    if (page) viewer.currentPageNumber = Math.min(Math.max(page, 1), viewer.pagesCount)
    show()
  }
  viewer.eventBus.on('pagechanging', show)
  return {
    element: html('label', { className: 'page-count' }, field, total),
    refresh() {
      // Read anew each time, since the viewer has no pages until it gets its document.
      total.textContent = `/ ${viewer.pagesCount}`
      if (document.activeElement !== field) show()
    },
  }
}

function zoom(viewer: PDFViewer): Control[] {
  // A pinch on a touchpad arrives as the wheel with Ctrl.
  const zoomByWheel = (event: WheelEvent) => {
    if (!event.ctrlKey && !event.metaKey) return
    // Otherwise the browser would zoom the whole window as well.
    event.preventDefault()
    const pixels = Math.min(Math.max(event.deltaY, -MAX_WHEEL_PIXELS), MAX_WHEEL_PIXELS)
    // Wheel movement up is negative and enlarges. As a power of two, equal movements up and down
    // cancel out: a `deltaY` of -20 gives 1.07, and 20 gives 0.93.
    const scaleFactor = 2 ** (-pixels / WHEEL_PIXELS_PER_DOUBLING)
    const { top } = viewer.container.getBoundingClientRect()
    // The point under the pointer stays in place. During the delay the pages are only stretched,
    // so a pinch doesn't draw them anew at every event.
    viewer.updateScale({ scaleFactor, origin: [event.x, event.y - top], drawingDelay: 200 })
  }
  // In a passive listener `preventDefault` would have no effect.
  viewer.container.addEventListener('wheel', zoomByWheel, { passive: false })

  const fits = Object.entries({ 'page-width': LABELS.fitWidth, 'page-fit': LABELS.fitPage })
  return [
    button({ label: LABELS.zoomOut, icon: ICONS.minus, run: () => viewer.decreaseScale() }),
    select({
      label: LABELS.zoom,
      choices: [...fits, ...PERCENTAGES.map(percent => [`${percent}%`, `${percent}%`] as const)],
      // A fit is recognised by its name, as its factor changes with the view. Any other zoom is
      // shown as a rounded percentage: 1.104 becomes "110%", and "page-actual" becomes "100%".
      value: () =>
        fits.find(([name]) => name === viewer.currentScaleValue)?.[0] ??
        `${Math.round(viewer.currentScale * 100)}%`,
      // pdf.js takes a factor or a name, so "150%" is handed over as "1.5", and "page-width" as it
      // is.
      run(value) {
        viewer.currentScaleValue = value.endsWith('%') ? String(parseFloat(value) / 100) : value
      },
    }),
    button({ label: LABELS.zoomIn, icon: ICONS.plus, run: () => viewer.increaseScale() }),
  ]
}

type Matches = { current: number; total: number }

/**
 * The field sends a `find` event, and the answers come back later through `hear`, which keeps the
 * count and has the toolbar redrawn.
 */
function search({ eventBus, container }: PDFViewer, refresh: () => void): Control[] {
  const field = Object.assign(input('search', LABELS.search), { placeholder: LABELS.search })
  const count = html('output', { className: 'matches' })
  let matches: Matches | undefined
  const find = (type: '' | 'again', findPrevious = false) =>
    eventBus.dispatch('find', { type, query: field.value, highlightAll: true, findPrevious })
  const hear = ({ state, matchesCount }: { state?: number; matchesCount: Matches }) => {
    // A count that comes without a state is taken too. While a search is pending, the earlier
    // value stands.
    if (state !== FindState.PENDING) matches = matchesCount
    refresh()
  }
  const searchAnew = () => {
    // The old count belongs to the old text.
    matches = undefined
    find('')
  }
  eventBus.on('updatefindmatchescount', hear)
  eventBus.on('updatefindcontrolstate', hear)

  field.oninput = searchAnew
  field.onkeydown = ({ key, shiftKey, isComposing }) => {
    if (isComposing) return
    if (key === 'Enter') find('again', shiftKey)
    if (key !== 'Escape') return
    // A value set by code fires no `input` event, so the search is started by hand. With an empty
    // text it takes the highlights away.
    field.value = ''
    searchAnew()
    container.focus()
  }
  // Listens on the window, so that the shortcut works wherever the focus is.
  addEventListener('keydown', event => {
    if (!(event.ctrlKey || event.metaKey) || shortcutKey(event) !== 'f') return
    event.preventDefault()
    field.focus()
    field.select()
  })

  const step = (label: string, icon: string, isBack: boolean) =>
    button({ label, icon, isEnabled: () => !!matches?.total, run: () => find('again', isBack) })
  return [
    {
      element: html('label', { className: 'search-box' }, field, count),
      refresh() {
        // An emptied field shows no count, whereas a text that isn't found shows "0/0".
        count.value = field.value && matches ? `${matches.current}/${matches.total}` : ''
      },
    },
    step(LABELS.previous, ICONS.up, true),
    step(LABELS.next, ICONS.down, false),
  ]
}

const input = (className: string, label: string) =>
  html('input', { className: `tool ${className}`, title: label, ariaLabel: label })
