/*
 * Draws small trees of source elements to static markup at one fixed frame, and reads from the
 * markup which instance each element has become and which changes it shows. Elements go through
 * `source`, as the engine would pass them, and `draw` sets them in a stage and an instance root. A
 * change needs the path of its instance: a test either reads it from a first drawing with
 * `instancesIn` or writes it by hand, then draws again with the edits. `bare` takes the marks away
 * where only the look and the words count.
 */
import { Series, SeriesItem } from 'lattice'
import { Stage } from 'lattice/host'
import type { ReactElement, ReactNode } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, it } from 'vitest'
import {
  type VideoInstanceEdit,
  type VideoSourceInstance,
  videoSourceInstanceKey,
} from '../shared/videoEdit'
import { type MissingEdit, VideoInstanceRoot, videoSourceNode } from './Instance'

const id = (digit: string) => `n${digit.repeat(24)}`
const source = (digit: string, element: ReactElement, native = true) =>
  videoSourceNode(id(digit), element, native)

function draw(content: ReactNode, edits?: VideoInstanceEdit[], missing?: MissingEdit[]): string {
  // Frame 40 of 60 lies in the second of two items of 30 frames each, 10 frames after its start.
  const size = { width: 100, height: 100, fps: 30, frames: 60 }
  return renderToStaticMarkup(
    <Stage size={size} frame={40} playback={{ mode: 'export', playing: false }}>
      <VideoInstanceRoot sceneId="one" edits={edits} missing={missing}>
        {content}
      </VideoInstanceRoot>
    </Stage>,
  )
}

/**
 * React writes the quotes inside an attribute as `&quot;`, so they are turned back before the JSON
 * is read.
 */
const instancesIn = (markup: string): VideoSourceInstance[] =>
  [...markup.matchAll(/data-video-instance="([^"]*)"/g)].map(([, text]) =>
    JSON.parse(text!.replaceAll('&quot;', '"')),
  )

const bare = (markup: string) => markup.replace(/ data-video-[a-z-]+="[^"]*"/g, '')

/**
 * The paragraph has the same source id in every card, so only the steps above it in the path can
 * tell two cards apart.
 */
const Card = ({ text }: { text: string }) => source('a', <p style={{ color: 'blue' }}>{text}</p>)

it('tells apart the places where a component is used, and changes one of them', () => {
  const cards = (
    <>
      {source('b', <Card text="一" />, false)}
      {['x', 'y'].map(key => source('c', <Card key={key} text={key} />, false))}
    </>
  )
  const instances = instancesIn(draw(cards))
  expect(instances.map(({ path }) => path[0])).toEqual([
    { sourceId: id('b') },
    { sourceId: id('c'), key: 'x' },
    { sourceId: id('c'), key: 'y' },
  ])
  // Edits are kept in a map by instance, so the second replaces the first as a whole. The third
  // names an instance that isn't drawn and changes nothing. `\r\n` counts as one line break.
  const edits = [
    { instance: instances[1]!, patch: { text: '早' } },
    { instance: instances[1]!, patch: { text: '新\r\n行', fontSize: 9 } },
    { instance: { path: [{ sourceId: id('d') }] }, patch: { text: '无' } },
  ]
  expect(bare(draw(cards, edits))).toBe(
    '<p style="color:blue">一</p><p style="color:blue;font-size:9px">新<br/>行</p><p style="color:blue">y</p>',
  )
})

it('writes text only where text alone stands', () => {
  const instance = { path: [{ sourceId: id('a') }] }
  const edit = (element: ReactElement, patch: VideoInstanceEdit['patch']) =>
    bare(draw(source('a', element), [{ instance, patch }]))
  const text = { text: '甲\n乙' }
  const refused = '文字实例结构已变化，请恢复源码或撤销后重试'
  expect(edit(<p />, text)).toBe('<p>甲<br/>乙</p>')
  // A number, a string and a bare `<br>` are still text alone, even when the break is wrapped as a
  // source node. All of them give way to the new words.
  expect(
    edit(
      <p>
        {1}二{source('b', <br />)}
      </p>,
      text,
    ),
  ).toBe('<p>甲<br/>乙</p>')
  // SVG text takes its colour from `fill`, so that is set too, and the line break stays a
  // character because no `<br>` is put into SVG.
  expect(edit(<text>旧</text>, { ...text, color: '#ff0000' })).toBe(
    '<text style="color:#ff0000;fill:#ff0000">甲\n乙</text>',
  )
  const rich = (
    <p>
      一<b>二</b>
    </p>
  )
  expect(() => edit(rich, text)).toThrow(refused)
  // An attribute on the break, here a class, makes it more than a line break, and replacing it
  // would lose that.
  expect(() => edit(<p>一{source('b', <br className="wide" />)}</p>, text)).toThrow(refused)
  // Without new words the children are left alone, so what they hold doesn't matter.
  expect(edit(rich, { opacity: 0.5 })).toBe('<p style="opacity:0.5">一<b>二</b></p>')
})

it('leaves out a change of another text, and says which', () => {
  const instance = { path: [{ sourceId: id('a') }] }
  const edit = { instance, patch: { text: '新', color: '#ff0000' }, original: { text: 'Old name' } }
  const drawn = (element: ReactElement) => draw(source('a', element), [edit])
  const changed = '<p style="color:#ff0000;-webkit-text-fill-color:currentcolor">新</p>'
  // The drawn pieces are joined to "old NAME", which still counts as "Old name".
  expect(bare(drawn(<p>old{' NAME'}</p>))).toBe(changed)
  expect(bare(drawn(<p>新</p>))).toBe(changed) // an agent has written the words into the source
  // `draw` names its scene "one", so an entry for "other" must not hold the change back. An entry
  // for "one" does, although the words still match.
  const drawnUnsure = (sceneId: string) => {
    const missing = [{ sceneId, instance: videoSourceInstanceKey(instance) }]
    return bare(draw(source('a', <p>Old name</p>), [edit], missing))
  }
  expect([drawnUnsure('other'), drawnUnsure('one')]).toEqual([changed, '<p>Old name</p>'])
  // The price has other words. The rich paragraph holds an element, so it has no plain text to
  // compare, even though the same words stand inside it.
  const others = { price: <p>99</p>, rich: <p>{source('b', <b>Old name</b>)}</p> }
  for (const other of Object.values(others)) {
    // Equal to a drawing without edits: the colour is left out together with the words.
    expect(bare(drawn(other))).toBe(bare(draw(source('a', other))))
    expect(drawn(other)).toContain('data-video-missing="Old name"')
  }
})

it('gives inline elements the box that they need to move', () => {
  const instance = { path: [{ sourceId: id('a') }] }
  const moved = (element: ReactElement) =>
    bare(draw(source('a', element), [{ instance, patch: { translate: '1px 2px' } }]))
  // `translate` has no effect on an inline box. A display that the source sets itself is kept, and
  // a paragraph needs none.
  expect(moved(<span>一</span>)).toContain('display:inline-block')
  expect(moved(<span style={{ display: 'block' }}>一</span>)).toContain('display:block')
  expect(moved(<p>一</p>)).not.toContain('display')
})

it('leaves a series to look at its own items', () => {
  const series = source(
    'a',
    <Series>
      {source('b', <SeriesItem frames={30}>{source('c', <p>一</p>)}</SeriesItem>, false)}
      {source(
        'b',
        <SeriesItem key="k" frames={30}>
          {source('d', <p>二</p>)}
        </SeriesItem>,
        false,
      )}
    </Series>,
    false,
  )
  const markup = draw(series)
  // The series adds no step of its own, as it is returned unwrapped. The first item has ended at
  // frame 40, so its paragraph is missing.
  expect(instancesIn(markup)).toEqual([
    { path: [{ sourceId: id('b'), key: 'k' }, { sourceId: id('d') }] },
  ])
  expect(markup).toContain('data-video-local-frame="10" data-video-local-duration="30"')
})

it('draws what is nested too deep to be told apart', () => {
  let element = source('f', <p>底</p>)
  for (let depth = 0; depth < 64; depth++) element = source('a', <g>{element}</g>)
  const markup = draw(element)
  // The 64 groups have paths of 1 to 64 steps. The paragraph inside them would need 65, so it gets
  // no instance.
  expect(instancesIn(markup)).toHaveLength(64)
  // The instance would be written after the source id, so the tag closing right here shows that
  // there is none.
  expect(markup).toContain(`data-video-source="${id('f')}">底`)
})
