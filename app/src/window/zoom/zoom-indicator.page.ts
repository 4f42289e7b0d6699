/**
 * A small panel that shows the page zoom after each change, with buttons to change it again. It hides by itself. It is
 * part of a page that isn't the client's, so it uses none of the page's styles, scripts or permissions.
 */
import type { ZoomCommand, ZoomState } from './zoom-messages'

export const HUD_HIDE_DELAY_MS = 2000
/** Clear of the window buttons that macOS draws over the page. */
const HUD_LEFT_PX = 78
const HUD_MARGIN_PX = 16
const HOST_ID = 'orvodesk-zoom-hud-host'

export interface ZoomHudOptions {
  /** Sends a command the way the page's own `AppCmd` does. */
  sendAppCommand: (name: string, argument: string) => unknown
  onZoomChanged: (listener: (state: ZoomState) => void) => unknown
}

/** Returns whether the panel exists, or will exist once the document has loaded. */
export function installZoomHud(options: ZoomHudOptions): boolean {
  if (!shouldInstallZoomHud(window)) return false
  const mount = () => mountHud(options)
  if (document.readyState === 'loading') {
    document.addEventListener('DOMContentLoaded', mount, { once: true })
  } else mount()
  return true
}

/** Frames share the zoom of their top page, which shows it for all of them. */
export function shouldInstallZoomHud(pageWindow: Window): boolean {
  return pageWindow === pageWindow.top
}

/** The zoom enlarges the panel too. This reverses it, so that the panel keeps its size and place on the screen. */
export function resolveHudPlacement(factor: number) {
  return { left: HUD_LEFT_PX / factor, top: HUD_MARGIN_PX / factor, scale: 1 / factor }
}

function mountHud({ sendAppCommand, onZoomChanged }: ZoomHudOptions) {
  if (!document.documentElement || document.getElementById(HOST_ID)) return

  const percentage = element('span', { class: 'percentage' }, '100%')
  const zoomOut = button('zoom_out', { 'aria-label': '缩小' }, icon('M2.5 7.5h10'))
  const zoomIn = button('zoom_in', { 'aria-label': '放大' }, icon('M2.5 7.5h10M7.5 2.5v10'))
  const divider = element('span', { class: 'divider' })
  const reset = button('zoom_reset', { class: 'text' }, '重置')
  const panel = element(
    'div',
    { class: 'panel', role: 'group', 'aria-label': '页面缩放', lang: 'zh-CN' },
    ...[percentage, zoomOut, zoomIn, divider, reset],
  )
  panel.style.pointerEvents = 'auto' // while the host around it lets the pointer through
  const host = element('div', { id: HOST_ID })
  host.style.cssText = HOST_STYLE
  const root = host.attachShadow({ mode: 'closed' })
  root.append(panel)
  addStyle(root)
  document.documentElement.append(host)

  let isPointerInside = false
  let hiding: ReturnType<typeof setTimeout> | undefined
  panel.addEventListener('pointerenter', () => {
    isPointerInside = true
    clearTimeout(hiding)
  })
  panel.addEventListener('pointerleave', () => {
    isPointerInside = false
    hideLater()
  })
  for (const type of ['pointerdown', 'click', 'dblclick']) {
    panel.addEventListener(type, event => event.stopPropagation())
  }
  onZoomChanged(show)

  function show({ factor, percent, canZoomIn, canZoomOut }: ZoomState) {
    if (!Number.isFinite(factor) || factor <= 0) return
    const { left, top, scale } = resolveHudPlacement(factor)
    host.style.left = `${left}px`
    host.style.top = `${top}px`
    panel.style.transform = `scale(${scale})`
    percentage.textContent = `${Number.isFinite(percent) ? percent : 100}%`
    zoomIn.disabled = canZoomIn === false
    zoomOut.disabled = canZoomOut === false
    host.style.display = 'block'
    hideLater()
  }

  function hideLater() {
    clearTimeout(hiding)
    if (isPointerInside) return
    hiding = setTimeout(() => {
      host.style.display = 'none'
    }, HUD_HIDE_DELAY_MS)
  }

  function button(cmd: ZoomCommand, attributes: Record<string, string>, content: Node | string) {
    const created = element('button', { type: 'button', ...attributes }, content)
    created.addEventListener('click', async () => {
      try {
        await sendAppCommand('NativeBrowserControl', JSON.stringify({ cmd }))
      } catch {
        // The panel shows the zoom that the client reports, and that hasn't changed.
      }
    })
    return created
  }
}

/** Creates elements one by one, since a page may forbid HTML from text. */
function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Record<string, string>,
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const created = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) created.setAttribute(name, value)
  created.append(...content)
  return created
}

/** An SVG element, since a page may forbid images. It has the colour of the text. */
function icon(strokes: string) {
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  svg.setAttribute('viewBox', '0 0 15 15')
  const path = document.createElementNS(svg.namespaceURI, 'path')
  path.setAttribute('d', strokes)
  svg.append(path)
  return svg
}

/** A page may forbid inline styles, but not constructed ones. */
function addStyle(root: ShadowRoot) {
  try {
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(PANEL_STYLE)
    root.adoptedStyleSheets = [sheet]
  } catch {
    root.prepend(element('style', {}, PANEL_STYLE))
  }
}

/** Inherits only the light or dark scheme from the page. */
const HOST_STYLE = `
  all: initial; color-scheme: inherit; display: none; position: fixed; z-index: 2147483647;
  pointer-events: none`

const PANEL_STYLE = `
  .panel {
    box-sizing: border-box; display: flex; align-items: center; width: max-content; height: 40px;
    padding: 0 4px 0 16px; border: 1px solid light-dark(#0000001a, #ffffff24); border-radius: 20px;
    background: light-dark(#fffffffa, #2b2f35fa); color: light-dark(#1f2329, #e6e8eb);
    box-shadow: 0 4px 16px light-dark(#0000001f, #00000066);
    font: 14px/20px system-ui, "PingFang SC", "Microsoft YaHei", sans-serif; white-space: nowrap;
    user-select: none; cursor: default; transform-origin: 0 0;
  }
  .percentage { min-width: 48px; font-weight: 600; font-variant-numeric: tabular-nums }
  button {
    display: grid; place-items: center; width: 32px; height: 32px; padding: 0; border: 0;
    border-radius: 16px; background: none; color: inherit; font: inherit; cursor: pointer;
  }
  button:hover { background: light-dark(#0000000f, #ffffff1a) }
  button:active { background: light-dark(#0000001a, #ffffff29) }
  button:focus-visible { outline: 2px solid light-dark(#2f6fed, #7aa5ff); outline-offset: -2px }
  button:disabled { background: none; opacity: 0.4; cursor: default }
  .text { width: auto; padding: 0 10px }
  .divider { width: 1px; height: 16px; margin: 0 6px; background: light-dark(#0000001f, #ffffff29) }
  svg { width: 15px; height: 15px; fill: none; stroke: currentColor; stroke-width: 1.5;
    stroke-linecap: round; opacity: 0.5 }`
