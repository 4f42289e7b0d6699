import { expect, it } from 'vitest'
import type { VideoSourceInstance } from '../../shared/videoEdit'
import { withOwnWords } from './own-words'
import { readSource } from './sources'

const FILE = 'src/Intro.tsx'
const [P, LIST] = [[['p']], [['li', 0, 'a'], ['p']]] as [string, number?, string?][][]
const ROWS =
  "const rows = [{ id: 'a', name: '茶', price: '30 元' }, { id: 'b', name: '糕', price: '30 元' }]\n"
const MAP = '{rows.map(row => <li key={row.id}><b>{row.name}</b><p>{row.price}</p></li>)}'
const CARD = 'const Card = ({ price, name }) => <li><b>{name}</b><p>{price} 元</p></li>\n'
const scene = (content: string) => `export default () => <main>${content}</main>`

it.each<[string, string, [string, number?, string?][], string, string | undefined]>([
  ['a variable', `const price = '30 元'\n${scene('<p>{price}</p>')}`, P!, "'30 元'", '"35 元"'],
  [
    'a variable that two texts show',
    `const price = '30 元'\n${scene('<p>{price}</p><b>{price}</b>')}`,
    P!,
    '',
    undefined,
  ],
  [
    'a variable that is compared',
    `const price = '30 元'\n${scene("<p>{price}</p>{price === '30 元' && <i />}")}`,
    P!,
    '',
    undefined,
  ],
  ['an item of a list', ROWS + scene(MAP), LIST!, "'茶', price: '30 元'", `'茶', price: "35 元"`],
  [
    'a list that is shown twice',
    ROWS + scene(MAP + MAP.replace('li', 'ol').replace('li', 'ol')),
    LIST!,
    '',
    undefined,
  ],
  [
    'what a style has too',
    `const price = '30 元'\n${scene('<p>{price}</p><i style={{ width: price }} />')}`,
    P!,
    '',
    undefined,
  ],
  [
    'a list that is sought by its words',
    `${ROWS}const byPrice = new Map(rows.map(row => [row.price, row]))\n${scene(MAP)}`,
    LIST!,
    '',
    undefined,
  ],
  ['a number with its unit', `const price = 30\n${scene('<p>{price} 元</p>')}`, P!, '= 30', '= 35'],
  [
    'one of two cards',
    CARD + scene('<Card price="30" name="茶" /><Card price="30" name="糕" />'),
    [['Card'], ['li'], ['p']],
    '"30" name="茶"',
    '"35" name="茶"',
  ],
  [
    'all cards',
    `const price = '30'\n${CARD}${scene('<Card price={price} /><Card price={price} />')}`,
    [['Card'], ['li'], ['p']],
    '',
    undefined,
  ],
  [
    'a component',
    CARD.replace('{price}', '30') + scene('<Card /><Card />'),
    [['Card'], ['li'], ['p']],
    '',
    undefined,
  ],
  [
    'what stands in a component',
    `const Big = ({ children }) => <p>{children}</p>\n${scene('<Big>30 元</Big>')}`,
    [['Big'], ['p']],
    '30 元',
    '{"35 元"}',
  ],
])('the price comes from %s', (_, code, steps, from, to) => {
  const source = readSource(code, FILE)
  const path = [['main'], ...steps].map(([tag, at = 0, key]) => {
    const sourceId = source.places.filter(place => place.tag === tag)[at as number]!.id
    return key === undefined ? { sourceId } : { sourceId, key }
  }) as VideoSourceInstance['path']
  const all = { sources: new Map([[FILE, source]]), sceneModules: new Set([FILE]) }
  expect(withOwnWords(all, { path }, '35 元')?.text).toBe(to && code.replace(from, to))
})
