import { expect, it } from 'vitest'
import type { VideoScene } from '../../shared/videoEdit'
import { addNestings, maybeMissingEdits, missingEdits, type Nestings } from './missing-edits'
import { readSource } from './sources'

const LIST = `export const List = ({ items }) => items.map(({ id }) => <li key={id}>{id}</li>)`
const drawnBy = (list: string, head = '') => `${head}\nexport default () => <ul>${list}</ul>`

/** Changes were made of the items with the keys "a" and "b". */
it.each<[string, string, string[], Record<string, string>?]>([
  ['spelt out', drawnBy(`{['a', 'c'].map(name => <li key={name}>{name}</li>)}`), ['b']],
  ['numbers', drawnBy('{[{ id: 1 }].map(item => <li key={item.id} />)}'), ['a', 'b']],
  [
    'from another file, through a component',
    drawnBy('<List items={[...items, { id: "c" }]} />', "import { List, items } from './List'"),
    ['a'],
    { 'src/List.tsx': `${LIST}\nexport const items = [{ id: 'b' }]` },
  ],
  ['gone', drawnBy('<li>a</li>'), ['a', 'b']],
  ['put together', drawnBy("{['c'].map(name => <li key={name + 1} />)}"), []],
  ['counted', drawnBy("{['c'].map((name, index) => <li key={index} />)}"), []],
  [
    'added later',
    drawnBy('{all.map(i => <li key={i} />)}', "const all = ['c']; all.push(f())"),
    [],
  ],
  ['endless', drawnBy('<li key={all} />', 'const all = [all.b.c, all.d.e]'), []],
  ['unknown', drawnBy('{all.map(i => <li key={i.id} />)}', "import all from './a.json'"), []],
  ['among other properties', drawnBy("{[{ key: 'c' }].map(item => <li {...item} />)}"), []],
])('a change of a list item is lost with its key: %s', (_case, code, lost, others = {}) => {
  const files = Object.entries({ 'src/Intro.tsx': code, ...others })
  const sources = new Map(files.map(([file, text]) => [file, readSource(text, file)]))
  const places = [...sources.values()].flatMap(source => source.places)
  const nestings: Nestings = new Map()
  addNestings(nestings, places)

  const idOf = (tag: string) => places.find(place => place.tag === tag)?.id
  const around = ['ul', 'List'].flatMap(tag => idOf(tag) ?? []).map(sourceId => ({ sourceId }))
  const instanceEdits = ['a', 'b'].map(key => ({
    instance: { path: [...around, { sourceId: idOf('li')!, key }] },
    patch: { text: key },
  }))
  const scene: VideoScene = { id: '', name: '', durationFrames: 1, elements: [], instanceEdits }
  const sceneModules = new Set(['src/Intro.tsx'])
  const found = missingEdits([scene], nestings, () => ({ sources, sceneModules }))
  expect(found.map(({ text }) => text)).toEqual(lost)
})

it.each<[string, string, boolean, boolean?]>([
  ['in parts', '<Title>你好，{city}</Title>', false],
  ['on two lines', '<Title>你好，<br/>上海</Title>', false],
  ['reworded', '<Title>再见</Title>', true],
  ['put together', '<Title>{number + city}</Title>', false, true],
])(
  'a change of a text that a component draws is lost only with its words: %s',
  (_case, use, isLost, isUnclear = false) => {
    const head = 'const city = "上海"\nconst Title = ({ children }) => <h1>{children}</h1>'
    const source = readSource(`${head}\nexport default () => ${use}`, 'src/Intro.tsx')
    const nestings: Nestings = new Map()
    addNestings(nestings, source.places)
    const path = ['Title', 'h1'].map(tag => ({
      sourceId: source.places.find(place => place.tag === tag)!.id,
    }))
    const edit = { instance: { path }, original: { text: '你好，上海' }, patch: { text: '早安' } }
    const scene = { id: '', name: '', durationFrames: 1, elements: [], instanceEdits: [edit] }
    const code = { sources: new Map([['src/Intro.tsx', source]]), sceneModules: new Set<string>() }
    expect(missingEdits([scene], nestings, () => code)).toHaveLength(isLost ? 1 : 0)
    expect(maybeMissingEdits([scene], code)).toHaveLength(isUnclear ? 1 : 0)
  },
)
