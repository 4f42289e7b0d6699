/** The page's zoom. Until the user picks one, the page shrinks to the view's width. */
import { ICONS } from '../../page/icons.page'
import { host } from '../../page/setting.page'
import { button, type Control } from '../../page/toolbar.page'
import { LABELS } from './labels.page'

const STORAGE_KEY = 'aidocs.zoom'
const PERCENTAGES = [25, 50, 75, 90, 100, 110, 125, 150, 200, 300]
const FULLSCREEN_MOST = 150
const DESK_MARGIN_PIXELS = 32

export function createZoom(desk: HTMLElement, page: HTMLElement, widthPoints: number): Control[] {
  const saved = () => PERCENTAGES.find(one => String(one) === localStorage.getItem(STORAGE_KEY))
  let chosen = saved()
  let isFullscreen = false
  let percent = 100
  const fit = button({ label: LABELS.fit, run: () => choose(undefined) })
  const step = (label: string, icon: string, next: () => number | undefined) =>
    button({ label, icon, run: () => choose(next() ?? percent) })

  // Full screen fills the width, and leaves the user's own zoom for afterwards.
  host.onMenuCommand(command => {
    isFullscreen = command === 'zoom-enter-fullscreen'
    chosen = isFullscreen ? undefined : saved()
    apply()
  })
  addEventListener('resize', apply)
  apply()
  return [
    step(LABELS.zoomOut, ICONS.minus, () => PERCENTAGES.findLast(one => one < percent)),
    fit,
    step(LABELS.zoomIn, ICONS.plus, () => PERCENTAGES.find(one => one > percent)),
  ]

  function choose(wanted: number | undefined) {
    chosen = wanted
    if (!isFullscreen) localStorage.setItem(STORAGE_KEY, String(wanted ?? ''))
    apply()
  }

  function apply() {
    const fitting = Math.floor(((desk.clientWidth - DESK_MARGIN_PIXELS) / widthPoints) * 75)
    const before = percent
    percent =
      chosen ?? Math.max(Math.min(fitting, isFullscreen ? FULLSCREEN_MOST : 100), PERCENTAGES[0]!)
    fit.element.textContent = `${percent}%`
    if (percent === before) return
    const top = (desk.scrollTop * percent) / before
    page.style.zoom = `${percent}%`
    desk.scrollTop = top
  }
}
