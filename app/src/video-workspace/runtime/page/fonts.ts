/** What the editor has to know of a text's font: whether it is there, and how high its lines are. */
import { readVideoTextContent } from 'video-nodes'

const GENERIC = /^(serif|sans-serif|monospace|system-ui|cursive|fantasy)$/
const SAMPLE = 'Wi中文视频编辑123'

/** Whether one of the families of a CSS font list can be drawn. */
export function videoFontAvailable(families: string): boolean {
  const names = families.split(',').map(name => unquoted(name.trim()))
  const named = names.filter(name => !GENERIC.test(name))
  if (named.length === 0) return true
  const canvas = document.createElement('canvas').getContext('2d')
  if (!canvas) return false
  const widthIn = (font: string) => {
    canvas.font = `32px ${font}`
    return canvas.measureText(SAMPLE).width
  }
  const isLoaded = (name: string) =>
    [...document.fonts].some(face => unquoted(face.family) === name && face.status === 'loaded')
  return named.some(
    name =>
      isLoaded(name) ||
      ['monospace', 'serif'].some(
        base => widthIn(`"${name.replaceAll('"', '')}", ${base}`) !== widthIn(base),
      ),
  )
}

const unquoted = (name: string) => name.replace(/^["']|["']$/g, '')

const LINE_PROPERTIES = [
  'font-family',
  'font-size',
  'font-weight',
  'font-style',
  'font-stretch',
  'font-variant',
  'font-feature-settings',
  'font-variation-settings',
  'font-kerning',
  'font-optical-sizing',
  'font-size-adjust',
  'letter-spacing',
  'text-rendering',
]

const PROBE = {
  all: 'initial',
  position: 'fixed',
  left: '-100000px',
  top: '0',
  width: 'max-content',
  height: 'max-content',
  margin: '0',
  padding: '0',
  border: '0',
  transform: 'none',
  'white-space': 'pre',
  'line-height': 'normal',
  visibility: 'hidden',
  'pointer-events': 'none',
}

let lineHeights = new WeakMap<Element, { key: string; height: number }>()
document.fonts.addEventListener('loadingdone', () => {
  lineHeights = new WeakMap()
})

/** The height of a line of this text when it is left to the font, in the video's own pixels. */
export function videoAutoLineHeightPx(
  node: Element,
  style: CSSStyleDeclaration,
): number | undefined {
  const text = readVideoTextContent(node).replace(/\s+/g, ' ') || 'Hg'
  const font = LINE_PROPERTIES.map(name => [name, style.getPropertyValue(name)] as const)
  const key = JSON.stringify([text, font])
  const known = lineHeights.get(node)
  if (known?.key === key) return known.height

  const probe = document.createElement('div')
  probe.setAttribute('aria-hidden', 'true')
  for (const [name, value] of [...Object.entries(PROBE), ...font])
    probe.style.setProperty(name, value, 'important')
  probe.textContent = text
  document.body.append(probe)
  const height = Number.parseFloat(getComputedStyle(probe).height)
  probe.remove()
  if (!Number.isFinite(height) || height <= 0) return
  lineHeights.set(node, { key, height })
  return height
}
