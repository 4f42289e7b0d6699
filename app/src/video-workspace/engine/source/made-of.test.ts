import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import type { VideoScene } from '../../shared/videoEdit'
import { madeOf } from './made-of'

const INTRO = 'src/Intro.tsx'
const THEME = 'src/theme.ts'
const IMPORTS = { [INTRO]: [THEME], 'src/Outro.tsx': [] }
const MODULES = { intro: INTRO, outro: 'src/Outro.tsx' }
const FILES = {
  [INTRO]: `import { price } from './theme'
export default () => <main><p style={{ color: 'red' }}>{price} 元</p><Card name="一" /></main>`,
  [THEME]: "export const price = '30'",
  'src/Outro.tsx': 'export default () => <p>完</p>',
  'public/prices.json': '[30]',
}
const LOADING = { [THEME]: "export const price = fetch('/public/prices.json')" }
const SCENE: VideoScene = { id: 'intro', name: '', durationFrames: 60, elements: [] }
const OUTRO = { ...SCENE, id: 'outro' }

function hashesOf(files: Record<string, string>, scene: Partial<VideoScene> = {}, modules = {}) {
  const folder = scratchFolder()
  for (const [name, text] of Object.entries({ ...FILES, ...files })) {
    fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    fs.writeFileSync(path.join(folder, name), text)
  }
  return madeOf(folder, [{ ...SCENE, ...scene }, OUTRO], { ...MODULES, ...modules }, IMPORTS)
}

const reworked = (from: string, to: string) => ({ [INTRO]: FILES[INTRO]!.replace(from, to) })

it.each<[string, boolean, ...Parameters<typeof hashesOf>, before?: Record<string, string>]>([
  ['another style', true, reworked("{ color: 'red' }", '{ ...big, top: 9 }')],
  ['no style', true, reworked(" style={{ color: 'red' }}", '')],
  ['another class', false, reworked('<p ', '<p className="a" ')],
  ['other white space and quotes', true, reworked('<p ', '\n\n  <p\n    ')],
  ['a text on a line of its own', true, reworked('{price} 元<', '\n  {price} 元\n<')],
  ['white space in a text', false, reworked(' 元', '  元')],
  ['another text', false, reworked('一', '二')],
  ['a word that a component takes as its style', false, reworked('name=', 'style=')],
  ['other code that it imports', false, { [THEME]: "export const price = '40'" }],
  ['another scene', true, { 'src/Outro.tsx': 'export default () => null' }],
  ['another module', false, {}, {}, { intro: THEME }],
  ['data that nothing loads', true, { 'public/prices.json': '[40]' }],
  ['data that it loads', false, { ...LOADING, 'public/prices.json': '[40]' }, {}, {}, LOADING],
  ['a picture', true, { ...LOADING, 'public/a.png': '' }, {}, {}, LOADING],
  ['its length', true, {}, { durationFrames: 90 }],
  [
    'a length that its code knows',
    false,
    reworked('一', '{scene.durationFrames}'),
    { durationFrames: 90 },
    {},
    reworked('一', '{scene.durationFrames}'),
  ],
  ['what its code gets as the scene', false, {}, { name: '片头' }],
  ['changes of single instances', true, {}, { instanceEdits: [] }],
  ['code that nobody can read', false, reworked('<main>', '<main')],
])(
  'a scene with %s: is it made of the same? %s',
  (_case, isSame, files, scene, modules, before) => {
    const [old, now] = [hashesOf(before ?? {}), hashesOf(files, scene, modules)]
    expect(now.intro === old.intro).toBe(isSame)
    if (!('src/Outro.tsx' in files)) expect(now.outro).toBe(old.outro)
  },
)
