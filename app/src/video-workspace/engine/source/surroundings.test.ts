import { describe, expect, it } from 'vitest'
import type { VideoDesignPatch, VideoSourceInstance } from '../../shared/videoEdit'
import { missingEdits, nestingsOf } from './missing-edits'
import { readSource } from './sources'
import { surroundingsOf } from './surroundings'
import type { Code } from './trace'

interface Change {
  /** The elements that lead to the text: the tag, which of them it is, and the key. */
  path: [tag: string, at?: number, key?: string][]
  text: string
  patch?: VideoDesignPatch
  isOlder?: boolean
  /** The scene's own file, if that is another one. */
  scene?: string
}

const FILE = 'src/Intro.tsx'
const codeOf = (text: string, module = FILE): Code => ({
  sources: new Map([[FILE, readSource(text, FILE)]]),
  sceneModules: new Set([module]),
})

function instanceIn({ sources }: Code, path: Change['path']): VideoSourceInstance {
  const { places } = sources.get(FILE)!
  const steps = path.map(([tag, at = 0, key]) => {
    const sourceId = places.filter(place => place.tag === tag)[at]!.id
    return key === undefined ? { sourceId } : { sourceId, key }
  })
  return { path: steps }
}

/** What becomes of a change that somebody has saved, when others rework the film. */
function afterwards(before: string, after: string, change: Change) {
  const { path, text, patch = { text: '新' }, isOlder, scene: module } = change
  const code = codeOf(before, module)
  const instance = instanceIn(code, path)
  const surroundings = isOlder ? path.map(() => '=5e1f0a9c') : surroundingsOf(code, instance)
  const edit = { instance, patch, original: { text }, surroundings }
  const scene = { id: '', name: '', durationFrames: 1, elements: [], instanceEdits: [edit] }
  const now = codeOf(after, module)
  const [missing] = missingEdits([scene], nestingsOf(now.sources), () => now)
  if (!missing) return 'stays'
  return missing.isReworded ? 'is reworded' : 'waits'
}

const CARD = 'const Card = ({ list, sale }) => <div><p>{list}</p><p>{sale}</p></div>'
const filmWith = (cards: string, card = CARD) => `${card}\nexport default () => <>${cards}</>`
const TWINS = '<Card list="30 元" sale="30 元" />'
const ALONE = '<Card list="40 元" sale="30 元" />'
const [FIRST, SECOND, THIRD] = ['甲', '乙', '丙'].map(
  name => `<Card list="${name}" sale="30 元" />`,
)
const PARTS = '<p>满 <b>99</b> 元</p><img src="3" />'
const ABOVE = CARD.replace('<div>', '<div><p>特价</p>')

/** The second price of the first card was changed. */
it.each<[string, string, string, string]>([
  ['one more above two equal texts', filmWith(TWINS), filmWith(TWINS, ABOVE), 'waits'],
  ['one more above two that differ', filmWith(ALONE), filmWith(ALONE, ABOVE), 'waits'],
  ['two that are equal only now', filmWith(ALONE), filmWith(TWINS, ABOVE), 'waits'],
  [
    'equal texts in one order or the other',
    filmWith(TWINS),
    filmWith(
      TWINS,
      CARD.replace('{list}', '{sale}').replace('<p>{sale}</p></div>', '<p>{list}</p></div>'),
    ),
    'waits',
  ],
  [
    'another element, style or text',
    filmWith(TWINS),
    filmWith(TWINS, CARD.replace('<div>', '<div id="a"><b>特价</b>')),
    'stays',
  ],
  ['one more card with that price', filmWith(ALONE), filmWith(ALONE + ALONE), 'waits'],
  [
    'one more card with another price',
    filmWith(ALONE),
    filmWith(`${ALONE}<Card list="1 元" sale="2 元" />`),
    'stays',
  ],
  ['one of two equal cards gone', filmWith(ALONE + ALONE), filmWith(ALONE), 'waits'],
  ['cards in another order', filmWith(FIRST! + SECOND), filmWith(SECOND! + FIRST), 'waits'],
  ['another first card', filmWith(FIRST! + SECOND), filmWith(SECOND! + THIRD), 'waits'],
  ['the new words in the source', filmWith(ALONE), filmWith(ALONE.replace('30 元', '新')), 'stays'],
  ['other words', filmWith(ALONE), filmWith(ALONE.replace('30', '20')), 'is reworded'],
  [
    'other words, while a text with an element in it and a picture have parts of the old ones',
    filmWith(ALONE + PARTS),
    filmWith(ALONE.replace('30 元', '20 块') + PARTS),
    'is reworded',
  ],
  ['another time', filmWith(ALONE), filmWith(ALONE.replace('/>', 'delay={9} />')), 'stays'],
  ['a card with its other text reworded', filmWith(FIRST!), filmWith(THIRD!), 'waits'],
])('a change of a card that has %s now', (_case, before, after, expected) => {
  const change: Change = { path: [['Card'], ['div'], ['p', 1]], text: '30 元' }
  expect(afterwards(before, after, change)).toBe(expected)
})

const RED_PRICE = { text: '25 元起', color: 'red' }

/** The user has changed "30 元". */
it.each<[string, VideoDesignPatch, string, string, string?]>([
  ["the user's words", RED_PRICE, '25 元起', 'stays'],
  ["the user's words in parts", RED_PRICE, '25" unit=" 元起', 'stays'],
  ["the user's words beside a default", RED_PRICE, '25 元起', 'stays', '价格'],
  ['a part of them', RED_PRICE, '25 元', 'is reworded'],
  ['new words for a colour alone', { color: 'red' }, '25 元起', 'is reworded'],
])('an agent writes %s into the source', (_case, patch, after, expected, other = '') => {
  const card = `const Card = ({ price = '${other}', unit }) => <p>{price}{unit}</p>`
  const filmOf = (price: string) => filmWith(`<Card price="${price}" />`, card)
  const change: Change = { path: [['Card'], ['p']], text: '30 元', patch }
  expect(afterwards(filmOf('30 元'), filmOf(after), change)).toBe(expected)
})

it('a changed text waits when others put one with the same words before it and it in a row', () => {
  const filmOf = (rows: string) => `export default () => <main>${rows}</main>`
  const row = (name: string) => `<div><b>${name}</b><p>待定</p></div>`
  const before = filmOf(`<b>定金</b><p>待定</p>${row('尾款')}`)
  const after = filmOf(`<b>总价</b><p>待定</p>${row('定金')}${row('尾款')}`)
  expect(afterwards(before, after, { path: [['main'], ['p']], text: '待定' })).toBe('waits')
})

/** Each of three days has the same words. Those of the first were changed, and others have removed that day. */
it.each<[string, (day: string) => string, Change['path']]>([
  ['classes', day => `<p className="${day}">待定</p>`, []],
  [
    'headings around them',
    day => `<section><h3>${day}</h3><div><p>待定</p></div></section>`,
    [['section'], ['div']],
  ],
  [
    'headings above equal labels',
    day => `<section><h3>${day}</h3><div><b>时间</b><p>待定</p></div></section>`,
    [['section'], ['div']],
  ],
  ['headings two elements above', day => `<h3>${day}</h3><b>时间</b><p>待定</p><i>点</i>`, []],
  ['captions two elements below', day => `<b>时间</b><p>待定</p><i>点</i><h3>${day}</h3>`, []],
  [
    'elements that they are attributes of',
    day => `<Row time={<p>待定</p>}><b>时间</b><i>${day}</i></Row>`,
    [['Row']],
  ],
])('tells equal texts apart by the %s', (_what, write, around) => {
  const filmOf = (days: string) =>
    `export default () => <main>${[...days].map(write).join('')}</main>`
  const change: Change = { path: [['main'], ...around, ['p']], text: '待定' }
  expect(afterwards(filmOf('一二三'), filmOf('二三'), change)).toBe('waits')
})

it('keeps a change in one of several cards when others change what stands beside them', () => {
  const filmOf = (footer: string) =>
    `export default () => <main><p>一<i>待定</i></p><p>二<i>待定</i></p><b>${footer}</b></main>`
  const change: Change = { path: [['main'], ['p', 1], ['i', 1]], text: '待定' }
  expect(afterwards(filmOf('周末'), filmOf('周日'), change)).toBe('stays')
})

it.each([
  ['stays, if elements around it have titles', 'title', ['一', '二'], '周末', '周日', 'stays'],
  ['waits, if they differ only in how they move', 'from', ['left', 'right'], '一', '二', 'waits'],
])('a changed text %s, when others change the words beside it', (_case, name, values, ...more) => {
  const [before, after, expected] = more
  const row = 'const Row = ({ title, from, children }) => <div><h3>{title}</h3>{children}</div>'
  const filmOf = (words: string) =>
    `${row}
    export default () => <main><b>${words}</b>${values.map(value => `<Row ${name}="${value}"><p>待定</p></Row>`).join('')}</main>`
  const change: Change = { path: [['main'], ['Row'], ['p']], text: '待定' }
  expect(afterwards(filmOf(before!), filmOf(after!), change)).toBe(expected)
})

it('tells thousands of equal texts apart within seconds', () => {
  const group = `<div>${'<i>·</i>'.repeat(5000)}</div>`
  const film = `export default () => <main>${group}${group}</main>`
  expect(afterwards(film, film, { path: [['main'], ['div'], ['i', 9]], text: '·' })).toBe('stays')
})

it('keeps a change at its element if the scene has a file that is too long to be read', () => {
  const change: Change = { path: [['div'], ['p', 1]], text: '30 元', scene: 'src/Long.tsx' }
  expect(afterwards(CARD, ABOVE, change)).toBe('waits')
})

it('keeps a change whose words have gone to another element, also in a film that is too large to be followed', () => {
  const parts = Array.from({ length: 300 }, (_, at) => `{item.part${at}}`).join('')
  const many = `{[${'{},'.repeat(400)}].map((item, at) => <b key={at}>${parts}</b>)}`
  const filmOf = (one: string, two: string) =>
    `export default () => <main><p>${one}</p><i>${two}</i>${many}</main>`
  const change: Change = { path: [['main'], ['p']], text: '甲' }
  expect(afterwards(filmOf('甲', '乙'), filmOf('丙', '甲'), change)).toBe('waits')
})

it('takes no notice of files that the film may not load', () => {
  const files = {
    'Group.tsx':
      "import { List } from './List'\nexport default () => <List items={['甲', '乙']} />",
    'List.tsx': 'export const List = ({ items }) => items.map((_, at) => <p key={at}>价格</p>)',
    'List.test.ts': "import { List } from './List'\nexport default [List]",
  }
  const all = Object.entries(files).map(([file, text]) => [file, readSource(text, file)] as const)
  const [list, item] = all.slice(0, 2).map(([, { places }]) => places[0]!.id)
  const instance = { path: [{ sourceId: list! }, { sourceId: item!, key: '0' }] }
  const sceneModules = new Set(['Long.tsx'])
  const [editor, compiler] = [all, all.slice(0, 2)].map(files =>
    surroundingsOf({ sources: new Map(files), sceneModules }, instance),
  )
  expect(editor).toEqual(compiler)
})

it('keeps changes that an earlier version has saved', () => {
  const [before, after] = [filmWith(FIRST! + SECOND), filmWith(SECOND! + FIRST)]
  const path: Change['path'] = [['Card'], ['div'], ['p', 1]]
  expect(afterwards(before, after, { path, text: '30 元', isOlder: true })).toBe('stays')
})

/**
 * Films keep these hashes. If any is another one now, also after an update of the parser, give `MARK` a sign that was never
 * used before: otherwise all saved changes leave their films.
 */
it.each<[string, Change['path'], string]>([
  ['of a component', [['Card'], ['b']], '~d48d2290 ~60dfc9be ~1ad4129a'],
  ['of a list', [['main'], ['p', 0, '1']], ' ~2607c7b6~1916b98f ~6499ffd9'],
  ['in one of two that are alike', [['main'], ['li', 1], ['i', 1]], '  ~58155294 ~7f4a150a'],
  ['that is alike with all around it', [['main'], ['h3', 1]], ' ~e9abf23d ~862924a2'],
])('describes a text %s as it always did', (_which, path, expected) => {
  const code = codeOf(`import { useFrame } from 'lattice'
    const rows = [{ day: '周一', at: 9 }, { day: \`周二\`, at: null }]
    const Card = ({ name, unit = '元' }: { name: string; unit?: string }) =>
      <div className="card"><b style={{ top: 1 }}>{name} {unit}</b></div>
    export default function Intro({ scene }) {
      const isLate = useFrame() > 30 && !scene?.name
      return <main>
        <Card name="甲" />
        {rows.map(({ day, at }, index) => <p key={index}>{day}，{at}</p>)}
        <li>北京<i>{rows[0].day}</i></li>
        <li>上海<i>{rows[0].day}</i></li>
        {isLate ? <h3>{rows[1]!.day}</h3> : <></>}
        {isLate ? <h3>{rows[1]!.day}</h3> : <></>}
      </main>
    }`)
  expect(surroundingsOf(code, instanceIn(code, path)).join(' ')).toBe(expected)
})

const PAIR = ([one, two]: string) => `const all = { one: '${one}', two: '${two}' }
  export default () => <><p>{all.one}</p><p>{all.two}</p></>`
const KEYED = (items: string) =>
  `export default () => ${JSON.stringify([...items])}.map(a => <p key={a}>{a}</p>)`
const COUNTED = (items: string) => `const all = ${JSON.stringify([...items])}
  export default () => all.map((text, index) => <p key={'line-' + index}>{text}</p>)`
const PRICES = (items: string) =>
  `export default () => ${JSON.stringify([...items])}.map((a, at) => <p key={at}>{a} 元</p>)`

/** The text "乙" was changed. */
it.each<[string, typeof PAIR, string, string]>([
  ['nothing', PAIR, '甲乙', 'stays'],
  ['the words of its neighbour', PAIR, '丙乙', 'stays'],
  ['its own words', PAIR, '甲丙', 'is reworded'],
  ['its own words, and its neighbour has the new ones', PAIR, '新丙', 'is reworded'],
  ['its place', PAIR, '乙甲', 'waits'],
  ['its own words, to the new ones, and so its name', KEYED, '甲新', 'waits'],
  ['its own words, and so its name', KEYED, '甲丙', 'waits'],
  ['the items before it, which has a name', KEYED, '丙丁甲乙', 'stays'],
  ['one more before it', COUNTED, '零甲乙丙', 'waits'],
  ['the one before it, which is gone', COUNTED, '乙丙', 'waits'],
  ['the only other one, which is gone', COUNTED, '乙', 'waits'],
  ['others after it', COUNTED, '甲乙丁戊', 'stays'],
  ['another one before it', COUNTED, '零乙丙', 'stays'],
  ['other words in its place', COUNTED, '甲丁', 'is reworded'],
  ['it is gone itself', COUNTED, '甲', 'waits'],
  ['the place of words that are put together', PRICES, '乙甲', 'waits'],
  ['words that are put together', PRICES, '甲丙', 'is reworded'],
  ['what comes after words that are put together', PRICES, '甲乙丁', 'stays'],
])('others have changed %s', (_case, write, after, expected) => {
  const key = new Map([
    [KEYED, '乙'],
    [COUNTED, 'line-1'],
    [PRICES, '1'],
  ]).get(write)
  const path: Change['path'] = [['p', write === PAIR ? 1 : 0, key]]
  const text = write === PRICES ? '乙 元' : '乙'
  expect(afterwards(write('甲乙'), write(after), { path, text })).toBe(expected)
})

const ITEM = (item: string, body = 'CARD') =>
  `export default () => <main>{[${item}].map((item, at) => ${body})}</main>`.replace(
    'CARD',
    '<div key={at} style={{ color: item.color }}><b>{item.name}</b><p>{item.price}</p></div>',
  )
const PAIRED = (item: string) => `export default () => <main>{[${item}].map(([name, price], at) =>
  <div key={at}><b>{name}</b><p>{price}</p></div>)}</main>`
const NUMBERED = (items: string) => `const all = [${items}]
  export default () => <main>{Array.from({ length: all.length }).map((_, at) =>
    <div key={at}><b>{all[at].name}</b><p>{all[at].price}</p></div>)}</main>`

const RED = "{ name: '甲', price: '9', color: 'red' }"
const BLUE = RED.replace('red', 'blue')

/** The price was changed. */
it.each([
  ['a colour', ITEM(RED), ITEM(BLUE), 'stays'],
  [
    'a delay',
    ITEM("{ name: '甲', price: '9' }"),
    ITEM("{ name: '甲', price: '9', delay: 5 }", '{ const top = item.delay * 2; return CARD }'),
    'stays',
  ],
  ['another name', ITEM("{ name: '甲', price: '9' }"), ITEM("{ name: '乙', price: '9' }"), 'waits'],
  [
    'the name and price of a new one, in a list of numbers',
    NUMBERED("{ name: '甲', price: '9' }"),
    NUMBERED("{ name: '乙', price: '9' }, { name: '甲', price: '9' }"),
    'waits',
  ],
  ['the place of one with another colour', ITEM(`${RED}, ${BLUE}`), ITEM(BLUE), 'waits'],
  ['a neighbour with another colour', ITEM(RED), ITEM(`${BLUE}, ${RED}`), 'waits'],
  ['one more behind it, with another colour', ITEM(RED), ITEM(`${RED}, ${BLUE}`), 'stays'],
  ['no other with another colour', ITEM(`${RED}, ${BLUE}`), ITEM(RED), 'stays'],
  ['another name, of a pair', PAIRED("['甲', '9']"), PAIRED("['乙', '9']"), 'waits'],
])('others have given its list item %s', (_case, before, after, expected) => {
  const path: Change['path'] = [['main'], ['div', 0, '0'], ['p']]
  expect(afterwards(before, after, { path, text: '9' })).toBe(expected)
})

it('finds an item whose data and parameter have one name', () => {
  const film = `const name = '甲'
    export default () => <main>{[{ name }].map(({ name }) => <p key={name}>{name}</p>)}</main>`
  const change: Change = { path: [['main'], ['p', 0, '甲']], text: '甲' }
  expect(afterwards(film, film, change)).toBe('stays')
})

const draw = (card: string, list = 'ROWS') => `{${list}.map(({ city, price }, at) => ${card})}`
const plain = (key: string) => `<div key={${key}}><b>价格</b><h3>{city}</h3><p>{price}</p></div>`
const USE = '<Card key={at} city={city} price={price} />'
const CARDS = `${CARD.replace('{ list, sale }', '{ city, price }').replace('{list}', '{city}').replace('{sale}', '{price}')}`

/** The price of the second card was changed, and all prices are the same. */
describe.each<[string, parts: string, head: string, Change['path']]>([
  ['whose keys are places', draw(plain('at')), '', [['div', 0, '1'], ['p']]],
  ['whose keys name places', draw(plain("'a-' + at")), '', [['div', 0, 'a-1'], ['p']]],
  ['whose keys count from one', draw(plain('at + 1')), '', [['div', 0, '2'], ['p']]],
  ['with names and places', draw(plain("city + '-' + at")), '', [['div', 0, '上海-1'], ['p']]],
  ['with names', draw(plain('city')), '', [['div', 0, '上海'], ['p']]],
  ['of components', draw(USE), CARDS, [['Card', 0, '1'], ['div'], ['p', 1]]],
  [
    'that is a variable',
    draw(plain('at'), '[...all]'),
    'const all = ROWS',
    [['div', 0, '1'], ['p']],
  ],
  [
    'that a component gets',
    '<Table rows={ROWS} />',
    `const Table = ({ rows }) => <ul>${draw(plain('at'), 'rows')}</ul>`,
    [['Table'], ['ul'], ['div', 0, '1'], ['p']],
  ],
])('in a list %s', (_case, parts, head, path) => {
  const isNamed = path.some(([, , key]) => key === '上海')
  it.each([
    ['nothing', '北京 上海 广州', 'stays'],
    ['the name of the last card', '北京 上海 深圳', 'stays'],
    ['a typo in the first name', '北京市 上海 广州', 'stays'],
    ['the name of the card', '北京 深圳 广州', 'waits'],
    ['the first card, and one more at the end', '上海 广州 深圳', isNamed ? 'stays' : 'waits'],
    ['the order of the cards', '上海 北京 广州', isNamed ? 'stays' : 'waits'],
  ])('others have changed %s', (_case, after, expected) => {
    const filmOf = (cities: string) => {
      const rows = JSON.stringify(cities.split(' ').map(city => ({ city, price: '¥99' })))
      return `${head}\nexport default () => <main>${parts}</main>`.replace('ROWS', rows)
    }
    const change: Change = { path: [['main'], ...path], text: '¥99' }
    expect(afterwards(filmOf('北京 上海 广州'), filmOf(after), change)).toBe(expected)
  })
})
