import { describe, expect, it } from 'vitest'
import type { VideoDesignPatch, VideoScene, VideoSourceInstance } from '../../shared/videoEdit'
import { applyDesign, applyDesigns, capabilitiesOf } from './designs'
import type { Draft } from './draft'
import { instrument } from './instrument'
import { parseSource } from './places'
import { readSource } from './sources'

const SCENE: VideoScene = { id: 'intro', name: 'Intro', durationFrames: 60, elements: [] }

function draftOf(files: Record<string, string>, modules = { intro: 'src/Intro.tsx' }): Draft {
  const sources = new Map(
    Object.entries(files).map(([name, text]) => [name, readSource(text, name)]),
  )
  return { film: { scenes: [SCENE] }, sources, modules }
}

/** The element with the tag, as the editor names it. */
function targetOf({ sources }: Draft, tag: string) {
  const place = [...sources.values()]
    .flatMap(({ places }) => places)
    .find(place => place.tag === tag)!
  const instance: VideoSourceInstance = { path: [{ sourceId: place.id }] }
  return { sceneId: 'intro', frame: 0, sourceId: place.id, instance }
}

function write(code: string, tag: string, patch: VideoDesignPatch, others = {}) {
  const draft = draftOf({ 'src/Intro.tsx': code, ...others })
  const target = targetOf(draft, tag)
  if (code.includes('key=')) target.instance = { path: [{ ...target.instance.path[0]!, key: 'a' }] }
  const changed = applyDesign(draft, { ...target, patch })
  expect(targetOf(changed, tag).sourceId).toBe(target.sourceId)
  return {
    code: changed.sources.get('src/Intro.tsx')!.text,
    edits: changed.film.scenes[0]!.instanceEdits?.map(edit => edit.patch),
  }
}

describe('a value that stands at an element drawn once is replaced there', () => {
  it.each<[string, string, VideoDesignPatch, string]>([
    [
      'export default () => <h1 className="a">你好</h1> // rest',
      'h1',
      { text: '再见，"世界"' },
      'export default () => <h1 className="a">{"再见，\\"世界\\""}</h1> // rest',
    ],
    [
      'export default () => <p>one<br />two {"three"}</p>',
      'p',
      { text: 'a\r\nb\n' },
      'export default () => <p>{"a"}<br />{"b"}<br />{""}</p>',
    ],
    ['export default () => <p />', 'p', { text: 'a' }, 'export default () => <p>{"a"}</p>'],
    [
      'export default () => <p />',
      'p',
      { text: 'a', opacity: 0.5 },
      'export default () => <p style={{ opacity: 0.5 }}>{"a"}</p>',
    ],
    [
      "export default () => { return <div><p style={{ color: 'red', top: 1, }}>a</p></div> }",
      'p',
      { color: '#ffffff', fontSize: 20 },
      'export default () => { return <div><p style={{ color: "#ffffff", top: 1, fontSize: 20, }}>a</p></div> }',
    ],
    [
      'export default () => <span>a</span>',
      'span',
      { translate: '4px 0px' },
      'export default () => <span style={{ translate: "4px 0px", display: "inline-block" }}>a</span>',
    ],
    [
      "export default () => <span style={{ display: 'flex' }}>a</span>",
      'span',
      { rotate: '4deg' },
      'export default () => <span style={{ display: \'flex\', rotate: "4deg" }}>a</span>',
    ],
    [
      'export default () => <svg><text style={{}}>a</text></svg>',
      'text',
      { color: '#000000', text: 'a\nb' },
      'export default () => <svg><text style={{ color: "#000000", fill: "#000000" }}>{"a\\nb"}</text></svg>',
    ],
    [
      "import { Layer } from 'lattice'\nconst Intro = () => <Layer><b>a</b></Layer>\nexport default Intro",
      'b',
      { text: 'c' },
      'import { Layer } from \'lattice\'\nconst Intro = () => <Layer><b>{"c"}</b></Layer>\nexport default Intro',
    ],
  ])('%s', (code, tag, patch, expected) => {
    expect(write(code, tag, patch)).toEqual({ code: expected, edits: undefined })
  })
})

it('a colour stays out of the source where a gradient or another fill is seen, also while it is hidden', () => {
  const code = 'export default () => <><h1>a<b>b</b></h1><h2>c</h2></>'
  const draft = draftOf({ 'src/Intro.tsx': code })
  const title = targetOf(draft, 'h1')
  const word = targetOf(draft, 'b')
  word.instance.path.unshift(...title.instance.path)
  const paint = (draft: Draft, target: typeof title, color: string, before?: string) =>
    applyDesign(draft, { ...target, patch: { color }, original: { text: 'a', color: before } })
  const red = paint(draft, title, '#ff0000')
  const blue = paint(red, title, '#0000ff', '#ff0000')
  const both = paint(blue, word, '#00ff00', '#0000ff')
  expect(both.film.scenes[0]!.instanceEdits).toMatchObject([
    { patch: { color: '#0000ff' } },
    { patch: { color: '#00ff00' } },
  ])
  expect(both.sources.get('src/Intro.tsx')!.text).toBe(code)
  const all = paint(both, targetOf(draft, 'h2'), '#ffffff', '#000000')
  expect(all.film).toEqual(both.film)
  expect(all.sources.get('src/Intro.tsx')!.text).toContain('<h2 style={{ color: "#ffffff" }}>')
})

it('a word keeps its colour in the source when the title around it has got another one', () => {
  const code = `const black = { color: 'black' }
    export default () => <h1 style={black}>a<b>b</b></h1>`
  const draft = draftOf({ 'src/Intro.tsx': code })
  const title = targetOf(draft, 'h1')
  const word = targetOf(draft, 'b')
  word.instance.path.unshift(...title.instance.path)
  const paint = (draft: Draft, target: typeof title, color: string, before: string) =>
    applyDesign(draft, { ...target, patch: { color }, original: { color: before } })
  const red = paint(draft, title, '#ff0000', '#000000')
  const both = paint(red, word, '#00ff00', '#ff0000')
  expect(both.film).toEqual(red.film)
  expect(both.sources.get('src/Intro.tsx')!.text).toContain('<b style={{ color: "#00ff00" }}>')
})

it('a colour stays out of the source when the text has got a fill since it was chosen', () => {
  const code = "export default () => <h1 style={{ WebkitTextFillColor: 'transparent' }}>a</h1>"
  const draft = draftOf({ 'src/Intro.tsx': code })
  const design = { patch: { color: '#ff0000' }, original: { color: '#ffffff' } }
  const { sources } = applyDesign(draft, { ...targetOf(draft, 'h1'), ...design })
  expect(sources.get('src/Intro.tsx')!.text).toBe(code)
})

describe('what may be drawn more than once, or comes from elsewhere, is changed for the instance only', () => {
  it.each<[string, string]>([
    ["export default () => <ul>{['a', 'b'].map(item => <li key={item}>{item}</li>)}</ul>", 'li'],
    ['const b = <b>a</b>\nexport default () => <p>{b}{b}</p>', 'b'],
    ['const Card = () => <b>a</b>\nexport default () => <p><Card /><Card /></p>', 'b'],
    [
      'const Twice = ({ children }) => <p>{children}{children}</p>\nexport default () => <Twice><b>a</b></Twice>',
      'b',
    ],
    [
      'const Card = ({ title = "a" }) => <b>{title}</b>\nexport default () => <Card title="b" />',
      'b',
    ],
  ])('%s', (code, tag) => {
    const patch = { opacity: 0.5 }
    expect(write(code, tag, patch)).toEqual({ code, edits: [patch] })
  })

  it('also in a scene that another file draws', () => {
    const code = 'export default () => <b>a</b>'
    const other = { 'src/Other.tsx': "import Intro from './Intro'\nexport default () => <Intro />" }
    expect(write(code, 'b', { text: 'c' }, other).code).toBe(code)
  })
})

const FRAME = "import { ramp, useFrame } from 'lattice'\n"

describe('an animated value is refused', () => {
  it.each<[string, keyof VideoDesignPatch, string]>([
    ['const frame = useFrame(); return <b style={{ opacity: frame / 30 }}>a</b>', 'opacity', 'b'],
    [
      'const style = { opacity: ramp(useFrame(), [0, 9], [0, 1]) }; return <b style={style}>a</b>',
      'opacity',
      'b',
    ],
    [
      'const base = { opacity: useFrame() }; return <b style={{ ...base, color: "red" }}>a</b>',
      'opacity',
      'b',
    ],
    ['return <svg><text opacity={useFrame() / 9}>a</text></svg>', 'opacity', 'text'],
    ['return <svg><text fill={useFrame() > 3 ? "red" : "blue"}>a</text></svg>', 'color', 'text'],
    ['return <b>{useFrame() > 9 ? "a" : "b"}</b>', 'text', 'b'],
    ['let text = "a"; if (useFrame() > 9) text = "b"; return <b>{text}</b>', 'text', 'b'],
    [
      'const Card = props => <b {...props} />; return <Card>{String(useFrame())}</Card>',
      'text',
      'b',
    ],
    ['return <Card value={useFrame()} />', 'text', 'i'],
    ['return <b>text <i>inside</i></b>', 'text', 'b'],
  ])('%s', (body, key, tag) => {
    const card = 'function Card({ value }) { return <i>{value}</i> }\n'
    const draft = draftOf({
      'src/Intro.tsx': `${FRAME}${card}export default function Intro() { ${body} }`,
    })
    const target = targetOf(draft, tag)
    const patch = { text: 'x', color: '#000000', opacity: 1 }[key as 'text']
    expect(() => applyDesign(draft, { ...target, patch: { [key]: patch } })).toThrow(/批注/)
    const { fields, fieldReasons } = capabilitiesOf(draft, target)
    expect(fields[key as 'text']).toBe(false)
    expect(fieldReasons).toHaveProperty(key)
  })

  it("but not for another use of the same component, where it isn't animated", () => {
    const draft = draftOf({
      'src/Intro.tsx': `${FRAME}const Head = ({ text }) => <h1>{text}</h1>
        export default () => <><Head text="你好" /><Head text={String(useFrame())} /></>`,
    })
    const [heading, ...uses] = draft.sources.get('src/Intro.tsx')!.places.map(({ id }) => id)
    const isWritable = uses.map(sourceId => {
      const instance = { path: [{ sourceId }, { sourceId: heading! }] }
      return capabilitiesOf(draft, { ...targetOf(draft, 'h1'), instance }).fields.text
    })
    expect(isWritable).toEqual([true, false])
  })

  it('also where its component hands it on, to be drawn elsewhere', () => {
    const draft = draftOf({
      'src/Intro.tsx': `${FRAME}const slot = {}
        const Page = ({ title }) => { slot.head = <h1>{title}</h1>; return null }
        const Head = () => <header>{slot.head}</header>
        export default () => <><Page title={String(useFrame())} /><Head /></>`,
    })
    const target = targetOf(draft, 'h1')
    target.instance.path.unshift(...targetOf(draft, 'header').instance.path)
    expect(capabilitiesOf(draft, target).fields.text).toBe(false)
  })

  it('while other values beside it can be written', () => {
    const code = `${FRAME}export default () => <b style={{ opacity: useFrame() }}>a</b>`
    expect(write(code, 'b', { text: 'c', color: '#000000' }).code).toBe(
      `${FRAME}export default () => <b style={{ opacity: useFrame(), color: "#000000" }}>{"c"}</b>`,
    )
  })

  it('while a colour that stands behind a computed style can be changed', () => {
    const enter = 'const enter = () => ({ opacity: useFrame() })\n'
    const code = `${FRAME}${enter}export default () => <b style={{ ...enter(), color: 'red' }}>a</b>`
    const edits = [{ color: '#000000' }]
    expect(write(code, 'b', { color: '#000000' })).toEqual({ code, edits })
  })
})

it('names each element in the built code as in the source, and keeps the lines', () => {
  const code = `const a = <i />
export default () => <><b>x</b><b/>{a}<X y=<i>{[<u key="1" />]}</i> /><br /></>`
  const built = instrument(code, 'src/a.tsx')
  const { places } = readSource(code, 'src/a.tsx')
  const named = [...built.matchAll(/lattice_source\("(\w+)"/g)].map(([, id]) => id)
  expect(named).toEqual(places.map(({ id }) => id))
  expect(new Set(named).size).toBe(6)
  expect(parseSource(built, 'a.tsx').program.body[2]!.loc!.start.line).toBe(2)
  expect(built).toContain('{lattice_source("')
})

describe('a computed name of a module is refused with its place', () => {
  it.each([
    "import('./' + name)",
    `import/* */(\`./\${name}\`)`,
    "require('./' + name)",
    "(require as any)?.('./' + name)",
    "r\\u0065quire('./' + name)",
  ])('%s', code => {
    expect(() => instrument(`let name\n${code}`, 'a.ts')).toThrow(/\(2:0\)/)
  })

  it('also behind what is a comment in a script alone', () => {
    const code = "x <!--y /*\nimport('./' + name)\n//*/"
    expect(() => instrument(code, 'a.js')).toThrow(/\(2:0\)/)
  })

  it('while plain names stay, and texts that only look alike', () => {
    const code = "import('./a'); require(`./b`); import.meta.url; ('import(x) require(x)'); '\\033'"
    expect(instrument(code, 'a.js')).toBe(code)
  })
})

it('leaves no older change of the instance in front of what the source says', () => {
  const draft = draftOf({ 'src/Intro.tsx': 'export default () => <b>a</b>' })
  const target = targetOf(draft, 'b')
  const patch = { text: 'old', opacity: 0.5 }
  draft.film.scenes = [{ ...SCENE, instanceEdits: [{ instance: target.instance, patch }] }]
  const { film } = applyDesign(draft, { ...target, patch: { text: 'new' } })
  expect(film.scenes[0]!.instanceEdits).toMatchObject([
    { instance: target.instance, patch: { opacity: 0.5 }, original: { text: 'new' } },
  ])
})

describe('a component is followed to where it is drawn', () => {
  const CARD = "import { memo, forwardRef } from 'react'\n"
  const FADING = '<Card title={useFrame() > 9 ? "a" : "b"} />'
  it.each<[string, Record<string, string>, string, boolean]>([
    [
      'through an index file',
      { 'src/parts/index.ts': "export { Card } from './Card'" },
      "import { Card } from './parts'",
      true,
    ],
    [
      'through all exports of a file, under another name',
      {
        'src/parts/index.ts': "export * from './all'",
        'src/parts/all.ts': "import { Card as Inner } from './Card'\nexport { Inner as Card }",
      },
      "import { Card } from './parts'",
      true,
    ],
    [
      'as a member of its module',
      {},
      "import * as parts from './parts/Card'\nconst Card = parts.Card",
      false,
    ],
    ['when it is loaded later', {}, "import('./parts/Card')", false],
    ['in a table', {}, "import { Card } from './parts/Card'\nconst table = [Card]", false],
  ])('%s', (_case, others, head, isFollowed) => {
    const reasonOf = (use: string) => {
      const draft = draftOf({
        'src/Intro.tsx': `import { useFrame } from 'lattice'\n${head}\nexport default () => <p>${use}</p>`,
        'src/parts/Card.tsx': 'export const Card = ({ title }) => <b>{title}</b>',
        ...others,
      })
      return capabilitiesOf(draft, targetOf(draft, 'b')).fieldReasons?.text
    }
    expect(reasonOf(FADING)).toMatch(/批注/)
    if (isFollowed) expect(reasonOf('<Card title="a" />')).toBe(undefined)
  })

  it('also as an element of its module', () => {
    const scene = (title: string) =>
      `import { useFrame } from 'lattice'\nimport * as parts from './Card'\nexport default () => <parts.Card title={${title}} />`
    const card = { 'src/Card.tsx': 'export const Card = ({ title }) => <b>{title}</b>' }
    const reasons = ['useFrame()', '"a"'].map(title => {
      const draft = draftOf({ 'src/Intro.tsx': scene(title), ...card })
      return capabilitiesOf(draft, targetOf(draft, 'b')).fieldReasons?.text
    })
    expect(reasons).toEqual([expect.stringMatching(/批注/), undefined])
  })

  it.each([
    ['memo', `${CARD}const Card = memo(({ title }) => <b>{title}</b>)`],
    [
      'forwardRef',
      `${CARD}const Card = forwardRef(function Inner({ title }, ref) { return <b ref={ref}>{title}</b> })\nCard.displayName = 'Card'`,
    ],
    [
      'both',
      `${CARD}const Inner = ({ title }) => <b>{title}</b>\nconst Card = memo(forwardRef(Inner))`,
    ],
  ])('inside %s', (_case, card) => {
    const reasons = ['useFrame()', '"a"'].map(title => {
      const code = `import { useFrame } from 'lattice'\n${card}\nexport default () => <p><Card title={${title}} /></p>`
      const draft = draftOf({ 'src/Intro.tsx': code })
      return capabilitiesOf(draft, targetOf(draft, 'b')).fieldReasons?.text
    })
    expect(reasons).toEqual([expect.stringMatching(/批注/), undefined])
  })
})

it.each([
  ["import data from './data.json'\nexport default () => <b>{data.titles[0]}</b>", 'data.json'],
  ["import { titles } from './data.json'\nexport default () => <b>{titles[0]}</b>", 'data.json'],
  ["import { text } from './texts'\nexport default () => <b>{text}</b>", 'texts/de.js'],
])('a text is changed in the file that has its words: %s', (code, file) => {
  const draft = draftOf({
    'src/Intro.tsx': code,
    'src/data.json': '\uFEFF{ "titles": ["a"] }',
    'src/texts/index.js': "export * from './de'",
    'src/texts/de.js': 'export const text = "a"',
  })
  const { film, sources } = applyDesign(draft, { ...targetOf(draft, 'b'), patch: { text: 'c' } })
  const before = draft.sources.get(`src/${file}`)!.text
  expect(sources.get(`src/${file}`)!.text).toBe(before.replace('"a"', '"c"'))
  expect(film).toBe(draft.film)
})

it('looks at each value once', () => {
  const lines = Array.from({ length: 40 }, (_, i) => `const a${i + 1} = [a${i}, a${i}, a${i}]`)
  const code = `const a0 = 'a'\n${lines.join('\n')}\nexport default () => <b>{a40}</b>`
  expect(write(code, 'b', { text: 'c' }).edits).toEqual([{ text: 'c' }])
})

describe('one line of a list without keys is refused', () => {
  const scene = (body: string, head = '') =>
    `${head}\nexport default () => { const rows = []; ${body} }`
  it.each<[string, boolean]>([
    [scene('return <ul>{items.map(i => <li>{i}</li>)}</ul>', "const items = ['a']"), false],
    [scene("for (const i of ['a']) rows.push(<li>{i}</li>); return <ul>{rows}</ul>"), false],
    [scene("return ['a'].map(i => row(i))", 'const row = i => <li>{i}</li>'), false],
    [scene("return ['a'].map(row)", 'function row(i) { return <li>{i}</li> }'), false],
    [
      scene("return ['a'].map(i => <Row text={i} />)", 'const Row = ({ text }) => <li>{text}</li>'),
      false,
    ],
    [scene('return <ul>{row()}</ul>', "const row = () => <li>{'a'}</li>"), true],
    [scene("return ['a'].map(i => <ul key={i}><li>a</li></ul>)"), true],
  ])('%s', (code, isAllowed) => {
    const draft = draftOf({ 'src/Intro.tsx': code })
    const { places } = draft.sources.get('src/Intro.tsx')!
    const idOf = (tag: string) => places.find(place => place.tag === tag)?.id
    const path = ['Row', 'ul', 'li'].flatMap(tag => {
      const sourceId = idOf(tag)
      const isKeyed = tag === 'ul' && code.includes('key=')
      return sourceId ? [isKeyed ? { sourceId, key: 'a' } : { sourceId }] : []
    })
    const target = { sceneId: 'intro', frame: 0, sourceId: idOf('li')!, instance: { path } }
    const { fields, fieldReasons } = capabilitiesOf(draft, target)
    expect(fields.color).toBe(isAllowed)
    if (isAllowed) return
    expect(fieldReasons?.color).toContain('列表')
    // Where all items stand side by side, the picture can't even tell their instances.
    const { instance: _, ...unnamed } = target
    const isDrawnByComponent = code.includes('<Row')
    expect(capabilitiesOf(draft, unnamed).fieldReasons?.color).toContain(
      isDrawnByComponent ? '重复' : '列表',
    )

    // What was written before can be taken back.
    const edit = {
      instance: target.instance,
      patch: { color: '#ff0000' },
      original: { color: '#000000' },
    }
    draft.film.scenes = [{ ...SCENE, instanceEdits: [edit] }]
    const { film } = applyDesign(draft, { ...target, patch: { color: '#000000' } })
    expect(film.scenes[0]!.instanceEdits).toEqual([])
  })
})

it('keeps what a change has replaced, until the change is taken back', () => {
  const code =
    "const title = 'a'\nexport default () => <b id={title} style={{ ...title }}>{title}</b>"
  const first = draftOf({ 'src/Intro.tsx': code })
  const target = targetOf(first, 'b')
  const write = (draft: Draft, patch: VideoDesignPatch, original: VideoDesignPatch) =>
    applyDesign(draft, { ...target, patch, original })
  const editsOf = ({ film }: Draft) =>
    film.scenes[0]!.instanceEdits?.map(({ patch, original }) => [patch, original])

  const changed = write(first, { text: 'b' }, { text: 'a', opacity: 1 })
  expect(editsOf(changed)).toEqual([[{ text: 'b' }, { text: 'a' }]])
  const both = write(changed, { opacity: 0.5 }, { text: 'b', opacity: 1 })
  expect(editsOf(both)).toEqual([
    [
      { text: 'b', opacity: 0.5 },
      { text: 'a', opacity: 1 },
    ],
  ])
  const half = write(both, { text: 'a' }, { text: 'b', opacity: 0.5 })
  expect(editsOf(half)).toEqual([[{ opacity: 0.5 }, { text: 'a', opacity: 1 }]])
  expect(editsOf(write(half, { opacity: 1 }, { text: 'a', opacity: 0.5 }))).toEqual([])

  // Another element has got the name: the older change isn't its own.
  const other = write(both, { text: 'd' }, { text: 'c', opacity: 1 })
  expect(editsOf(other)).toEqual([[{ text: 'd' }, { text: 'c' }]])
})

it('a design leaves the project with the change that it replaces, whoever has its name now', () => {
  const code =
    "export default () => ['零', '一', '二'].map((line, at) => <p id={line} key={at}>{line}</p>)"
  const draft = draftOf({ 'src/Intro.tsx': code })
  const { sourceId } = targetOf(draft, 'p')
  const at = (place: number) => ({ path: [{ sourceId, key: String(place) }] })
  const edits = [
    { instance: at(0), patch: { text: '甲' }, original: { text: '一' } },
    { instance: at(1), patch: { text: '乙' }, original: { text: '二' } },
  ]
  draft.film.scenes = [{ ...SCENE, instanceEdits: edits }]
  const designs = edits.map(({ instance, patch, original }, place) => ({
    ...{ sceneId: 'intro', frame: 0, sourceId, instance: at(place + 1), patch, original },
    replaces: { instance, patch, text: original.text },
  }))
  const moved = edits.map((edit, place) => ({ ...edit, instance: at(place + 1) }))
  const editsOf = ({ film }: Draft) => film.scenes[0]!.instanceEdits
  expect(editsOf(applyDesigns(draft, designs, false)[0]!)).toMatchObject(moved)
  const [first] = applyDesigns(draft, designs.slice(0, 1), false)
  expect(editsOf(applyDesigns(first!, designs.slice(1), false)[0]!)).toMatchObject(moved)
  const removal = { ...designs[0]!, patch: {} }
  expect(editsOf(applyDesigns(draft, [removal], false)[0]!)).toEqual(edits.slice(1))
})

it('a missing change that had only broken the line can be removed', () => {
  const draft = draftOf({ 'src/Intro.tsx': 'export default () => <p>{title}</p>' })
  const { sourceId } = targetOf(draft, 'p')
  const instance = { path: [{ sourceId }] }
  const edit = { instance, patch: { text: '新品\n发布' }, original: { text: '新品发布' } }
  draft.film.scenes = [{ ...SCENE, instanceEdits: [edit] }]
  const target = { sceneId: 'intro', frame: 0, sourceId, instance, original: edit.original }
  const replaces = { instance, patch: edit.patch, text: edit.original.text }
  const [left] = applyDesigns(draft, [{ ...target, patch: {}, replaces }], false)
  expect(left!.film.scenes[0]!.instanceEdits).toEqual([])
})

it('says that a text can not be changed if only a change of it that the film lost could be', () => {
  const draft = draftOf({
    'src/Intro.tsx': "export default () => <p>{['一', '二'].toSorted()}</p>",
  })
  const target = targetOf(draft, 'p')
  const { instance } = target
  const edit = { instance, patch: { text: '新' }, original: { text: '旧' }, surroundings: ['~'] }
  draft.film.scenes = [{ ...SCENE, instanceEdits: [edit] }]
  const replaces = { instance, patch: edit.patch, text: '旧' }
  for (const known of [{ original: { text: '旧' } }, { original: { text: '一二' }, replaces }]) {
    expect(capabilitiesOf(draft, target, known).fields.text).toBe(false)
    const design = { ...target, ...known, patch: { text: '新' } }
    expect(() => applyDesigns(draft, [design], false)).toThrow(/批注/)
  }
})

it('remembers that other texts had the words of a changed one, also when it is changed again', () => {
  const draft = draftOf({
    'src/Intro.tsx':
      "export default () => ['同', '同'].map((line, at) => <p id={line} key={at}>{line}</p>)",
  })
  const { sourceId } = targetOf(draft, 'p')
  const instance = { path: [{ sourceId, key: '0' }] }
  const write = (draft: Draft, text: string, original: string, isOnlyText: boolean) =>
    applyDesign(draft, {
      ...{ sceneId: 'intro', frame: 0, sourceId, instance, isOnlyText },
      ...{ patch: { text }, original: { text: original } },
    })
  const changed = write(write(draft, '新', '同', false), '更新', '新', true)
  expect(changed.film.scenes[0]!.instanceEdits).toMatchObject([{ isOnlyText: false }])
})
