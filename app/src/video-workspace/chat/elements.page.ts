/** Makes elements in the workspace's page. Texts are set as text: what the page shows is foreign input. */
import { lazy } from '../../lib/lazy'

type Attributes = Record<string, string | undefined>

export function element(
  tag: string,
  attributes: Attributes = {},
  ...children: (Node | string)[]
): HTMLElement {
  return fill(document.createElement(tag), attributes, children)
}

function fill<Made extends Element>(
  made: Made,
  attributes: Attributes,
  children: (Node | string)[],
) {
  for (const [name, value] of Object.entries(attributes))
    if (value !== undefined) made.setAttribute(name, value)
  made.append(...children)
  return made
}

const SVG = 'http://www.w3.org/2000/svg'
const PATHS = {
  film: 'M4 5h16v14H4zM8 5v14M16 5v14M4 9h4M4 15h4M16 9h4M16 15h4',
  refresh: 'M20 12a8 8 0 1 1-2.3-5.7M20 4v5h-5',
  arrow: 'M9 6l6 6-6 6',
  comment: 'M5 5h14v11H10l-5 4z',
}

export function icon(name: keyof typeof PATHS, size: number, attributes: Attributes = {}) {
  const path = fill(document.createElementNS(SVG, 'path'), { d: PATHS[name] }, [])
  const look = {
    viewBox: '0 0 24 24',
    width: String(size),
    height: String(size),
    fill: 'none',
    stroke: 'currentColor',
    'stroke-width': '1.6',
    'stroke-linecap': 'round',
    'stroke-linejoin': 'round',
    'aria-hidden': 'true',
    ...attributes,
  }
  return fill(document.createElementNS(SVG, 'svg'), look, [path])
}

/** A style sheet that the page can't lose: `keep` puts it back. */
export function createStyle(css: string) {
  const style = lazy(() => element('style', {}, css))
  const keep = () => {
    // Before the page's first element has been read there is nothing to put it into.
    const parent = document.head ?? document.documentElement
    if (parent && !style.ifMade()?.isConnected) parent.append(style())
  }
  keep()
  return { keep, remove: () => style.ifMade()?.remove() }
}
