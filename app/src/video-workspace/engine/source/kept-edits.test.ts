/** In films that a program makes, a change of a text stays whatever is changed beside it. */
import { describe, expect, it } from 'vitest'
import type { VideoDesignPatch } from '../../shared/videoEdit'
import { applyDesigns } from './designs'
import type { Draft } from './draft'
import { missingEdits, nestingsOf } from './missing-edits'
import { readSource, type Sources } from './sources'

const FILE = 'src/Intro.tsx'

/** Where the title comes from. It has a second use, or a change of it would go there. */
const TITLES: [string, head: string, title: string, key?: string][] = [
  ['a variable', "const title = '新品发布'", '<TAG lang={title}>{title}</TAG>'],
  ['a template', 'const title = `新品发布`', '<TAG lang={title}>{title}</TAG>'],
  [
    'a list',
    "const all = ['限时', '新品发布']",
    '{all.map(a => <TAG key={a}>{a}</TAG>)}',
    '新品发布',
  ],
  [
    'a component',
    'const Title = ({ text }) => <TAG lang={text}>{text}</TAG>',
    '<Title text="新品发布" />',
  ],
  [
    'a part that is sometimes shown',
    "const title = '新品发布'",
    '{scene.id && <div><TAG lang={title}>{title}</TAG></div>}',
  ],
]

const sourcesOf = (text: string): Sources => new Map([[FILE, readSource(text, FILE)]])

function missingIn({ film, sources }: Draft): string[] {
  const readCode = () => ({ sources, sceneModules: new Set([FILE]) })
  return missingEdits(film.scenes, nestingsOf(sources), readCode).map(({ text }) => text)
}

/** Changes the innermost element whose code has these words, as the editor does. */
function change(draft: Draft, words: string, patch: VideoDesignPatch, key?: string): Draft {
  const { places, text } = draft.sources.get(FILE)!
  const isTarget = ({ node }: (typeof places)[number]) =>
    text.slice(node.start!, node.end!).includes(words)
  const place = places.findLast(isTarget)!
  const around = places.filter(
    ({ node, tag }) =>
      place.parents.includes(node) || (tag === 'Title' && place.declaration === 'Title'),
  )
  const outer = place.declaration === 'Title' ? [places.find(({ tag }) => tag === 'main')!] : []
  const path = [...outer, ...around].map(({ id }) => ({ sourceId: id }))
  const own = key === undefined ? { sourceId: place.id } : { sourceId: place.id, key }
  const instance = { path: [...path, own] }
  const target = { sceneId: 'intro', frame: 0, sourceId: place.id, instance }
  const original = { text: words.startsWith('{') ? '新品发布' : words, color: '#000000' }
  return applyDesigns(draft, [{ ...target, patch, original }], false)[0]!
}

describe.each(TITLES)('a title from %s', (_case, head, title, key) => {
  it.each(['div', 'p'])('keeps its change among elements like <%s>', tag => {
    const film = `${head}
      export default ({ scene }) => <main>${title}<div>六月一日</div><div>上海</div></main>`
    const scene = { id: 'intro', name: '', durationFrames: 9, elements: [] }
    const draft: Draft = {
      film: { scenes: [scene] },
      sources: sourcesOf(film.replaceAll('TAG', tag)),
      modules: { intro: FILE },
    }
    const expression = /<(?:div|p)(?: \w+={\w+})*>({\w+})/.exec(draft.sources.get(FILE)!.text)![1]!
    const user = [
      (draft: Draft) => change(draft, expression, { text: '新书发布' }, key),
      (draft: Draft) => change(draft, '六月一日', { text: '七月一日' }),
      (draft: Draft) => change(draft, '上海', { color: '#ff0000' }),
    ]
    for (const order of [user, user.toReversed(), [user[1]!, user[0]!, user[2]!]]) {
      const changed = order.reduce((draft, step) => step(draft), draft)
      expect(changed.film.scenes[0]!.instanceEdits).toHaveLength(1)
      expect(missingIn(changed)).toEqual([])

      const { text } = changed.sources.get(FILE)!
      const byAgent = (from: string, to: string) =>
        missingIn({ ...changed, sources: sourcesOf(text.replace(from, to)) })
      expect(byAgent('{"七月一日"}', '<b>七月</b>一日')).toEqual([])
      expect(byAgent('<div>{"七月', '<div style={{ color: "red" }}>{"七月')).toEqual([])
      // The words that the user has replaced are others now.
      expect(byAgent('新品发布', '旧品清仓')).toEqual(['新品发布'])
    }
  })
})

it('a text with the length of a list keeps its change', () => {
  const film = `const rows = ['甲', '乙']
    export default () => <main>共 {rows.length} 款</main>`
  const sources = sourcesOf(film)
  const sourceId = sources.get(FILE)!.places[0]!.id
  const scene = { id: 'intro', name: '', durationFrames: 9, elements: [] }
  const draft: Draft = { film: { scenes: [scene] }, sources, modules: { intro: FILE } }
  const target = { sceneId: 'intro', frame: 0, sourceId, instance: { path: [{ sourceId }] } }
  const design = { ...target, patch: { text: '一共两款' }, original: { text: '共 2 款' } }
  expect(missingIn(applyDesigns(draft, [design], false)[0]!)).toEqual([])
})

it.each(['value="40"', 'value={String(useFrame())}'])(
  'a price without a unit keeps its change beside one with %s and a unit',
  value => {
    const film = `import { useFrame } from 'lattice'
    const Price = ({ value, unit }) => <p>{value}{unit}</p>
    export default () => <main><Price value="30" /><Price ${value} unit="kg" /></main>`
    const sources = sourcesOf(film)
    const [paragraph, main, price] = sources.get(FILE)!.places.map(({ id }) => ({ sourceId: id }))
    const instance = { path: [main!, price!, paragraph!] }
    const scene = { id: 'intro', name: '', durationFrames: 9, elements: [] }
    const draft: Draft = { film: { scenes: [scene] }, sources, modules: { intro: FILE } }
    const target = { sceneId: 'intro', frame: 0, ...paragraph!, instance }
    const design = { ...target, patch: { color: '#ff0000' }, original: { text: '30' } }
    expect(missingIn(applyDesigns(draft, [design], false)[0]!)).toEqual([])
  },
)

it.each([
  ['the same element', '<div lang={title}>{title}</div>', []],
  ['another one like it', '<div id="new" lang={title}>{title}</div>', ['新品发布']],
])(
  'a change that was missing when the user saved again, and then %s',
  (_case, element, missing) => {
    const filmOf = (first: string) => `const title = '新品发布'
    export default () => <main>${first}<h2>上海</h2></main>`
    const scene = { id: 'intro', name: '', durationFrames: 9, elements: [] }
    const draft: Draft = {
      film: { scenes: [scene] },
      sources: sourcesOf(filmOf('<div lang={title}>{title}</div>')),
      modules: { intro: FILE },
    }
    const changed = change(draft, '{title}', { text: '新书发布' })
    const saved = change({ ...changed, sources: sourcesOf(filmOf('')) }, '上海', { text: '北京' })
    expect(missingIn(saved)).toEqual(['新品发布'])
    expect(missingIn({ ...saved, sources: sourcesOf(filmOf(element)) })).toEqual(missing)
  },
)

it.each([
  ['the source has its words now', '新书发布', false],
  ['it is back in its place', '新品发布', true],
])('a saved change is changed again when %s', (_case, title, isReplaced) => {
  const filmOf = (title: string) => `const title = '${title}', look = { color: 'black' }
    export default () => <main><div lang={title} style={look}>{title}</div></main>`
  const draft: Draft = {
    film: { scenes: [{ id: 'intro', name: '', durationFrames: 9, elements: [] }] },
    sources: sourcesOf(filmOf('新品发布')),
    modules: { intro: FILE },
  }
  const saved = change(draft, '{title}', { text: '新书发布', color: '#ff0000' })
  const { instance, patch } = saved.film.scenes[0]!.instanceEdits![0]!
  const design = {
    ...{ sceneId: 'intro', frame: 0, sourceId: instance.path.at(-1)!.sourceId, instance },
    ...{ patch: { text: '新歌发布' }, original: { text: '新书发布' } },
    ...(isReplaced && { replaces: { instance, patch, text: '新品发布' } }),
  }
  const [changed] = applyDesigns({ ...saved, sources: sourcesOf(filmOf(title)) }, [design], false)
  const edit = { patch: { text: '新歌发布', color: '#ff0000' }, original: { text: title } }
  expect(changed!.film.scenes[0]!.instanceEdits).toMatchObject([edit])
  expect(missingIn(changed!)).toEqual([])
})

it('a changed text gets nothing of another one with the same words that had its name', () => {
  const filmOf = (names: string) => {
    const rows = [...names].map(name => `<h3>${name}</h3><p style={look}>价格</p>`)
    return `const look = { color: 'black' }\nexport default () => <main>${rows.join('')}</main>`
  }
  const draft: Draft = {
    film: { scenes: [{ id: 'intro', name: '', durationFrames: 9, elements: [] }] },
    sources: sourcesOf(filmOf('甲乙')),
    modules: { intro: FILE },
  }
  const saved = change(draft, '价格', { color: '#ff0000' })
  const byAgent = { ...saved, sources: sourcesOf(filmOf('乙甲')) }
  expect(missingIn(byAgent)).toEqual(['价格'])
  const changed = change(byAgent, '价格', { text: '单价' })
  expect(changed.film.scenes[0]!.instanceEdits).toEqual([])
})

it.each([
  ['', '{rows.map(row => <p key={row.id}>{row.name}</p>)}'],
  [' beside another one', '<div>{ROWS.map(a => <p key={a.id}>{a.name}</p>)}</div>'.repeat(2)],
])('saves a film with many changes in a long list%s about as fast as with one', (_case, lists) => {
  const rows = Array.from({ length: 1000 }, (_, at) => ({ id: `r${at}`, name: `第 ${at} 行` }))
  const film = `const rows = ROWS
    export default () => <main><h1>标题</h1>${lists}</main>`
  const sources = sourcesOf(film.replaceAll('ROWS', JSON.stringify(rows)))
  const { places } = sources.get(FILE)!
  const [line, ...around] = ['p', 'main', 'div'].flatMap(
    name => places.find(({ tag }) => tag === name)?.id ?? [],
  )
  const outer = around.map(sourceId => ({ sourceId }))
  const edits = rows.map(({ id: key, name: text }) => ({
    instance: { path: [...outer, { sourceId: line!, key }] },
    ...{ original: { text }, patch: { text: '新' } },
  }))
  const timeWith = (count: number) => {
    const scene = { id: 'intro', name: '', durationFrames: 9, elements: [] }
    const scenes = [{ ...scene, instanceEdits: edits.slice(0, count) }]
    const draft = { film: { scenes }, sources: new Map(sources), modules: { intro: FILE } }
    const before = process.threadCpuUsage()
    const saved = change(draft, '标题', { text: '新标题' })
    const { user, system } = process.threadCpuUsage(before)
    expect(saved.film.scenes[0]!.instanceEdits).toHaveLength(count)
    return user + system
  }
  // The best of three: the first runs compile the code, and any run may collect garbage.
  const best = (count: number) => Math.min(...[count, count, count].map(timeWith))
  expect(best(300)).toBeLessThan(25 * best(1))
})
