import { expect, test } from 'vitest'
import { parseFileDropMessagePayload } from './drag-message'
import { parseFileDropLaunchIntent } from './launch-intent'

const START = { type: 'start', stateEvent: 'S', exts: ['pdf'] }
const END = { type: 'end', stateEvent: 'S' }
const cursor = { x: -3, y: 4, coordinateSpace: 'dip' }
const DETAILS = { fileCount: 1, totalBytes: 0, cursor }
const encode = (message: object) => Buffer.from(JSON.stringify(message)).toString('base64')
const detailed = (changes: object) =>
  encode({ ...START, protocolVersion: 1, ...DETAILS, ...changes })
const padded = encode({ ...START, stateEvent: 'SSS' })

test.each([
  ['as a C string', ` ${encode(START)}\n\0\0`, START],
  ['without padding', padded.replace(/=+$/, ''), { ...START, stateEvent: 'SSS' }],
  ['with untidy extensions', encode({ ...START, exts: [' .PDF ', 'pdf', ''] }), START],
  ['with a null version', encode({ ...START, ...DETAILS, protocolVersion: null }), START],
  ['with details', detailed({}), { ...START, ...DETAILS, protocolVersion: 1 }],
  ['of an end', encode({ ...END, exts: 7 }), { ...END, exts: [] }],
])('a message %s is read', (_name, text, message) => {
  expect(parseFileDropMessagePayload(Buffer.from(text))).toEqual(message)
})

test.each([
  ['a NUL inside', encode(START).replace('e', 'e\0')],
  ['three padding signs', `${padded.replace(/=+$/, '')}===`],
  [
    'left-over bits',
    padded.replace(/(.)(=+)$/, (_, last, end) => String.fromCharCode(last.charCodeAt(0) + 1) + end),
  ],
  ['too much text', encode({ ...START, more: 'x'.repeat(50_000) })],
  ['a later version', detailed({ protocolVersion: 2 })],
  ['only empty extensions', encode({ ...START, exts: ['', '.'] })],
  ['an extension that is no text', encode({ ...START, exts: ['pdf', 1] })],
  ['a long event name', encode({ ...START, stateEvent: 'S'.repeat(513) })],
  ['no files', detailed({ fileCount: 0 })],
  ['half a pixel', detailed({ cursor: { ...cursor, x: 1.5 } })],
  ['an unknown space', detailed({ cursor: { ...cursor, coordinateSpace: 'screen' } })],
])('a message with %s is refused', (_name, text) => {
  expect(parseFileDropMessagePayload(Buffer.from(text))).toBeUndefined()
})

const DROP = '--launch-intent file-drop'
const drag = { paths: [], dragSession: 'S' }

test.each([
  [
    `/mdep ${encode(END)} /mdsp=${detailed({})}`,
    { action: 'show', ...drag, extensions: ['pdf'], ...DETAILS },
  ],
  [`/mdep ${encode(END)}`, { action: 'hide', ...drag, extensions: [] }],
  [`/mdsp ${encode(END)}`, undefined],
  [`/mdep ${encode(START)}`, undefined],
  [`/mdsp ! ${DROP}`, undefined],
  [
    `${DROP} --file-drop-path a --file-drop-path=a --file-drop-action HIDE`,
    { action: 'show', paths: ['a', 'a'] },
  ],
  [`${DROP} --file-drop-path a --file-drop-action hide`, { action: 'hide', paths: [] }],
  [`${DROP} --launch-intent file-attach`, undefined],
])('command line %#', (line, intent) => {
  expect(parseFileDropLaunchIntent(line.split(' '))).toEqual(intent)
})
