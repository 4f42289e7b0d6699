/**
 * A film as its author knows it: each text has a name that neither its source nor its picture tells. Agents rework it by
 * chance, and its host serves it to the editor.
 */
import fs from 'node:fs'
import path from 'node:path'
import { transformSync } from 'esbuild'
import * as lattice from 'lattice'
import { Stage } from 'lattice/host'
import * as React from 'react'
import * as jsx from 'react/jsx-runtime'
import { renderToStaticMarkup } from 'react-dom/server'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { applyDesigns, capabilitiesOf, codeOf } from '../../engine/source/designs'
import { type Design, type Draft, textsOf } from '../../engine/source/draft'
import { instrument } from '../../engine/source/instrument'
import { madeOf } from '../../engine/source/made-of'
import { missingEdits, nestingsOf, textsLeft } from '../../engine/source/missing-edits'
import { readSource } from '../../engine/source/sources'
import { VideoInstanceRoot, videoSourceNode } from '../../runtime/Instance'
import {
  isSameVideoText,
  type VideoInstanceEdit,
  type VideoScene,
  type VideoSourceInstance,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'

/** Returns a whole number below the given one. */
export type Chance = (below: number) => number

export interface Text {
  name: number
  words: string
}
interface List {
  kind: 'list'
  name: number
  /** One after the other, with as many texts as there are columns. */
  texts: Text[]
  columns: 1 | 2
  /** Its keys are words, not places. */
  isKeyed: boolean
  /** Its data is a variable. */
  isOutside: boolean
}
type Part =
  | { kind: 'heading'; texts: [Text]; attributes: string }
  | { kind: 'card'; texts: [name: Text, price: Text]; attributes: string }
  /** Its elements stand among those of the others. */
  | { kind: 'offer'; texts: [name: Text, price: Text]; attributes: string }
  | List
  | { kind: 'section'; parts: Part[] }
export interface Scene {
  id: string
  frames: number
  parts: Part[]
  /** The film has one list of these, from which each scene takes its own by its place in the film. */
  quote: Text
}

/** A text of the picture. */
export interface Drawn {
  tag: string
  sourceId: string
  instance: VideoSourceInstance
  words: string
  size?: number
  /** The text of a change that is missing here. */
  missing?: string
}

const WORDS = ['苹果', '梨', '桃', '要点', '免费', '价格']
const PRICES = ['10', '20', '30']
/** What the user changes of a text. */
const [TEXT, SIZE] = ['text', 'fontSize'] as const
const STALE = '视频工程已变化，请刷新后重试'

const textsIn = (part: Part): Text[] =>
  part.kind === 'section' ? part.parts.flatMap(textsIn) : part.texts
const textsOfScene = ({ parts, quote }: Scene) => [...parts.flatMap(textsIn), quote]

const leavesOf = (parts: Part[]): Exclude<Part, { kind: 'section' }>[] =>
  parts.flatMap(part => (part.kind === 'section' ? leavesOf(part.parts) : part))

function write(part: Part): string {
  if (part.kind === 'section') return `<section>\n${part.parts.map(write).join('\n')}\n</section>`
  const words = part.texts.map(({ words }) => words)
  if (part.kind === 'heading' || part.kind === 'offer') {
    const heading = `<h2${part.attributes}>{${JSON.stringify(words[0])}}</h2>`
    const price = `<i>仅</i><p style={look}>${words[1]}</p><i>元</i>`
    return part.kind === 'offer' ? heading + price : heading
  }
  if (part.kind === 'card')
    return `<Card${part.attributes} name="${words[0]}" price="${words[1]}" />`
  const key = part.isKeyed ? 'text' : 'index'
  const rows = part.isOutside ? `rows${part.name}` : rowsOf(part)
  return part.columns === 1
    ? `{${rows}.map(({ text }, index) => <li key={${key}}>{text}</li>)}`
    : `{${rows}.map(({ text, price }, index) => <div key={${key}}><b>{text}</b><p>{price}</p></div>)}`
}

const startsOf = ({ texts, columns }: List) => [...texts.keys()].filter(at => at % columns === 0)
const rowAt = ({ texts, columns }: List, at: number) =>
  JSON.stringify({ text: texts[at]!.words, ...(columns === 2 && { price: texts[at + 1]!.words }) })
const rowsOf = (list: List) => `[${startsOf(list).map(at => rowAt(list, at))}]`

/** Tells a text from all that are written otherwise. Styles tell nothing, and others may change the rest of a list. */
function formOf(part: Exclude<Part, { kind: 'section' }>, place: number, all: Part[]): string {
  if (part.kind === 'offer' && place === 1) {
    const { words } = part.texts[1]
    const isSame = (other: Part) => other.kind === 'offer' && other.texts[1].words === words
    if (all.filter(isSame).length === 1) return words
  }
  if (part.kind !== 'list') return `${place} ${write({ ...part, attributes: '' })}`
  const column = place % part.columns
  return `${column} ${rowAt(part, place - column)} ${part.isOutside && part.name}`
}

const dataOf = (part: Part) =>
  part.kind === 'list' && part.isOutside ? `const rows${part.name} = ${rowsOf(part)}\n` : ''

export const codeOfScene = ({ parts }: Scene, _at: number, all: Scene[]) =>
  `const Card = ({ name, price }) => <div><b>{name}</b><p>{price} 元</p></div>
const look = { fontSize: 20 }
const quotes = ${JSON.stringify(all.map(({ quote }) => quote.words))}
${leavesOf(parts).map(dataOf).join('')}\
export default ({ scene }) => <main>
${parts.map(write).join('\n')}
<h3>{quotes[scene.name]}</h3>
</main>
`
/** Whether its words can be its keys. */
const isNamed = (list: Pick<List, 'texts' | 'columns'>) => {
  const names = list.texts.filter((_, at) => at % list.columns === 0).map(({ words }) => words)
  return new Set(names).size === names.length
}
const fileOf = ({ id }: Scene) => `src/${id}.tsx`

export function createFilm(chance: Chance) {
  const folder = scratchFolder()
  fs.mkdirSync(path.join(folder, 'src'))
  const changes = new Map<string, VideoInstanceEdit[]>()
  let lastName = 0
  let revision = 1
  /** The last one that the editor hasn't made. */
  let foreign = 1
  let isCutOff = false
  let lost: unknown[] = []
  let job: object = { status: 'idle', progress: 0 }
  const pick = <Item>(all: readonly Item[]) => all[chance(all.length)]!
  const newWords = (words: readonly string[]) => (chance(3) ? pick(words) : `新${++lastName}`)
  const text = (words: readonly string[]): Text => ({ name: ++lastName, words: newWords(words) })
  const newRow = (columns: number) => [text(WORDS), text(PRICES)].slice(0, columns)
  const newScene = (): Scene => ({
    id: `scene${++lastName}`,
    frames: 30 + chance(3) * 10,
    parts: Array.from({ length: 2 + chance(4) }, newPart),
    quote: text(WORDS),
  })
  let scenes = [newScene(), newScene()]
  let version = read()

  function newPart(): Part {
    const kind = pick(['heading', 'card', 'card', 'offer', 'list', 'list'] as const)
    if (kind === 'heading') return { kind, texts: [text(WORDS)], attributes: '' }
    if (kind === 'card' || kind === 'offer')
      return { kind, texts: [text(WORDS), text(PRICES)], attributes: '' }
    const columns = pick([1, 2] as const)
    const list = { kind, name: ++lastName, columns, isOutside: !chance(2) }
    const texts = [0, 1, 2].flatMap(() => newRow(columns))
    return { ...list, texts, isKeyed: !chance(2) && isNamed({ texts, columns }) }
  }

  /** What the engine makes of the present sources. */
  function read() {
    const sources = new Map(
      scenes.map((scene, at) => {
        const code = codeOfScene(scene, at, scenes)
        fs.writeFileSync(path.join(folder, fileOf(scene)), code)
        return [fileOf(scene), readSource(code, fileOf(scene))]
      }),
    )
    const modules = Object.fromEntries(scenes.map(scene => [scene.id, fileOf(scene)]))
    const film = {
      scenes: scenes.map(({ id, frames }, at): VideoScene => {
        const instanceEdits = changes.get(id)
        const scene = { id, name: String(at), durationFrames: frames, elements: [] }
        return instanceEdits ? { ...scene, instanceEdits } : scene
      }),
    }
    const draft: Draft = { film, sources, modules }
    const missing = missingEdits(film.scenes, nestingsOf(sources), () => codeOf(draft))
    const left = textsLeft(film.scenes, () => codeOf(draft))
    const pictures = film.scenes.map(scene => {
      const { id: sceneId, instanceEdits: edits } = scene
      const content = React.createElement(componentOf(sources.get(modules[sceneId]!)!), { scene })
      return drawnIn(React.createElement(VideoInstanceRoot, { sceneId, edits, missing }, content))
    })
    return { draft, missing, left, pictures, madeOf: madeOf(folder, film.scenes, modules, {}) }
  }

  const stateOf = () => ({
    revision: String(revision).padStart(32, '0').repeat(2), // the client tells versions apart by the first half
    project: { version: 2, width: 100, height: 100, fps: 30, ...version.draft.film },
    canUndo: false,
    canRedo: false,
  })

  /** The styles of headings are changed in the source, and so are words that only one text has. All else is a change of an instance. */
  function take(after: Draft, designs: Design[]) {
    const texts = textsOf(version.draft, after)
    if (!Object.keys(texts).length) return
    for (const { sceneId, instance, patch } of designs) {
      const name = videoSourceInstanceKey(instance!)
      const at = scenes.findIndex(({ id }) => id === sceneId)
      const edits = after.film.scenes[at]!.instanceEdits ?? []
      const isOfInstance = edits.some(
        edit => edit.patch.text !== undefined && videoSourceInstanceKey(edit.instance) === name,
      )
      const place = version.pictures[at]!.findIndex(
        drawn => videoSourceInstanceKey(drawn.instance) === name,
      )
      const text = [...leavesOf(scenes[at]!.parts).flatMap(textsIn), scenes[at]!.quote][place]!
      if (patch.text !== undefined && !isOfInstance) text.words = patch.text
    }
    for (const { id, instanceEdits = [] } of after.film.scenes) changes.set(id, instanceEdits)
    for (const scene of scenes) {
      const code = texts[fileOf(scene)] ?? ''
      const found = [...code.matchAll(/<h2([^>]*)>\{("[^"]*")\}/g)]
      const headings = leavesOf(scene.parts).filter(
        part => part.kind === 'heading' || part.kind === 'offer',
      )
      for (const [at, [, attributes, words]] of found.entries())
        Object.assign(headings[at]!, { attributes }).texts[0].words = JSON.parse(words!)
    }
    revision++
    version = read()
  }

  return {
    scenes: () => scenes,

    /** While it is, the film's host still writes, but its answers get lost. */
    cutOff(value: boolean) {
      isCutOff = value
    },

    /** The saved changes that have gone with their scenes. */
    lost: () => lost,

    /** What the preview reports as missing. */
    missing() {
      const hidden = scenes.flatMap(({ id: sceneId }, at) => {
        const picture = version.pictures[at]!
        return picture.flatMap(({ missing, instance }) => {
          if (missing === undefined) return []
          const isReworded =
            !version.left.includes(missing) &&
            !picture.some(({ words }) => isSameVideoText(words, missing))
          return { sceneId, instance: videoSourceInstanceKey(instance), text: missing, isReworded }
        })
      })
      return [...version.missing, ...hidden]
    },

    texts: () =>
      scenes.flatMap((scene, at) => {
        const start = scenes.slice(0, at).reduce((sum, { frames }) => sum + frames, 0)
        const frame = start + Math.floor(scene.frames / 2)
        const parts = leavesOf(scene.parts).flatMap((part, _, all) =>
          part.texts.map((text, place) => {
            const isStyled =
              part.kind === 'offer' ? place === 1 : part.kind === 'list' && text.name % 3 === 0
            return { text, form: formOf(part, place, all), key: isStyled ? SIZE : TEXT }
          }),
        )
        const { quote } = scene
        const all = [...parts, { text: quote, form: `quote ${quote.words}`, key: TEXT }]
        const picture = version.pictures[at]!
        return all.map((part, place) => ({
          ...{ ...part, scene, start, frame, place, picture },
          drawn: picture[place]!,
        }))
      }),

    /** An agent, or another program, changes the film once or twice. Returns the names of the texts that it has worded anew. */
    rework(): number[] {
      const before = new Map(scenes.flatMap(textsOfScene).map(text => [text.name, text.words]))
      scenes = scenes.map(scene => ({ ...scene, parts: [...scene.parts] }))
      for (let count = 1 + chance(2); count > 0; count--) reworkOnce()
      const removed = [...changes.keys()].filter(id => !scenes.some(scene => scene.id === id))
      lost = removed.flatMap(id => changes.get(id)!.flatMap(({ patch }) => Object.values(patch)))
      for (const id of removed) changes.delete(id)
      foreign = ++revision
      version = read()
      return scenes
        .flatMap(textsOfScene)
        .filter(({ name, words }) => before.has(name) && before.get(name) !== words)
        .map(({ name }) => name)
    },

    requests: {
      open: async () => stateOf(),
      preview: async () => ({
        revision: stateOf().revision,
        url: 'orvo-video://p/index.html',
        madeOf: version.madeOf,
      }),
      async inspect({ since, ...target }: Design & { revision: string; since?: string }) {
        if (target.revision !== stateOf().revision) throw new Error(STALE)
        const { instance } = target
        const name = instance && videoSourceInstanceKey(instance)
        const isShown = !version.missing.some(({ instance }) => instance === name)
        const isWritten =
          Number(since?.slice(32)) >= foreign
            ? !Object.keys(textsOf(version.draft, applyDesigns(version.draft, [target], false)[0]!))
                .length
            : undefined
        return {
          ...{ revision: target.revision, isShown, isWritten },
          ...capabilitiesOf(version.draft, target, target),
        }
      },
      async applyDesigns(input: { revision: string; designs: Design[]; recordSteps?: boolean }) {
        if (input.revision !== stateOf().revision) throw new Error(STALE)
        take(
          applyDesigns(version.draft, input.designs, input.recordSteps === true).at(-1)!,
          input.designs,
        )
        if (isCutOff) await new Promise(() => {})
        return stateOf()
      },
      async generate({ revision }: { revision: string }) {
        job = { status: 'done', progress: 1, revision, outputId: 'film' }
        return job
      },
      exportStatus: async () => job,
      close: async () => {},
    },
  }

  function reworkOnce() {
    const scene = pick(scenes)
    const { parts } = scene
    const at = chance(parts.length)
    const part = parts[at]!
    const put = (texts: Text[]) => {
      const list = { ...part, texts } as Part
      if (list.kind !== 'list' || !list.isKeyed || isNamed(list)) parts[at] = list
    }
    const reword = (place: number, words: string[]) => {
      if (part.kind !== 'section')
        put(part.texts.with(place, { ...part.texts[place]!, words: newWords(words) }))
    }
    const ways = [
      () => parts.splice(at, 0, newPart()),
      () => parts.length > 1 && parts.splice(at, 1),
      () => parts.push(...parts.splice(at, 1)),
      () => reword(0, WORDS),
      () => (part.kind === 'card' || part.kind === 'offer') && reword(1, PRICES),
      () => {
        const attributes = ` style={{ top: ${chance(9)} }}`
        if ('attributes' in part) parts[at] = { ...part, attributes }
      },
      () => {
        parts[at] = { kind: 'section', parts: [part] }
      },
      () => {
        if (part.kind !== 'list') return
        const { texts, columns } = part
        const place = pick(startsOf(part))
        const way = chance(4)
        if (way === 0) reword(place, WORDS)
        else if (way === 1) put(texts.toSpliced(place, 0, ...newRow(columns)))
        else if (way === 2 && columns === 2) reword(place + 1, PRICES)
        else if (texts.length > columns) put(texts.toSpliced(place, columns))
      },
      () => {
        scene.frames += 10
      },
      () => scenes.splice(chance(scenes.length), 0, newScene()),
      () => scenes.length > 2 && scenes.splice(scenes.indexOf(scene), 1),
      () => scenes.push(...scenes.splice(scenes.indexOf(scene), 1)),
      () => {
        const quotes = [text(WORDS), ...scenes.map(({ quote }) => quote)]
        scenes = scenes.map((scene, at) => ({ ...scene, quote: quotes[at]! }))
      },
    ]
    pick(ways)()
  }
}

function componentOf({ text, file }: { text: string; file: string }): React.FC<{ scene: object }> {
  const { code } = transformSync(instrument(text, file), {
    ...{ loader: 'tsx', format: 'cjs', jsx: 'automatic' },
  })
  const modules: Record<string, unknown> = {
    ...{ react: React, 'react/jsx-runtime': jsx, lattice },
    'lattice-source': { sourceNode: videoSourceNode },
  }
  const exports: { default?: React.FC<{ scene: object }> } = {}
  const module = { exports }
  new Function('require', 'module', 'exports', code)(
    (name: string) => modules[name],
    module,
    exports,
  )
  return module.exports.default!
}

function drawnIn(content: React.ReactElement): Drawn[] {
  const size = { width: 100, height: 100, fps: 30, frames: 60 }
  const stage = { size, frame: 1, playback: { mode: 'export', playing: false } }
  const markup = renderToStaticMarkup(
    React.createElement(Stage as React.FC<object>, stage, content),
  )
  return [...markup.matchAll(/<(h2|h3|b|p|li)( [^>]*)>([^<]*)</g)].map(([, tag, given, words]) => {
    const attribute = (name: string) =>
      new RegExp(` data-video-${name}="([^"]*)"`).exec(given!)?.[1]?.replaceAll('&quot;', '"')
    return {
      tag: tag!,
      sourceId: attribute('source')!,
      instance: JSON.parse(attribute('instance')!),
      words: words!,
      size: Number(/font-size:(\d+)px/.exec(given!)?.[1]) || undefined,
      missing: attribute('missing'),
    }
  })
}
