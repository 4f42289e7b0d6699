/** A text's new colour, where something else than its colour decides how it looks. */
import { expect, onTestFinished, test } from 'vitest'
import type { VideoProject } from '../shared/videoEdit'
import { openStudio, REVISION } from './preview.fixture'

/**
 * The heading gets its transparent fill from a stylesheet, the paragraph inherits one from the
 * `div`, and the path's text inherits `fill` from `text`. `b` has a fill equal to its colour, and
 * `u` has a colour alone.
 */
const FILM = `
const gold = { background: 'linear-gradient(gold, red)', WebkitBackgroundClip: 'text', WebkitTextFillColor: 'transparent' }
export default () => <>
  <style>{'h1 { background: linear-gradient(gold, red); background-clip: text; -webkit-text-fill-color: transparent }'}</style>
  <h1>渐变</h1>
  <div style={gold}><p>里面<i style={{ color: 'rgb(0, 0, 255)' }}>蓝</i></p></div>
  <svg viewBox="0 0 200 50">
    <path id="wave" d="M0 40h200" />
    <text fill="gold"><textPath href="#wave">沿路径</textPath></text>
  </svg>
  <b style={{ position: 'absolute', top: 0, right: 0, color: 'red', WebkitTextFillColor: 'red' }}>红</b>
  <u style={{ position: 'absolute', top: 20, right: 0, color: 'red' }}>红</u>
</>`

test('a gradient, a text on a path and a fill beside the colour give way to the chosen one, before and after it is saved', async () => {
  const scene = { id: 'one', name: '一', durationFrames: 10, elements: [] }
  const film: VideoProject = { version: 2, width: 480, height: 270, fps: 30, scenes: [scene] }
  const studio = await openStudio(film, { one: 'One.tsx' }, { 'One.tsx': FILM })
  onTestFinished(studio.close)
  await studio.open()
  await studio.seek(5)
  // The answers come in document order: h1, p, i, textPath, b, u. SVG text is painted with `fill`,
  // the rest with the text fill colour.
  const coloursOf = () =>
    studio.inPage(() =>
      Array.from(document.querySelectorAll('h1, p, i, textPath, b, u'), node => {
        const { fill, webkitTextFillColor } = getComputedStyle(node)
        return node instanceof SVGElement ? fill : webkitTextFillColor
      }),
    )
  const before = await studio.picture()
  const changes = []
  const filled = []
  for (const selector of ['h1', 'p', 'textPath', 'b', 'u']) {
    await studio.click(selector)
    const { target, instance, writeSourceId, hasOtherFill } = await studio.next('select')
    if (hasOtherFill) filled.push(selector)
    changes.push({ target, instance, sourceId: writeSourceId })
  }
  // `b` counts although both its colours are red: its fill would stay red if only `color` changed.
  expect(filled).toEqual(['h1', 'p', 'b'])
  await studio.tell('clear-selection')
  // Selecting must leave no trace in the picture, or the later comparisons would include it.
  expect(await studio.picture()).toBe(before)

  const patch = { color: '#00ff00' }
  const edits = changes.map(({ target, ...names }) => ({
    ...{ target, patch, start: 0, end: 10 },
    writeTarget: { sceneId: 'one', frame: 5, ...names },
  }))
  await studio.tell('local-designs', { revision: REVISION, edits })
  const green = 'rgb(0, 255, 0)'
  // The blue one is `i`, which isn't clicked. The paragraph's fill becomes `currentcolor`, which
  // is inherited as a keyword, so `i` resolves it to its own colour.
  const wanted = [green, green, 'rgb(0, 0, 255)', green, green, green]
  await expect.poll(coloursOf).toEqual(wanted)
  const pending = await studio.picture()

  await studio.tell('local-designs', { revision: REVISION, edits: [] })
  // Waits until the pending colours are gone. Otherwise the next check could pass on them before
  // the saved edits are drawn.
  await expect.poll(coloursOf).not.toEqual(wanted)
  // These edits carry no original text, so they apply without a comparison of words.
  const instanceEdits = changes.map(({ instance }) => ({ instance, patch }))
  const project = { ...film, scenes: [{ ...scene, instanceEdits }] }
  await studio.tell('parameters', { project })
  await expect.poll(coloursOf).toEqual(wanted)
  expect(await studio.picture()).toBe(pending)
}, 60_000)
