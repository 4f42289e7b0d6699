import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { createProject, serve } from '../project.fixture'
import { createBuilds } from './builds'

/** The tools lie in `folder`: templates, shared modules, packages and the font. */
async function setUp() {
  const folder = scratchFolder()
  const write = (name: string, text = '') => {
    fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    fs.writeFileSync(path.join(folder, name), text)
  }
  const packages = ['lattice', '@lattice/player', '@lattice/bundler']
  for (const name of packages) write(`node_modules/${name}/index.js`)
  for (const name of ['runtime/page/preview.tsx', 'shared/videoEdit.ts', 'font.ttf']) write(name)
  const project = createProject()
  const service = serve(project.workspace)
  const open = () =>
    createBuilds({
      cache: path.join(folder, 'cache'),
      resources: path.join(folder, 'runtime'),
      modules: folder,
      font: path.join(folder, 'font.ttf'),
      // Nothing is bundled: the tests need only what happens around the compiler.
      compile: async () => {},
    })
  // The project brings its own `write` for the film's sources, so the one for the tools needs
  // another name.
  return { ...project, folder, open, writeTool: write, film: () => service.snapshot('task') }
}

it('compiles a film anew after an update of anything that it is made with', async () => {
  const { film, open, writeTool } = await setUp()
  const seen = new Set([await open().fingerprintOf(await film())])
  for (const name of ['node_modules/lattice/index.js', 'runtime/page/preview.tsx', 'font.ttf']) {
    writeTool(name, 'new')
    seen.add(await open().fingerprintOf(await film()))
  }
  // One fingerprint from before and one after each of three updates; the next line shows that
  // without an update it stays the same.
  expect(seen.size).toBe(4)
  expect(seen).toContain(await open().fingerprintOf(await film()))
})

it('removes an old build once nobody holds it', async () => {
  const { film, open, folder, write } = await setUp()
  const builds = open()
  const { source } = await builds.build(await film())
  const held = path.dirname(source.project)
  const letGo = builds.hold(source)
  const nameOf = (age: number) =>
    path.join(folder, 'cache', 'builds', String(age).padStart(64, '0'))
  for (let age = 0; age <= 12; age++) fs.mkdirSync(nameOf(age))
  // Times are in seconds: folder 12 becomes the oldest and the held build the second oldest, ahead
  // of the twelve just made.
  fs.utimesSync(held, 1, 1)
  fs.utimesSync(nameOf(12), 0, 0)

  write('src/Intro.tsx', 'one')
  await builds.build(await film())
  // Polled, as the removal may still be running when `build` resolves.
  await expect.poll(() => fs.existsSync(nameOf(12))).toBe(false)
  expect(fs.existsSync(held)).toBe(true)
  letGo()
  write('src/Intro.tsx', 'two')
  await builds.build(await film())
  await expect.poll(() => fs.existsSync(held)).toBe(false)
})

it('refuses by name a picture that would take all memory', async () => {
  const { film, open, write } = await setUp()
  const picture = (width: number) => {
    const header = Buffer.from('89504e470d0a1a0a0000000d494844520000000000002710', 'hex')
    header.writeUInt32BE(width, 16)
    return header
  }
  write('src/large.png', picture(20_000))
  // Starts with the letters BM, as a BMP picture does, but must pass as text.
  write('src/bmi.csv', 'BMI,weight,height\n21.5,70,180\n')
  await open().build(await film())
  // One pixel wider than the picture that passed: 20,001 × 10,000 is 200,010,000 pixels, against
  // 200,000,000. The ending `.bin` shows that the content counts, not the name.
  write('src/bomb.bin', picture(20_001))
  await expect(open().build(await film())).rejects.toThrow('src/bomb.bin（20001 × 10000 像素')
})
