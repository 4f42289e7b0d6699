/** Notes on a film have pictures of it on any display, also on one that is smaller than the film. */
import fs from 'node:fs'
import path from 'node:path'
import { Transformer } from '@napi-rs/image'
import { expect, test } from 'vitest'
import { shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { showOwnDevice } from './documents.ts'
import { openFilmEditor, PATIENCE, placeShortFilm } from './film-editor.ts'

/**
 * Filled by prepare while shareClient is still awaited, so it must be declared first. The test
 * reads the path back as films[0].
 */
const films: string[] = []
const { workspace, client } = await shareClient({
  platform: 'win32',
  signedIn: true,
  hurry: PATIENCE,
  prepare(workspace) {
    withSampleCore(workspace)
    films.push(placeShortFilm(workspace.stateFolder))
  },
})
const page = await showOwnDevice(workspace, client)

/**
 * The gradient turns clockwise from the top, which gives blue at the top right, yellow at the
 * bottom right, cyan at the bottom left and green at the top left. With a different colour in each
 * corner, a picture that is cropped, shifted or mirrored fails the check.
 */
const QUARTERS = `export default () => <div style={{ position: 'absolute', inset: 0, background:
  'conic-gradient(#00f 25%, #ff0 0 50%, #0ff 0 75%, #0f0 0)' }} />`

test('a picture shows the whole film, whatever the scale of the display', async () => {
  const project = path.dirname(films[0]!)
  fs.writeFileSync(path.join(project, 'src', 'Morning.tsx'), QUARTERS)
  const file = path.join(project, 'project.json')
  const size = { width: 1920, height: 1080 }
  // The size is spread last, so it replaces the project's own width and height while the other
  // fields stay as they were.
  fs.writeFileSync(file, JSON.stringify({ ...JSON.parse(fs.readFileSync(file, 'utf8')), ...size }))
  await page.run(`sample.film.open('modal')`)
  const editor = await openFilmEditor(client)
  for (const scaleFactor of [1, 1.25, 1.5, 1.75]) {
    await client.evaluate(({ screen }, scaleFactor) => {
      // Bounds are in logical pixels, so a larger scale leaves less room than the film needs: 1920
      // × 1080 becomes 1536 × 864 at 1.25, and 1097 × 617 at 1.75 after rounding down.
      const [width, height] = [1920, 1080].map(pixels => Math.floor(pixels / scaleFactor))
      const bounds = { x: 0, y: 0, width, height }
      ;(screen as unknown as { setDisplays(displays: object[]): void }).setDisplays([
        { id: 1, bounds, scaleFactor },
      ])
    }, scaleFactor)
    const { imagePath } = await editor.run<{ imagePath: string }>(`(async () => {
      const { sessionId } = await orvoVideoHost.initialize()
      const { revision, project } = await workGui.videoEdit.open({ sessionId })
      const region = { x: 0, y: 0, width: 1, height: 1 }
      const note = { note: '再亮一点', includeScreenshot: true, frame: 0, region }
      return workGui.videoEdit.annotate({ sessionId, revision, sceneId: project.scenes[0].id, ...note })
    })()`)
    const image = new Transformer(fs.readFileSync(imagePath))
    const { width, height } = image.metadataSync()
    const pixels = image.rawPixelsSync()
    // Derived from the buffer's length, so the check works with or without an alpha channel;
    // colourAt keeps the first three bytes only.
    const channels = pixels.length / width / height
    const colourAt = (x: number, y: number) =>
      pixels
        .subarray((y * width + x) * channels)
        .subarray(0, 3)
        .toString('hex')
    const [right, bottom] = [width - 1, height - 1]
    const corners = [
      colourAt(0, 0),
      colourAt(right, 0),
      colourAt(0, bottom),
      colourAt(right, bottom),
    ]
    // The scale is on both sides so that a failure tells which round it belongs to.
    expect([scaleFactor, width, height, ...corners]).toEqual([
      scaleFactor,
      1920,
      1080,
      '00ff00',
      '0000ff',
      '00ffff',
      'ffff00',
    ])
  }
}, 400_000)
