import { describe, expect, it } from 'vitest'
import type { VideoDesignPatch, VideoScene } from '../../shared/videoEdit'
import { applyDesign, capabilitiesOf, type Draft } from './designs'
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
  const instance = { path: [{ sourceId: place.id }] }
  return { sceneId: 'intro', frame: 0, sourceId: place.id, instance }
}

function write(code: string, tag: string, patch: VideoDesignPatch, others = {}) {
  const draft = draftOf({ 'src/Intro.tsx': code, ...others })
  const target = targetOf(draft, tag)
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

describe('what may be drawn more than once, or comes from elsewhere, is changed for the instance only', () => {
  it.each<[string, string]>([
    ["export default () => <ul>{['a', 'b'].map(item => <li key={item}>{item}</li>)}</ul>", 'li'],
    ['const items = ["a"]\nexport default () => <ul>{items.map(i => <li>same</li>)}</ul>', 'li'],
    ['const b = <b>a</b>\nexport default () => <p>{b}{b}</p>', 'b'],
    ['const Card = () => <b>a</b>\nexport default () => <p><Card /><Card /></p>', 'b'],
    [
      'const Twice = ({ children }) => <p>{children}{children}</p>\nexport default () => <Twice><b>a</b></Twice>',
      'b',
    ],
    ['const title = "a"\nexport default () => <b>{title}</b>', 'b'],
    [
      'const Card = ({ title = "a" }) => <b>{title}</b>\nexport default () => <Card title="b" />',
      'b',
    ],
    ['export default ({ scene }) => <b>{scene.name}</b>', 'b'],
  ])('%s', (code, tag) => {
    expect(write(code, tag, { text: 'c' })).toEqual({ code, edits: [{ text: 'c' }] })
  })

  it('also in a scene that another file draws', () => {
    const code = 'export default () => <b>a</b>'
    const other = { 'src/Other.tsx': "import Intro from './Intro'\nexport default () => <Intro />" }
    expect(write(code, 'b', { text: 'c' }, other).code).toBe(code)
  })

  it.each(['index.jsx', 'index.js'])("also what comes from a folder's %s", name => {
    const code = "import { title } from './texts'\nexport default () => <b>{title}</b>"
    const other = { [`src/texts/${name}`]: "export const title = 'a'" }
    expect(write(code, 'b', { text: 'c' }, other)).toEqual({ code, edits: [{ text: 'c' }] })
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

  it('while other values beside it can be written', () => {
    const code = `${FRAME}export default () => <b style={{ opacity: useFrame() }}>a</b>`
    expect(write(code, 'b', { text: 'c', color: '#000000' }).code).toBe(
      `${FRAME}export default () => <b style={{ opacity: useFrame(), color: "#000000" }}>{"c"}</b>`,
    )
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
  expect(film.scenes[0]!.instanceEdits).toEqual([
    { instance: target.instance, patch: { opacity: 0.5 } },
  ])
})
