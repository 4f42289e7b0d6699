/** In films that a program makes, a change of a text stays whatever is changed beside it. */
import { describe, expect, it } from 'vitest'
import type { VideoDesignPatch } from '../../shared/videoEdit'
import { applyDesign } from './designs'
import type { Draft } from './draft'
import { addNestings, missingEdits, type Nestings } from './missing-edits'
import { readSource, type Sources } from './sources'

const FILE = 'src/Intro.tsx'

/** Where the title comes from. */
const TITLES: [string, head: string, title: string, key?: string][] = [
  ['a variable', "const title = '新品发布'", '<TAG>{title}</TAG>'],
  ['a template', 'const title = `新品发布`', '<TAG>{title}</TAG>'],
  [
    'a list',
    "const all = ['限时', '新品发布']",
    '{all.map(a => <TAG key={a}>{a}</TAG>)}',
    '新品发布',
  ],
  ['a component', 'const Title = ({ text }) => <TAG>{text}</TAG>', '<Title text="新品发布" />'],
  [
    'a part that is sometimes shown',
    "const title = '新品发布'",
    '{scene.id && <div><TAG>{title}</TAG></div>}',
  ],
]

const sourcesOf = (text: string): Sources => new Map([[FILE, readSource(text, FILE)]])

function missingIn({ film, sources }: Draft): string[] {
  const nestings: Nestings = new Map()
  for (const { places } of sources.values()) addNestings(nestings, places)
  const readCode = () => ({ sources, sceneModules: new Set([FILE]) })
  return missingEdits(film.scenes, nestings, readCode).map(({ text }) => text)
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
  return applyDesign(draft, { ...target, patch, original })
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
    const expression = /<(?:div|p)(?: key={a})?>({\w+})/.exec(draft.sources.get(FILE)!.text)![1]!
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
