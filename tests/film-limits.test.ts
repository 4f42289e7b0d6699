/** What a film can't do in the client, neither in the editor nor in a picture drawn of it, and what it can. */

import { readdirSync, readlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { showOwnDevice } from './documents.ts'
import { FILM_EDITOR, openFilmEditor, PATIENCE, placeShortFilm } from './film-editor.ts'
import {
  callTrap,
  FOUND,
  filmThatLooksAround,
  filmThatReadsNothing,
  listenForCalls,
  makeFilmFiles,
} from './film-limits.ts'

const films: string[] = []
const { workspace, client } = await shareClient({
  platform: 'darwin',
  signedIn: true,
  hurry: PATIENCE,
  prepare(workspace) {
    withSampleCore(workspace)
    films.push(placeShortFilm(workspace.stateFolder))
  },
})
const page = await showOwnDevice(workspace, client)

test('a film makes no calls, keeps no cookies, and uses its own files as ever', async () => {
  const trap = await listenForCalls()
  onTestFinished(trap.close)
  const project = path.dirname(films[0]!)
  writeFileSync(path.join(project, 'src', 'Morning.tsx'), filmThatLooksAround(trap.port))
  makeFilmFiles(path.join(project, 'public'))
  await page.run(`sample.film.open('modal')`)
  const editor = await openFilmEditor(client)
  await editor.waitFor(`document.body.innerText.includes('found ')`)
  const text = await editor.run<string>(`document.body.innerText.match(/found ({.*})/)[1]`)
  expect(JSON.parse(text)).toEqual(FOUND)
  const { image } = await editor.run<{ image: string }>(`(async () => {
    const { sessionId } = await orvoVideoHost.initialize()
    const { revision } = await workGui.videoEdit.open({ sessionId })
    return workGui.videoEdit.thumbnail({ sessionId, revision, frame: 0 })
  })()`)
  expect(image).toMatch(/^data:image\/png/)
  // Nothing leaves the editor's session, whatever the film's content policy says.
  const failure = await client.evaluate(
    ({ webContents }, { address, port }) =>
      webContents
        .getAllWebContents()
        .find(one => address.test(one.getURL()))!
        .session.fetch(`http://127.0.0.1:${port}`)
        .catch(({ message }) => message),
    { address: FILM_EDITOR, port: trap.port },
  )
  expect(failure).toBe('net::ERR_BLOCKED_BY_CLIENT')
  expect(trap.heard()).toEqual([])

  await page.run(`(${callTrap})(${trap.port})`)
  expect(trap.heard()).toEqual(['tcp', 'udp'])
}, 400_000)

test('a film that reads none of its answers leaves the client its file handles', async () => {
  const project = path.dirname(films[0]!)
  writeFileSync(path.join(project, 'public', 'large.bin'), Buffer.alloc(2 ** 24))
  writeFileSync(path.join(project, 'src', 'Morning.tsx'), filmThatReadsNothing(100))
  await page.run(`sample.film.open('modal')`)
  const editor = await openFilmEditor(client)
  await editor.waitFor(`document.body.innerText.includes('holds 100 answers')`)
  const handles = `/proc/${client.process.pid}/fd`
  const files = readdirSync(handles).flatMap(handle => {
    try {
      return readlinkSync(path.join(handles, handle))
    } catch {
      return [] // closed meanwhile
    }
  })
  expect(
    files.filter(file => file.includes('/builds/') || file.includes('/files/')).length,
  ).toBeLessThan(20)
}, 400_000)

test('a film that ends the GPU process does not cost the client its graphics', async () => {
  const isGraphicsLost = () =>
    client.evaluate(({ app }) => {
      for (let i = 0; i < 3; i++) app.emit('child-process-gone', {}, { type: 'GPU' })
      const { existsSync } = process.getBuiltinModule('node:fs')
      return existsSync(`${app.getPath('userData')}/gpu-state.json`)
    })
  await page.run(`sample.film.open('modal')`)
  await openFilmEditor(client)
  expect(await isGraphicsLost()).toBe(false)
  await page.run(`sample.film.close('modal')`)
  // A picture of the film may still be under way.
  await expect.poll(isGraphicsLost, { timeout: 60_000 }).toBe(true)
}, 400_000)
