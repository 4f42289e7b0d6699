/** Gives each tab the width that brings the text after it to its stop. CSS knows only evenly spaced stops. */
import type { TabStop } from '../look/text'

const PIXELS_PER_POINT = 4 / 3
const USUAL_STEP_PIXELS = 48
/** Each round lays the page out once; later tabs of a paragraph keep their least width. */
const MAX_ROUNDS = 12

/** How closely the dots of a leader stand. */
const LEADERS = new Map<string | undefined, string>(
  Object.entries({
    dot: '4px 2px',
    middleDot: '4px 2px',
    hyphen: '3px 2px',
    underscore: '1px 2px',
    heavy: '1px 2px',
  }),
)

/** A finished animation holds each tab's size, since ProseMirror takes back any change of an attribute. */
const sizes = new WeakMap<Element, Animation>()

/** A stop with a `share` lies at that part of the line. */
type Stop = TabStop & { share?: number }

export function alignTabs(root: HTMLElement) {
  const all = root.querySelectorAll<HTMLElement>('.tab')
  const byParagraph = [...Map.groupBy(all, tab => tab.closest('p')!)]
  for (const tab of all) sizes.get(tab)?.cancel()
  for (let round = 0; round < MAX_ROUNDS; round++) {
    // All are measured before any is changed.
    const measured = byParagraph
      .filter(([, tabs]) => tabs[round])
      .map(([paragraph, tabs]) => measure(paragraph, tabs[round]!, tabs[round + 1]))
    for (const { tab, width, leader } of measured) {
      const look = { width: `${width}px`, backgroundSize: LEADERS.get(leader) ?? '0' }
      sizes.set(tab, tab.animate(look, { fill: 'forwards' }))
    }
  }
}

function measure(paragraph: HTMLElement, tab: HTMLElement, next: HTMLElement | undefined) {
  const zoom = paragraph.currentCSSZoom
  const box = paragraph.getBoundingClientRect()
  const indent = Number.parseFloat(getComputedStyle(paragraph).marginLeft)
  const start = (tab.getBoundingClientRect().left - box.left) / zoom + indent
  const lineEnd = box.width / zoom + indent
  const placeOf = ({ at, share }: Stop) => (share ? share * lineEnd : at * PIXELS_PER_POINT)
  const stop = (JSON.parse(tab.dataset.stops!) as Stop[]).find(one => placeOf(one) > start + 1)
  if (!stop) return { tab, width: USUAL_STEP_PIXELS - (start % USUAL_STEP_PIXELS) }

  const following = new Range()
  following.selectNodeContents(paragraph)
  following.setStartAfter(tab)
  if (next) following.setEndBefore(next)
  const length = following.getBoundingClientRect().width / zoom
  const before =
    stop.align === 'center' ? length / 2 : /right|end|decimal/.test(stop.align) ? length : 0
  const target = Math.min(placeOf(stop) - before, lineEnd - (before ? length + 1 : 0))
  return { tab, width: Math.max(target - start, 0), leader: stop.leader }
}
