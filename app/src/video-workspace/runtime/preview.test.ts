/** The compiled page of a film in a frame, picked, typed into and dragged as a user does it. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { instrument } from '../engine/source/instrument'
import { addNestings, missingEdits, type Nestings } from '../engine/source/missing-edits'
import { readSource } from '../engine/source/sources'
import type { VideoDesignPatch, VideoProject } from '../shared/videoEdit'
import { parseVideoTextIndex } from '../shared/videoTextIndex'
import { openStudio, PICTURE, REVISION, type Report, type Studio } from './preview.fixture'

const SCENE = `
import { Layer, ramp, useFrame } from 'lattice'
import { cloneElement, useEffect, useState } from 'react'

const Named = ({ children }) =>
  cloneElement(children, { ref: node => node?.setAttribute('title', 'named'), style: { ...children.props.style, top: 10 } })
const Loading = ({ style }) => {
  const [isLoading, setLoading] = useState(true)
  useEffect(() => addEventListener('loaded', () => setLoading(false)), [])
  return <p id="loading" style={style}>{isLoading ? '…' : null}{'数据'}</p>
}
const Line = ({ children }) => <li>{children}</li>

export default function Intro() {
  const frame = useFrame()
  const place = (left, top) => ({ position: 'absolute', margin: 0, left, top })
  return (
    <Layer style={{ background: '#123', color: 'white', fontSize: 24 }}>
      <Named><h1 style={place(20, 99)}>你好世界</h1></Named>
      <div style={{ ...place(240, 120), rotate: '30deg' }}>
        <div style={{ scale: '1.5', transform: 'skewX(10deg)' }}>
          <p id="turned" style={{ margin: 0 }}>转动</p>
        </div>
      </div>
      <p id="moving" style={{ ...place(20, 80), opacity: ramp(frame, [0, 29], [0.2, 1]) }}>第{frame}帧</p>
      <p id="rich" style={place(240, 20)}>一二三四<b>五</b></p>
      <p style={place(300, 60)}>行<span id="inline">内</span></p>
      <Loading style={place(400, 10)} />
      <ul style={place(20, 130)}>{['甲', '乙', '丙'].map(name => <Line key={name}>{name}</Line>)}</ul>
      <button style={place(400, 60)}>预约</button>
      <details style={place(400, 90)}><summary>详情</summary></details>
      <p id="caption" style={place(240, 220)}>{frame === 7 ? '一闪' : frame < 20 ? '上句' : '下句'}</p>
    </Layer>
  )
}
`
const SLOW = `
import { asset, Picture } from 'lattice'
import { useEffect, useRef } from 'react'
if (location.search.includes('broken')) throw new Error('no such picture')
const icon = asset('icons.svg') + '#square'
/** Fills its line, as titles do. */
function Fitted({ children }) {
  const ref = useRef()
  useEffect(() => {
    const { style } = ref.current
    const fit = ([{ contentRect }]) => {
      style.fontSize = parseFloat(style.fontSize) * 300 / contentRect.width + 'px'
    }
    const observer = new ResizeObserver(fit)
    observer.observe(ref.current)
    return () => observer.disconnect()
  }, [])
  return <b id="fitted" ref={ref} style={{ position: 'absolute', fontSize: 10 }}>{children}</b>
}
export default () => <>
  <Picture src={asset('slow.png')} width="50" height="50" />
  <img id="steps" src={asset('steps.gif')} width="50" height="50" />
  <div id="behind" style={{ backgroundImage: 'url(' + asset('steps.gif') + ')' }} />
  <svg width="50" height="50"><use href={icon} /></svg>
  <p>谢谢</p>
  <Fitted>标题</Fitted>
</>
`
/** One pixel: blue for a tenth of a second, then red. */
const STEPS = Buffer.from(
  `47494638396101000100800000 0000ff ff0000
  21f904000a000000 2c000000000100010000 0202440100
  21f904000a000000 2c000000000100010000 02024c0100 3b`.replace(/\s/g, ''),
  'hex',
)
const SPRITE = `<svg xmlns="http://www.w3.org/2000/svg">
  <symbol id="square"><path d="M0 0h40v40H0z" /></symbol></svg>`
/** The source has no such element. */
const REMOVED = {
  instance: { path: [{ sourceId: `n${'0'.repeat(24)}` }] },
  patch: { text: '改过' },
  original: { text: '删去' },
}
const { places } = readSource(SCENE, 'src/Intro.tsx')
const caption = [places.find(({ tag }) => tag === 'Layer')!, places.at(-1)!]
/** The last scene has its text now. */
const MOVED = {
  instance: { path: caption.map(({ id: sourceId }) => ({ sourceId })) },
  patch: { text: '改过' },
  original: { text: '谢谢' },
}
const film: VideoProject = {
  version: 2,
  width: 480,
  height: 270,
  fps: 30,
  scenes: [
    {
      ...{ id: 'intro', name: '开场', durationFrames: 30, elements: [] },
      instanceEdits: [REMOVED, MOVED],
    },
    {
      id: 'end',
      name: '结尾',
      durationFrames: 45,
      background: '#321',
      elements: [{ id: 'title', text: '再见\n朋友', x: 40, y: 40, fontSize: 32, color: '#ffcc00' }],
    },
    { id: 'slow', name: '图片', durationFrames: 5, elements: [] },
  ],
}

let studio: Studio
beforeAll(async () => {
  studio = await openStudio(
    film,
    { intro: 'src/Intro.tsx', slow: 'src/Slow.tsx' },
    {
      'src/Intro.tsx': SCENE,
      'src/Slow.tsx': SLOW,
      'public/slow.png': PICTURE,
      'public/steps.gif': STEPS,
      'public/icons.svg': SPRITE,
    },
  )
})
afterAll(() => studio?.close())

async function pick(selector: string): Promise<Report> {
  await studio.reports()
  await studio.click(selector)
  return studio.next('select')
}

const withScene = (change: object): VideoProject => ({
  ...film,
  scenes: film.scenes.map(scene => (scene.id === 'intro' ? { ...scene, ...change } : scene)),
})

const textsOf = (selector: string) =>
  studio.inPage(selector => {
    const nodes = [...document.querySelectorAll<HTMLElement>(selector)]
    // biome-ignore lint/performance/useDomNodeTextContent: line breaks count
    return nodes.map(node => node.innerText)
  }, selector)

test('a film that fails while it loads says why', async () => {
  const { error } = await studio.open('broken', '', 'error')
  expect(error).toContain('no such picture')
  expect(await studio.inPage(() => document.documentElement.dataset.videoError)).toBe(error)
})

test('a text is typed in place with an input method, and nothing of it stays in the picture', async () => {
  await studio.open()
  await studio.seek(10)
  const before = await studio.picture()
  const { x, y } = await studio.middleOf('h1')
  for (const count of [1, 2]) {
    await studio.mouse('Pressed', x, y, count)
    await studio.mouse('Released', x, y, count)
  }
  const { target } = await studio.next('select', { inline: true })
  const start = async (requestId: string) => {
    await studio.tell('inline-start', { target, frame: 10, requestId })
  }
  await start('first')

  // All of the text is selected at first.
  await studio.send('Input.imeSetComposition', { text: 'zao', selectionStart: 3, selectionEnd: 3 })
  await studio.send('Input.imeSetComposition', { text: '早', selectionStart: 1, selectionEnd: 1 })
  await studio.send('Input.insertText', { text: '早' })
  await studio.key('Enter')
  for (const modifiers of [2, 2, 2, 2 + 8]) await studio.key('я', modifiers) // as on a Russian keyboard
  await studio.key('Escape')
  const reports = await studio.upTo('inline-end', { requestId: 'first' })
  const texts = reports.filter(({ type }) => type === 'inline-text')
  expect(texts.map(({ text, history }) => [text, history])).toEqual([
    ['早', undefined],
    ['早\n', undefined],
    ['早', 'undo'],
    ['你好世界', 'undo'],
    ['早', 'redo'],
    ['早', undefined],
  ])
  expect(await studio.picture()).toBe(before)

  // Chromium puts a break of its own where a line has been emptied.
  await start('emptied')
  await studio.key('Backspace')
  await studio.send('Input.insertText', { text: '早' })
  await studio.key('Enter')
  await studio.send('Input.insertText', { text: '安' })
  await studio.key('Backspace')
  await studio.key('Escape')
  const emptied = await studio.upTo('inline-end', { requestId: 'emptied' })
  expect(emptied.flatMap(({ type, text }) => (type === 'inline-text' ? [text] : []))).toEqual([
    ...['', '早', '早\n', '早\n安', '早\n', '早\n'],
  ])

  // Another frame ends it too; React must find its own nodes there.
  await start('second')
  await studio.send('Input.insertText', { text: '晚安' })
  await studio.next('inline-text', { text: '晚安' })
  await studio.tell('seek', { frame: 11 })
  const after = await studio.upTo('frame-ready', { frame: 11, ready: true })
  expect(after.map(({ type }) => type)).toContain('inline-end')
  expect(after.map(({ type }) => type)).not.toContain('inline-text')
  await studio.seek(10)
  expect(await studio.picture()).toBe(before)
})

test.each(['button', 'summary'])(
  'spaces typed into a %s are written, and told as typed',
  async selector => {
    await studio.open()
    await studio.seek(10)
    const { x, y } = await studio.middleOf(selector)
    for (const count of [1, 2]) {
      await studio.mouse('Pressed', x, y, count)
      await studio.mouse('Released', x, y, count)
    }
    const { target, inlineId: requestId } = await studio.next('select', { inline: true })
    for (const word of ['book', 'a', 'table']) {
      await studio.send('Input.insertText', { text: word })
      await studio.key(' ')
    }
    await studio.tell('inline-start', { target, frame: 10, requestId })
    await studio.next('inline-text', { text: 'book a table ' })
    expect((await studio.acts()).filter(act => act === 'key  ')).toHaveLength(3)
  },
  60_000,
)

test('what is typed before the editor has agreed is told once it has, and only then what follows', async () => {
  await studio.open()
  await studio.seek(10)
  const { x, y } = await studio.middleOf('h1')
  const doubleClick = async () => {
    for (const count of [1, 2]) {
      await studio.mouse('Pressed', x, y, count)
      await studio.mouse('Released', x, y, count)
    }
    return studio.next('select', { inline: true })
  }
  const type = (text: string) => studio.send('Input.insertText', { text })
  const wordsIn = (reports: Report[]) =>
    reports.flatMap(({ type, text }) => (type === 'inline-text' ? text : []))
  const { target, inlineId: requestId, selection } = await doubleClick()
  expect(selection.text).toBe('你好世界')
  await type('早')
  await type('安')
  const patch = { text: '别的', color: '#ff0000' }
  await studio.tell('design-preview', { target, patch, frame: 10 })
  expect(await textsOf('h1')).toEqual(['早安'])
  await studio.click('#turned')
  expect(wordsIn(await studio.reports())).toEqual([])
  expect(await textsOf('h1')).toEqual(['早安'])
  await studio.tell('inline-start', { target, frame: 10, requestId })
  const told = await studio.upTo('select')
  expect(wordsIn(told)).toEqual(['早', '早安', '早安'])
  expect(told.at(-2)).toMatchObject({ type: 'inline-end', requestId })
  await studio.tell('inline-stop', { requestId })
  expect(await textsOf('h1')).toEqual(['你好世界'])

  // An edit that the editor refuses leaves nothing, and one that has ended ends no other.
  const { inlineId } = await doubleClick()
  await type('晚')
  await studio.tell('inline-stop', { requestId })
  expect(await textsOf('h1')).toEqual(['晚'])
  await studio.tell('inline-stop', { requestId: inlineId })
  expect(await textsOf('h1')).toEqual(['你好世界'])
})

test('what is selected in a typed text may end beside it, and a click beside it ends the typing', async () => {
  await studio.open()
  await studio.seek(10)
  const { x, y } = await studio.middleOf('h1')
  const beside = { x: 5, y }
  const press = async (at: { x: number }, count: number, to = at) => {
    await studio.mouse('Pressed', at.x, y, count)
    await studio.mouse('Moved', to.x, y, count)
    await studio.mouse('Released', to.x, y, count)
  }
  for (const count of [1, 2]) await press({ x }, count)
  await studio.next('select', { inline: true })
  await press({ x }, 1)
  await press({ x }, 1, beside)
  await studio.send('Input.insertText', { text: '全' })
  expect(await textsOf('h1')).toEqual(['全世界'])
  // Word by word, with the second press of a double click.
  await press({ x }, 1)
  await press({ x }, 2, beside)
  await studio.send('Input.insertText', { text: '早安' })
  expect(await textsOf('h1')).toEqual(['早安'])
  expect((await studio.reports()).map(({ type }) => type)).not.toContain('select')
  await press(beside, 1)
  expect(await studio.inPage(() => document.querySelector('[contenteditable]'))).toBeNull()
})

test('a moved text under a layer is corrected where the mouse points, and a pasted picture empties nothing', async () => {
  await studio.open()
  await studio.seek(10)
  await studio.inPage(() => {
    document.querySelector('h1')!.style.translate = '90px 50px'
    const layer = document.createElement('div')
    layer.style.cssText = 'position: absolute; inset: 0'
    document.querySelector('[data-video-scene]')!.append(layer)
  })
  const { x, y } = await studio.middleOf('h1')
  const left = await studio.inPage(() => document.querySelector('h1')!.getBoundingClientRect().x)
  const press = async (count: number, to = x) => {
    await studio.mouse('Pressed', x, y, count)
    await studio.mouse('Moved', to, y, count)
    await studio.mouse('Released', to, y, count)
  }
  await press(1)
  await press(2)
  await studio.next('select', { inline: true })

  const copy = `addEventListener('copy', event => {
      event.clipboardData.setData('text/html', '<img>')
      event.preventDefault()
    }, { once: true })
    document.execCommand('copy')`
  await studio.send('Runtime.evaluate', { expression: copy, userGesture: true })
  const paste = { key: 'v', modifiers: 2, commands: ['paste'] }
  await studio.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...paste })
  expect(await textsOf('h1')).toEqual(['你好世界'])

  await press(1)
  await studio.send('Input.insertText', { text: '新' })
  expect(await textsOf('h1')).toEqual(['你好新世界'])
  await press(1, left - 8)
  await studio.send('Input.insertText', { text: '全' })
  expect(await textsOf('h1')).toEqual(['全新世界'])

  // As Excel copies a cell.
  const cell = copy.replace(`'text/html', '<img>'`, `'text/plain', '79 €\\r\\n'`)
  await studio.send('Runtime.evaluate', { expression: cell, userGesture: true })
  await studio.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...paste })
  expect(await textsOf('h1')).toEqual(['全79 €新世界'])
})

test('a text in turned, scaled and skewed parents follows the pointer exactly', async () => {
  // Half as large as the film: moves are told in the film's pixels.
  await studio.open('', 'width: 240px; height: 135px')
  await studio.seek(10)
  const before = await studio.picture()
  await studio.tell('interaction-mode', { annotation: true })
  const { x, y } = await studio.middleOf('#turned')
  await studio.mouse('Pressed', x, y)
  await studio.mouse('Moved', x + 2.5, y)
  await studio.mouse('Moved', x + 20, y - 10)
  const reports = await studio.upTo('text-drag', { phase: 'move' })
  const [start, ...others] = reports.filter(({ type }) => type === 'text-drag')
  expect(others).toHaveLength(1)
  expect(start).toMatchObject({ phase: 'start', point: { x: x / 240, y: y / 135 } })
  const { target } = await studio.next('select', { requestId: start!.requestId })
  expect(target.label).toBe('转动')

  await studio.tell('transform-preview', { target, dx: 40, dy: -20 })
  const moved = await studio.middleOf('#turned')
  expect(moved.x).toBeCloseTo(x + 20, 2)
  expect(moved.y).toBeCloseTo(y - 10, 2)
  await studio.mouse('Released', x + 20, y - 10)
  await studio.next('text-drag', { phase: 'end' })
  await studio.tell('clear-design-preview')
  expect(await studio.picture()).toBe(before)

  // Letting go was no click, but the next one is.
  await studio.click('h1')
  expect((await studio.next('select')).target.label).toBe('你好世界')
  // A layer that fills the picture is blank canvas.
  await studio.mouse('Pressed', 5, 5)
  await studio.mouse('Released', 5, 5)
  const blank = await studio.next('select')
  expect(blank.target).toBeUndefined()
  expect(blank.region).toMatchObject({ width: 0.02, height: 0.02 })
})

test('a previewed design leaves the frames of an animation as they are', async () => {
  await studio.open()
  await studio.seek(20)
  const later = await studio.picture()
  await studio.seek(10)
  const before = await studio.picture()
  const { target } = await pick('#moving')
  const preview = (patch: VideoDesignPatch) =>
    studio.tell('design-preview', { target, patch, frame: 10 })
  await preview({ text: '换\n行', color: '#ff0000', opacity: 0.5, letterSpacing: 4 })
  expect(await textsOf('#moving')).toEqual(['换\n行'])
  expect(await studio.picture()).not.toBe(before)
  await studio.seek(20)
  expect(await studio.picture()).toBe(later)
  await studio.seek(10)
  expect(await studio.picture()).toBe(before)

  const rich = await pick('#rich')
  expect(rich.textEditable).toBe(false)
  const patch = { text: '换' }
  await studio.tell('design-preview', { target: rich.target, patch, frame: 10 })
  expect((await studio.next('error')).error).toBe('组合文字请通过批注修改')
})

test('a component that draws itself anew finds the text as it left it', async () => {
  await studio.open()
  await studio.seek(10)
  const { target, writeSourceId } = await pick('#loading')
  const writeTarget = { sceneId: 'intro', frame: 10, sourceId: writeSourceId }
  const edits = [
    { writeTarget, target, patch: { text: '新', color: '#00ff00' }, start: 0, end: 90 },
  ]
  const transforms = [{ target: (await pick('h1')).target, x: 30, y: 0 }]
  await studio.tell('parameters', { project: withScene({ transforms }) })
  const place = await studio.middleOf('h1')
  await studio.tell('local-designs', { revision: REVISION, edits })
  expect(await textsOf('#loading')).toEqual(['新'])
  await studio.inPage(() => void window.dispatchEvent(new Event('loaded')))
  // The new text wants another design, the others are there again.
  await expect.poll(() => textsOf('#loading')).toEqual(['数据'])
  expect(await studio.middleOf('h1')).toEqual(place)
  expect((await studio.reports()).filter(({ type }) => type === 'error')).toEqual([])
})

test('local designs show on their own line only, and a captured frame has them too', async () => {
  await studio.open()
  await studio.seek(10)
  const { target, writeSourceId } = await pick('#caption')
  const writeTarget = { sceneId: 'intro', frame: 10, sourceId: writeSourceId }
  const patch = { text: '新句', color: '#00ff00' }
  const edit = { writeTarget, target, patch, start: 5, end: 80 }
  const send = (edits: unknown[]) => studio.tell('local-designs', { revision: REVISION, edits })
  const [line] = await textsOf('#caption')
  const first = { ...edit, target: { ...target, signature: 'p||' } }
  for (const [text, shown] of Object.entries({ 别句: line, [line!]: '新句' })) {
    await send([{ ...first, words: text }])
    expect(await textsOf('#caption')).toEqual([shown])
  }
  await send([edit])
  expect(await textsOf('#caption')).toEqual(['新句'])
  await studio.tell('clear-selection')
  const changed = await studio.picture()
  await send([edit, { ...edit, end: 5 }]) // refused as a whole
  for (const [frame, text] of Object.entries({ 4: '上句', 7: '一闪', 25: '下句', 10: '新句' })) {
    await studio.seek(Number(frame))
    expect(await textsOf('#caption')).toEqual([text])
  }

  const designs = encodeURIComponent(JSON.stringify([{ ...writeTarget, target, patch }]))
  await studio.open(`captureFrame=10&localDesigns=${designs}`)
  await studio.next('frame-ready', { frame: 10, ready: true })
  expect(await studio.picture()).toBe(changed)
})

test('a change of one list item is drawn there alone', async () => {
  await studio.open()
  await studio.seek(10)
  // What a parent adds to its child reaches the element that is drawn.
  expect(await textsOf('h1[title=named][style*="top: 10px"]')).toEqual(['你好世界'])
  const before = await studio.picture()
  const { instance, writeSourceId, target } = await pick('li:nth-child(2)')
  const instanceEdits = [{ instance, patch: { text: '改\r\n了', color: '#ff0000' } }]
  await studio.tell('parameters', { project: withScene({ instanceEdits }) })
  expect(await textsOf('li')).toEqual(['甲', '改\n了', '丙'])
  await studio.tell('parameters', { project: film })
  await studio.tell('clear-selection')
  expect(await studio.picture()).toBe(before)

  // Found by its instance when the text has changed; never one of its like.
  const request = { target: { ...target, signature: 'li|||别的' }, frame: 10 }
  const writeTarget = { sceneId: 'intro', frame: 10, sourceId: writeSourceId }
  await studio.tell('select-target', { ...request, requestId: 'a', writeTarget })
  await studio.next('target-missing', { requestId: 'a' })
  const named = { ...request, writeTarget: { ...writeTarget, instance } }
  await studio.tell('select-target', { ...named, requestId: 'b' })
  expect((await studio.next('select', { requestId: 'b' })).target.label).toBe('乙')
  // What the editor's own changes show elsewhere doesn't count.
  const edit = { writeTarget: named.writeTarget, target, patch: { text: '丙' }, start: 0, end: 90 }
  await studio.tell('local-designs', { revision: REVISION, edits: [edit] })
  expect(await textsOf('li')).toEqual(['甲', '丙', '丙'])
  expect(await pick('li:nth-child(3)')).toMatchObject({ isOnlyText: true })
  await studio.tell('local-designs', { revision: REVISION, edits: [] })

  const strange = instanceEdits.map(edit => ({ ...edit, original: { text: '别的' } }))
  await studio.tell('parameters', { project: withScene({ instanceEdits: strange }) })
  await studio.tell('seek', { frame: 11 })
  await studio.next('edit-missing', { text: '别的', isReworded: true })
  expect(await textsOf('li')).toEqual(['甲', '乙', '丙'])
})

test('a double click opens the text of its first click, also if that has moved since', async () => {
  await studio.open()
  await studio.seek(10)
  const { instance, writeSourceId: sourceId, target } = await pick('li')
  const { x, y } = await studio.middleOf('li:nth-child(2)')
  const click = async (count: number) => {
    await studio.mouse('Pressed', x, y, count)
    await studio.mouse('Released', x, y, count)
  }
  await click(1)
  const writeTarget = { sceneId: 'intro', frame: 10, sourceId, instance }
  const edit = { writeTarget, target, patch: { text: '甲\n甲' }, start: 0, end: 90 }
  await studio.tell('local-designs', { revision: REVISION, edits: [edit] })
  await click(2)
  expect((await studio.next('select', { inline: true })).target.label).toBe('乙')

  // The first click elsewhere has only brought the window to the front.
  await studio.key('Escape')
  const title = await studio.middleOf('h1')
  await studio.mouse('Pressed', title.x, title.y, 2)
  await studio.mouse('Released', title.x, title.y, 2)
  expect((await studio.next('select', { inline: true })).target.label).toBe('你好世界')
})

test('a double click below a text that has just been emptied opens what the user sees there', async () => {
  await studio.open()
  await studio.seek(10)
  await studio.inPage(() => {
    document.querySelector('ul')!.style.listStyle = 'none' // so that an empty line has no height
  })
  const doubleClick = async (selector: string) => {
    const { x, y } = await studio.middleOf(selector)
    for (const count of [1, 2]) {
      await studio.mouse('Pressed', x, y, count)
      await studio.mouse('Released', x, y, count)
    }
  }
  await doubleClick('li')
  await studio.key('Backspace')
  await doubleClick('li:nth-child(2)')
  expect(await studio.inPage(() => document.activeElement?.textContent)).toBe('乙')
})

test('a change whose text the source has elsewhere now, or no more, is told', async () => {
  await studio.open()
  await studio.next('edit-missing', { text: '删去' })
  await studio.next('edit-missing', { text: '谢谢', isReworded: false })
  await studio.seek(10)
  const instances = await studio.inPage(() =>
    [...document.querySelectorAll('[data-video-instance]')].map(node => ({
      instance: JSON.parse(node.getAttribute('data-video-instance')!),
      patch: { text: node.id || node.textContent! },
    })),
  )
  const missingIn = (code: string) => {
    const nestings: Nestings = new Map()
    instrument(code, 'src/Intro.tsx', places => addNestings(nestings, places))
    const sources = new Map([['src/Intro.tsx', readSource(code, 'src/Intro.tsx')]])
    const readCode = () => ({ sources, sceneModules: new Set(sources.keys()) })
    const { scenes } = withScene({ instanceEdits: instances })
    return missingEdits(scenes, nestings, readCode).map(({ text }) => text)
  }
  expect(instances.length).toBeGreaterThan(10)
  expect(missingIn(SCENE)).toEqual([])
  const above = '<div><p>新</p></div><p id="caption"'
  expect(missingIn(SCENE.replace('<p id="caption"', above))).toEqual(['caption'])
  expect(missingIn(SCENE.replace("'乙'", "'新'"))).toEqual(['乙'])
})

test('a text in the middle of a line can be moved', async () => {
  await studio.open()
  await studio.seek(10)
  const { target } = await pick('#inline')
  const { x, y } = await studio.middleOf('#inline')
  await studio.tell('transform-preview', { target, dx: 20, dy: 10 })
  expect(await studio.middleOf('#inline')).toEqual({ x: x + 20, y: y + 10 })
})

test('older design overrides are drawn in every frame, and one that no longer fits is left out', async () => {
  await studio.open()
  await studio.seek(10)
  const before = await studio.picture()
  const { x, y } = await studio.middleOf('#turned')
  const rich = await pick('#rich')
  const turned = await pick('#turned')
  const transforms = [
    { target: rich.target, x: 0, y: 0, design: { text: '换' } },
    { target: turned.target, x: 30, y: 10, design: { color: '#ff0000' } },
    { target: { ...turned.target, signature: 'p|||没有' }, x: 99, y: 99 },
  ]
  await studio.tell('parameters', { project: withScene({ transforms }) })
  for (const frame of [11, 12]) {
    await studio.seek(frame)
    expect(await textsOf('#rich')).toEqual(['一二三四五'])
    const { color } = await studio.inPage(() => {
      const { color } = getComputedStyle(document.querySelector('#turned')!)
      return { color }
    })
    expect(color).toBe('rgb(255, 0, 0)')
  }
  const moved = await studio.middleOf('#turned')
  expect([moved.x - x, moved.y - y]).not.toEqual([0, 0])
  await studio.tell('parameters', { project: film })
  await studio.tell('clear-selection')
  await studio.seek(10)
  expect(await studio.picture()).toBe(before)
})

test('a frame is ready once its picture has come, however long that takes', async () => {
  await studio.open()
  await studio.tell('seek', { frame: 76 })
  await studio.next('frame-ready', { frame: 76, ready: false })
  const isReady = () =>
    studio.inPage(async () => {
      for (let i = 0; i < 10; i++) await new Promise(requestAnimationFrame)
      return document.documentElement.dataset.videoFrameReady
    })
  expect(await isReady()).toBe('false')
  studio.serveSlowFiles()
  await studio.next('frame-ready', { frame: 76, ready: true })
  await expect.poll(isReady).toBe('true')
  const { media, writeSourceId } = await pick('img')
  expect(media).toEqual({ kind: 'image', path: 'public/slow.png' })
  expect(writeSourceId).toMatch(/^n/)

  // A newer order leaves a pause without its confirmation.
  await studio.tellAtOnce([
    { type: 'pause', requestId: 'old' },
    { type: 'seek', frame: 2 },
    { type: 'pause', requestId: 'new' },
  ])
  const reports = await studio.upTo('pause-settled', { requestId: 'new' })
  const sinceSeek = reports.slice(reports.findIndex(({ type }) => type === 'frame'))
  expect(sinceSeek.filter(({ type }) => type === 'pause-settled')).toMatchObject([{ frame: 2 }])
})

test('an animated GIF follows the film, and is known by its file', async () => {
  studio.serveSlowFiles()
  await studio.open()
  const colourAt = async (frame: number) => {
    await studio.seek(frame)
    return studio.inPage(() => {
      const canvas = document.createElement('canvas').getContext('2d')!
      canvas.drawImage(document.querySelector<HTMLImageElement>('#steps')!, 0, 0)
      return [...canvas.getImageData(0, 0, 1, 1).data]
    })
  }
  expect(await colourAt(79)).toEqual([255, 0, 0, 255])
  expect(await colourAt(77)).toEqual([0, 0, 255, 255])
  const { media } = await pick('#steps')
  expect(media).toEqual({ kind: 'image', path: 'public/steps.gif' })
})

test('each picture of an animated GIF is loaded once, also behind an element', async () => {
  studio.serveSlowFiles()
  await studio.send('Network.enable')
  const pictures: string[] = []
  const stop = studio.listen(({ method, params }) => {
    if (method !== 'Network.requestWillBeSent') return
    if (params.request.url.startsWith('blob:')) pictures.push(params.request.url)
  })
  await studio.open()
  await studio.seek(77)
  await studio.seek(79)
  stop()
  expect(pictures.length).toBeGreaterThan(2)
  expect(pictures).toEqual([...new Set(pictures)])
})

test('a title that fits itself into its line is no error', async () => {
  studio.serveSlowFiles()
  await studio.open()
  await studio.seek(77)
  const { width, error } = await studio.inPage(() => ({
    width: document.querySelector('#fitted')!.getBoundingClientRect().width,
    error: document.documentElement.dataset.videoError,
  }))
  expect(width).toBeCloseTo(300, 0)
  expect(error).toBeUndefined()
})

test('a part of an SVG file shows as soon as its frame is ready', async () => {
  studio.serveSlowFiles()
  await studio.open()
  await studio.seek(77)
  const { width } = await studio.inPage(() => {
    const { width } = document.querySelector('use')!.getBBox()
    return { width }
  })
  expect(width).toBe(40)
})

test("the film's own font has Latin letters too", async () => {
  await studio.open()
  const widths = await studio.inPage(async () => {
    const text = 'Wi中文“é”—123'
    await document.fonts.load('32px OrvoVideoSans', text)
    const canvas = document.createElement('canvas').getContext('2d')!
    return ['serif', 'monospace'].map(family => {
      canvas.font = `32px OrvoVideoSans, ${family}`
      return canvas.measureText(text).width
    })
  })
  expect(widths[0]).toBe(widths[1])
})

test('all texts of the film are listed in a frame that nobody sees', async () => {
  await studio.open('textIndex=1', 'position: absolute; left: -10000px')
  await studio.tell('probe-select', { x: 0.5, y: 0.5 })
  await studio.tell('index-contents', { requestId: 'all', revision: REVISION })
  const reports = await studio.upTo('contents-index', { complete: true })
  expect(new Set(reports.map(({ type }) => type))).toEqual(new Set(['contents-index']))
  const entries = parseVideoTextIndex(reports.at(-1)!.items, film)
  const found = (text: string) => entries.filter(entry => entry.text === text)
  expect(found('一闪')).toMatchObject([{ frame: 7, sceneId: 'intro' }])
  expect(found('再见\n朋友')).toMatchObject([{ elementId: 'title', sceneId: 'end' }])
  expect(found('乙')).toMatchObject([{ instance: { path: expect.any(Array) } }])
  expect(entries.filter(({ text }) => /^第\d+帧$/.test(text))).toHaveLength(1)
})
