/** A text's new colour, where something else than its colour decides how it looks. */
import { expect, onTestFinished, test } from 'vitest'
import type { VideoProject } from '../shared/videoEdit'
import { openStudio, REVISION } from './preview.fixture'

const FILM = `
const gold = { background: 'linear-gradient(gold, red)', WebkitBackgroundClip: 'text', WebkitTextFillColor: 'transparent' }
export default () => <>
  <h1 style={gold}>渐变</h1>
  <div style={gold}><p>里面<i style={{ color: 'rgb(0, 0, 255)' }}>蓝</i></p></div>
  <svg viewBox="0 0 200 50">
    <path id="wave" d="M0 40h200" />
    <text fill="gold"><textPath href="#wave">沿路径</textPath></text>
  </svg>
</>`

test('a gradient title and a text on a path get the chosen colour, before and after it is saved', async () => {
  const scene = { id: 'one', name: '一', durationFrames: 10, elements: [] }
  const film: VideoProject = { version: 2, width: 480, height: 270, fps: 30, scenes: [scene] }
  const studio = await openStudio(film, { one: 'One.tsx' }, { 'One.tsx': FILM })
  onTestFinished(studio.close)
  await studio.open()
  await studio.seek(5)
  const coloursOf = () =>
    studio.inPage(() =>
      Array.from(document.querySelectorAll('h1, p, i, textPath'), node => {
        const { fill, webkitTextFillColor } = getComputedStyle(node)
        return node instanceof SVGElement ? fill : webkitTextFillColor
      }),
    )
  const changes = []
  for (const selector of ['h1', 'p', 'textPath']) {
    await studio.click(selector)
    const { target, instance, writeSourceId } = await studio.next('select')
    changes.push({ target, instance, sourceId: writeSourceId })
  }
  await studio.tell('clear-selection')

  const patch = { color: '#00ff00' }
  const edits = changes.map(({ target, ...names }) => ({
    ...{ target, patch, start: 0, end: 10 },
    writeTarget: { sceneId: 'one', frame: 5, ...names },
  }))
  await studio.tell('local-designs', { revision: REVISION, edits })
  const green = 'rgb(0, 255, 0)'
  const wanted = [green, green, 'rgb(0, 0, 255)', green]
  await expect.poll(coloursOf).toEqual(wanted)
  const pending = await studio.picture()

  await studio.tell('local-designs', { revision: REVISION, edits: [] })
  await expect.poll(coloursOf).not.toEqual(wanted)
  const instanceEdits = changes.map(({ instance }) => ({ instance, patch }))
  const project = { ...film, scenes: [{ ...scene, instanceEdits }] }
  await studio.tell('parameters', { project })
  await expect.poll(coloursOf).toEqual(wanted)
  expect(await studio.picture()).toBe(pending)
}, 60_000)
