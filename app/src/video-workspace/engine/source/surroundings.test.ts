import { expect, it } from 'vitest'
import type { VideoInstanceEdit } from '../../shared/videoEdit'
import { addNestings, missingEdits, type Nestings } from './missing-edits'
import { readSource } from './sources'
import { mayBeAnother, surroundingsOf, withoutPlace } from './surroundings'

const CARD = 'const Card = ({ list, sale }) => <div><p>{list}</p><p>{sale}</p></div>'
const filmWith = (cards: string, card = CARD) => `${card}\nexport default () => <>${cards}</>`
const TWINS = '<Card list="30 元" sale="30 元" />'
const ALONE = '<Card list="40 元" sale="30 元" />'
const [FIRST, SECOND, THIRD] = ['甲', '乙', '丙'].map(
  name => `<Card list="${name}" sale="30 元" />`,
)
const ABOVE = CARD.replace('<div>', '<div><p>特价</p>')

/** The second price of the first card was changed. */
it.each<[string, string, string, boolean]>([
  ['one more above two equal texts', filmWith(TWINS), filmWith(TWINS, ABOVE), true],
  ['one more above two that differ', filmWith(ALONE), filmWith(ALONE, ABOVE), true],
  ['two that are equal only now', filmWith(ALONE), filmWith(TWINS, ABOVE), true],
  [
    'equal texts in one order or the other',
    filmWith(TWINS),
    filmWith(
      TWINS,
      CARD.replace('{list}', '{sale}').replace('<p>{sale}</p></div>', '<p>{list}</p></div>'),
    ),
    true,
  ],
  [
    'another element, style or text',
    filmWith(TWINS),
    filmWith(TWINS, CARD.replace('<div>', '<div id="a"><b>特价</b>')),
    false,
  ],
  ['one more card with that price', filmWith(ALONE), filmWith(ALONE + ALONE), true],
  [
    'one more card with another price',
    filmWith(ALONE),
    filmWith(`${ALONE}<Card list="1 元" sale="2 元" />`),
    false,
  ],
  ['one of two equal cards gone', filmWith(ALONE + ALONE), filmWith(ALONE), true],
  ['cards in another order', filmWith(FIRST! + SECOND), filmWith(SECOND! + FIRST), true],
  ['another first card', filmWith(FIRST! + SECOND), filmWith(SECOND! + THIRD), true],
  [
    'a text with the new words in the place of the changed one',
    filmWith(TWINS, CARD.replace('</div>', '<p>19 元</p></div>')),
    filmWith(TWINS, CARD.replace('{sale}</p></div>', '19 元</p></div>')),
    true,
  ],
  ['the new words in the source', filmWith(ALONE), filmWith(ALONE.replace('30', '19')), false],
  ['a card with one text reworded', filmWith(FIRST! + SECOND), filmWith(THIRD! + SECOND), false],
])("a change may be another text's: %s", (_case, before, after, isAnother) => {
  const codeOf = (text: string) => ({
    sources: new Map([['src/Intro.tsx', readSource(text, 'src/Intro.tsx')]]),
    sceneModules: new Set(['src/Intro.tsx']),
  })
  const code = codeOf(before)
  const { places } = code.sources.get('src/Intro.tsx')!
  const ids = [
    places.find(({ tag }) => tag === 'Card')!,
    places.filter(({ tag }) => tag === 'p')[1]!,
  ]
  const instance = { path: ids.map(({ id }) => ({ sourceId: id })) }
  const edit = { instance, patch: { text: '19 元' }, original: { text: '30 元' } }
  const surroundings = surroundingsOf(code, instance)
  const isAnotherWith = (surroundings: string[]) =>
    mayBeAnother({ ...edit, surroundings }, () => codeOf(after))
  expect(isAnotherWith(surroundings)).toBe(isAnother)
  const ofOlderClient = ['5e1f0a9c', '77ab01d3']
  expect(isAnotherWith(ofOlderClient)).toBe(false)
})

/** The text "乙" of a list was changed whose items are known by their places. */
it.each<[string, string, boolean, boolean?]>([
  ['one more before it', '零甲乙丙', true],
  ['the one before it gone', '乙丙', true],
  ['others after it', '甲乙丁戊', false],
  ['another one before it', '零乙丙', false],
  ['other words in its place', '甲丁丙', false, true],
  ['it is gone itself', '甲丙', false, false],
])("a change may be another item's: %s", (_case, after, isAnother, isReworded) => {
  const codeOf = (items: string) => ({
    sources: new Map([
      [
        'src/Intro.tsx',
        readSource(
          `const all = ${JSON.stringify([...items])}
          export default () => all.map((text, index) => <p key={'line-' + index}>{text}</p>)`,
          'src/Intro.tsx',
        ),
      ],
    ]),
    sceneModules: new Set(['src/Intro.tsx']),
  })
  const code = codeOf('甲乙丙')
  const [place] = code.sources.get('src/Intro.tsx')!.places
  const instance = { path: [{ sourceId: place!.id, key: 'line-1' }] }
  const surroundings = surroundingsOf(code, instance)
  const edit = { instance, patch: { text: '新' }, original: { text: '乙' }, surroundings }
  const scene = { id: '', name: '', durationFrames: 1, elements: [], instanceEdits: [edit] }
  const readCode = () => codeOf(after)
  expect(mayBeAnother(edit, readCode)).toBe(isAnother)

  const nestings: Nestings = new Map()
  addNestings(nestings, readCode().sources.get('src/Intro.tsx')!.places)
  const missing = missingEdits([scene], nestings, readCode)
  const told = isAnother ? false : isReworded
  expect(missing.map(edit => edit.isReworded)).toEqual(told === undefined ? [] : [told])
})

const PAIR = ([one, two]: string) => `const all = { one: '${one}', two: '${two}' }
  export default () => <><p>{all.one}</p><p>{all.two}</p></>`
const KEYED = (items: string) =>
  `export default () => ${JSON.stringify([...items])}.map(a => <p key={a}>{a}</p>)`
const PRICES = (items: string) =>
  `export default () => ${JSON.stringify([...items])}.map((a, at) => <p key={at}>{a} 元</p>)`

/** The first text, "甲", was changed to "新". */
it.each<[string, typeof PAIR, string, isReworded?: boolean]>([
  ['nothing', PAIR, '甲乙'],
  ['the words of its neighbour', PAIR, '甲丙'],
  ['its own words', PAIR, '丙乙', true],
  ['its own words, and its neighbour has the new ones', PAIR, '丙新', true],
  ['its place', PAIR, '乙甲', false],
  ['its own words, to the new ones, and so its name', KEYED, '新乙', false],
  ['its own words, and so its name', KEYED, '丙乙', false],
  ['the items before it, which has a name', KEYED, '丙甲乙'],
  ['the place of words that are put together', PRICES, '乙甲', false],
  ['what comes after words that are put together', PRICES, '甲丙丁'],
])('others have changed %s', (_case, write, after, isReworded) => {
  const file = 'src/Intro.tsx'
  const codeOf = (texts: string) => ({
    sources: new Map([[file, readSource(write(texts), file)]]),
    sceneModules: new Set([file]),
  })
  const before = codeOf('甲乙')
  const sourceId = before.sources.get(file)!.places[0]!.id
  const key = new Map([
    [KEYED, '甲'],
    [PRICES, '0'],
  ]).get(write)
  const instance = { path: [{ sourceId, ...(key && { key }) }] }
  const surroundings = surroundingsOf(before, instance)
  const original = { text: write === PRICES ? '甲 元' : '甲' }
  const edit = { instance, patch: { text: '新' }, original, surroundings }
  const scene = { id: '', name: '', durationFrames: 1, elements: [], instanceEdits: [edit] }
  const code = codeOf(after)
  const nestings: Nestings = new Map()
  addNestings(nestings, code.sources.get(file)!.places)
  const missing = missingEdits([scene], nestings, () => code)
  expect(missing.map(edit => edit.isReworded)).toEqual(isReworded === undefined ? [] : [isReworded])
})

/** The price of the second card was changed. The cards are named by their places. */
it.each([
  ['nothing', ['北京', '上海', '广州'], false],
  ['the name of the last card', ['北京', '上海', '深圳'], false],
  ['a typo in the first name', ['北京市', '上海', '广州'], false],
  ['the first card, and one more at the end', ['上海', '广州', '深圳'], true],
  ['the order of the cards', ['上海', '北京', '广州'], true],
])('others have changed %s, and all prices are the same', (_case, after, isAnother) => {
  const file = 'src/Intro.tsx'
  for (const card of [
    '<div key={at}><b>价格</b><h3>{city}</h3><p>{price}</p></div>',
    '<Card key={at} city={city} price={price} />',
  ]) {
    const codeOf = (cities: string[], title: string) => {
      const cards = JSON.stringify(cities.map(city => ({ city, price: '¥99' })))
      const film = `const Card = ({ city, price }) => <div><h3>{city}</h3><p>{price}</p></div>
        export default () => <main><h1>${title}</h1>{${cards}.map(({ city, price }, at) => ${card})}</main>`
      return { sources: new Map([[file, readSource(film, file)]]), sceneModules: new Set([file]) }
    }
    const before = codeOf(['北京', '上海', '广州'], '价格')
    const { places } = before.sources.get(file)!
    const item = places.find(({ node }) => node.openingElement.attributes.length)!
    const price = places.findLast(
      ({ tag, parents, declaration }) =>
        tag === 'p' &&
        (parents.includes(item.node) || (item.tag === 'Card' && declaration === 'Card')),
    )!
    const instance = { path: [{ sourceId: item.id, key: '1' }, { sourceId: price.id }] }
    const surroundings = surroundingsOf(before, instance)
    const edit = { instance, patch: { text: '¥66' }, original: { text: '¥99' }, surroundings }
    const isNow = (known: VideoInstanceEdit) => mayBeAnother(known, () => codeOf(after, '新价格'))
    expect(isNow(edit), card).toBe(isAnother)
    if (isAnother) expect(isNow(withoutPlace(edit)), card).toBe(true)
  }
})
