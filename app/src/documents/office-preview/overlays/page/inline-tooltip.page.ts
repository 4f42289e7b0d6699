/** Draws a tooltip inside a document's own page, for a view that has no tooltip overlay. */
interface InlineTooltip {
  id: string
  text: string
  /** In the view's coordinates. */
  centre: number
  top: number
}

declare const scriptArgument: InlineTooltip

const MARGIN = 8
const SHADE = 'rgb(0 0 0 / 90%)'

function draw({ id, text, centre, top }: InlineTooltip) {
  // The old tooltip goes first, so there is at most one, and an empty text is enough to remove it.
  document.getElementById(id)?.remove()
  if (!text || !document.body) return
  // It ignores the pointer, so clicks still reach the document underneath.
  const tooltip = block(`position: fixed; left: 0; top: ${Math.round(Math.max(0, top))}px;
    z-index: 2147483647; max-width: calc(100vw - ${2 * MARGIN}px); pointer-events: none`)
  const body = block(`padding: 8px; border-radius: 10px; background: ${SHADE}; color: #fff;
    font: 400 12px/1.55 system-ui, "Segoe UI", sans-serif; letter-spacing: -0.02em;
    overflow: hidden; text-overflow: ellipsis; white-space: nowrap; user-select: none`)
  const arrow = block(`position: absolute; top: -4px; margin-left: -4px; border: solid transparent;
    border-width: 0 4px 4px; border-bottom-color: ${SHADE}`)
  tooltip.id = id
  tooltip.ariaHidden = 'true'
  body.textContent = text
  tooltip.append(arrow, body)
  document.body.append(tooltip)

  // The width can be measured only after the element is in the document, so the horizontal place
  // is set last.
  const width = tooltip.offsetWidth
  // With a centre of 20, a width of 100 and a page 400 wide, -30 is raised to 8. The arrow then
  // sits at 20 - 8 = 12, still under the anchor.
  const left = Math.max(MARGIN, Math.min(centre - width / 2, innerWidth - width - MARGIN))
  tooltip.style.left = `${Math.round(left)}px`
  arrow.style.left = `${Math.max(MARGIN, Math.min(width - MARGIN, centre - left))}px`
}

function block(style: string) {
  const element = document.createElement('div')
  element.style.cssText = style
  return element
}

draw(scriptArgument)
