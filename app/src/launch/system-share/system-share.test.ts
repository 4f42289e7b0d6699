import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { buildZip } from '../../lib/zip.fixture'
import { createSystemSharePromptDelivery, type PromptDeliveryOptions } from './prompt-delivery'
import { SHARE_MENU } from './share-menu'
import {
  parseSystemShareLaunchIntent,
  parseSystemShareUrl,
  type SystemShareResult,
} from './system-share-intent'
import { stageWindowsShareText } from './text-spill'

const LINK = 'orvodesk://router/system-share'
/**
 * Lower case and version 4, as the inbox demands of a folder name; the refusals below use the same
 * id in capitals.
 */
const ID = '6f1d2c3b-4a59-4e68-8776-a5b4c3d2e1f0'
const DRAFT = {
  paths: [] as string[],
  actionKey: 'direct_zento_work_query',
  query: 'a',
  autoSend: false,
}
const FAILED = { ok: true, failed: true }
/**
 * Fills the input box to the last byte: 8192 bytes pass, and the cases below fail with 8193.
 */
const LONGEST = 'x'.repeat(8192)
const isWindows = process.platform === 'win32'

const share = (fields = {}, entry: 'send' | 'image' = 'send') =>
  ({ ok: true, entry, payload: { ...DRAFT, ...fields } }) as const
/**
 * The three arguments in a fixed order, so that `slice(0, 2)` leaves out the payload. `btoa`
 * throws on characters beyond Latin-1, so the fields given here must stay within that range.
 */
const windowsForm = (fields = {}, entry = 'image') => [
  '--launch-intent=system-share',
  `--system-share-entry=${entry}`,
  `--system-share-payload=${btoa(JSON.stringify({ ...DRAFT, ...fields }))}`,
]

// A link's text is trimmed before it is measured: `+` stands for a space, so the longest text
// still fits with one in front. The Windows payload keeps the spaces around its query. The link
// with an id fails because no such share lies in the user's own inbox.
test.each<[object | undefined, ...string[]]>([
  [share({ query: '1+1 \t\n二' }), `${LINK}?v=1&text=+1%2B1+%09%0A二+`],
  [share({ query: LONGEST }, 'image'), `${LINK}?entry=image&v=1&text=+${LONGEST}`],
  [share({ query: ' a ' }, 'image'), ...windowsForm({ query: ' a ' })],
  [FAILED, `${LINK}?v=3&error=READ_FAILED`],
  [FAILED, `${LINK}?v=2&id=${ID}`],
  [undefined, `${LINK}/?v=1&text=a`],
])('share %$ is read', (intent, ...argv) => {
  expect(parseSystemShareLaunchIntent(argv, 'win32')).toEqual(intent)
})

// The longest link has 30 characters, a `?` and 32,738 more: 32,769, one above the limit. Several
// cases break two rules to fix the order of the checks: encoding before entry, entry before text,
// control characters before size, and a bad path before `autoSend`. The text that is too large has
// 8190 bytes and a character of three, which makes 8193.
test.each([
  ['URL_TOO_LARGE', `${LINK}?${'x'.repeat(32_738)}`],
  ['INVALID_URL', 'orvodesk://router/SYSTEM-SHARE?v=1&text=a'],
  ['INVALID_URL', `${LINK}?v=1&text=%#x`],
  ['INVALID_URL', `${LINK}?v=1&text=a&id=${ID}`],
  ['INVALID_URL', `${LINK}?v=1&text=a&text=b`],
  ['INVALID_URL', `${LINK}?v=4&text=a`],
  ['INVALID_URL', `${LINK}?v=3&error=READ_FAILED&entry=send`],
  ['INVALID_URL', `${LINK}?v=3&error=OTHER`],
  ['INVALID_ENCODING', `${LINK}?v=1&text=%E4%BA&entry=`],
  ['INVALID_ENCODING', `${LINK}?v=1&text=100%`],
  ['INVALID_SHARE_ENTRY', `${LINK}?v=1&text=&entry=`],
  ['INVALID_SHARE_ENTRY', `${LINK}?v=1&text=a&entry=send&entry=send`],
  ['INVALID_SHARE_ID', `${LINK}?v=2&id=${ID.toUpperCase()}`],
  ['INVALID_SHARE_ID', `${LINK}?v=2&id=${ID}/..`],
  ['INVALID_TEXT', `${LINK}?v=1&text=+`],
  ['INVALID_TEXT', `${LINK}?v=1&text=%07${LONGEST}`],
  ['TEXT_TOO_LARGE', `${LINK}?v=1&text=${LONGEST.slice(2)}二`],
  ['INVALID_SYSTEM_SHARE_ARGUMENTS', ...windowsForm({}, 'x'), '--launch-intent=system-share'],
  ['INVALID_SYSTEM_SHARE_ARGUMENTS', ...windowsForm(), '--file-attach-paths'],
  ['INVALID_SHARE_ENTRY', ...windowsForm({}, '')],
  ['INVALID_PAYLOAD_ARGUMENT', ...windowsForm().slice(0, 2)],
  ['INVALID_BASE64', ...windowsForm().slice(0, 2), '--system-share-payload', 'e30'],
  ['INVALID_FILE_PATH', ...windowsForm({ paths: ['a'], autoSend: true })],
  ['INVALID_SYSTEM_SHARE_PAYLOAD', ...windowsForm({ autoSend: true })],
  ['INVALID_SYSTEM_SHARE_PAYLOAD', ...windowsForm({ skills: [] })],
  ['INVALID_SYSTEM_SHARE_PAYLOAD', ...windowsForm({ query: '  ' })],
  ['MULTIPLE_SYSTEM_SHARES', ...windowsForm(), `${LINK}?v=1&text=a`],
])('share %$ is refused with %s', (error, ...argv) => {
  expect(parseSystemShareLaunchIntent(argv, 'win32')).toEqual({ ok: false, error })
})

test('the arguments of Windows mean nothing on macOS', () => {
  expect(parseSystemShareLaunchIntent(windowsForm(), 'darwin')).toBeUndefined()
})

/**
 * The content can still be reached under the old path, so the link itself is the only reason left
 * to refuse it.
 */
const moveAndLink = (place: string, outside: string) => {
  fs.renameSync(place, outside)
  fs.symlinkSync(outside, place)
}

// Each case spoils one thing. `PK\x01\x02` begins like a ZIP but is none of the accepted
// signatures, and `truncateSync` extends the file behind its intact signature, so that only the
// size is wrong.
test.skipIf(isWindows).each<[string, (file: string, outside: string) => unknown]>([
  ['has a second file beside it', file => fs.writeFileSync(`${file}.zip`, '')],
  ['has another name', file => fs.renameSync(file, `${file}.txt`)],
  ['has vanished', file => fs.rmSync(file)],
  ['is a link', moveAndLink],
  ['lies in a linked folder', (file, outside) => moveAndLink(path.dirname(file), outside)],
  ['lies in a linked inbox', (file, outside) => moveAndLink(path.join(file, '..', '..'), outside)],
  ['has a second hard link', fs.linkSync],
  ['is no ZIP', file => fs.writeFileSync(file, 'PK\x01\x02')],
  ['is larger than 4 GiB', file => fs.truncateSync(file, 4 * 1024 ** 3 + 1)],
])('a shared archive that %s is a failed share (needs POSIX)', (_, spoil) => {
  const inboxRoot = path.join(scratchFolder(), 'inbox')
  const file = path.join(inboxRoot, ID, 'a.ZIP')
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, buildZip([{ name: 'a' }]))
  const read = () => parseSystemShareUrl(`${LINK}?v=2&id=${ID}`, { inboxRoot })
  // The same share must be readable first; otherwise a fault in the setup would pass for the
  // expected failure.
  expect(read()).toEqual(share({ paths: [file], query: '' }))
  spoil(file, `${inboxRoot}-outside`)
  expect(read()).toEqual(FAILED)
})

function startPromptStep(options: Partial<PromptDeliveryOptions> = {}) {
  const results: SystemShareResult[] = []
  const step = createSystemSharePromptDelivery({
    whenReady: async () => {},
    resolvePrompts: async () => ({ send: 'P' }),
    // `push` returns the new length, so this stands for a receiver that takes whatever it is
    // given.
    accept: result => results.push(result) > 0,
    ...options,
  })
  /** The query or the error of all that was handed on since the last look. */
  async function handedOn() {
    // Lets the promise callbacks that are already due run before the look.
    await new Promise(setImmediate)
    return results
      .splice(0)
      .map(result => (result.ok ? result.failed || result.payload.query : result.error))
  }
  return { step, handedOn }
}

test('shares wait until the client is ready and cause one request; a later one causes another', async () => {
  const ready = Promise.withResolvers<void>()
  const resolvePrompts = vi.fn(async () => ({ send: ' P ', image: ' ' }))
  const { step, handedOn } = startPromptStep({ whenReady: () => ready.promise, resolvePrompts })
  // The error needs no prompt, so it is handed on at once, while both drafts wait for `ready` and
  // then share one request.
  for (const intent of [share(), share({}, 'image'), { ok: false, error: 'X' } as const])
    expect(step.accept(intent, '')).toBe(true)
  expect([await handedOn(), resolvePrompts.mock.calls.length]).toEqual([['X'], 0])
  ready.resolve()
  expect([await handedOn(), resolvePrompts.mock.calls.length]).toEqual([['P\n\na', 'a'], 1])
  resolvePrompts.mockResolvedValue({ send: 'Q', image: '' })
  step.accept(share({ query: '', paths: ['/a'] }), '')
  expect(await handedOn()).toEqual(['Q'])
})

// The last prompt has 8192 letters and a space. It would fit once trimmed, but the size is checked
// before that.
test.each([
  ['cannot be reached', () => Promise.reject(new Error())],
  ['has a control character', async () => ({ send: 'P\x01' })],
  ['is too long', async () => ({ send: `${LONGEST} ` })],
])('the built-in prompt serves when that of the cloud %s', async (_, resolvePrompts) => {
  const { step, handedOn } = startPromptStep({ resolvePrompts })
  step.accept(share(), '')
  expect(await handedOn()).toEqual([`${SHARE_MENU[0].prompt}\n\na`])
})

// `P`, two line feeds and 8190 letters make 8193 bytes, one too many. The text then becomes a file
// and the query is the prompt alone. That file counts too: beside 19 others there is room for it,
// beside 20 there is not.
test.each([
  ['P', 19, async () => '/spill'],
  ['TEXT_TOO_LARGE', 20, async () => '/spill'],
  ['TEXT_TOO_LARGE', 0, undefined],
  ['SHARE_PROMPT_FAILED', 0, () => Promise.reject(new Error())],
])(
  'a text that does not fit beside its prompt gives %s with %i files',
  async (outcome, count, spillText) => {
    const { step, handedOn } = startPromptStep({ spillText })
    step.accept(share({ query: LONGEST.slice(2), paths: Array(count).fill('/a') }), '')
    expect(await handedOn()).toEqual([outcome])
  },
)

test('the 33rd share is refused, and a quit drops the others silently', async () => {
  const { step, handedOn } = startPromptStep()
  // All 33 are offered in one go, before any can be delivered. Index 32 is the 33rd, and its error
  // still comes out after `dispose`.
  const answers = Array.from({ length: 33 }, () => step.accept(share(), ''))
  step.dispose()
  expect([answers.indexOf(false), step.accept({ ok: true, failed: true }, '')]).toEqual([32, false])
  expect(await handedOn()).toEqual(['SHARE_QUEUE_FULL'])
})

test('a spill removes only its own kind, after seven days', async () => {
  const root = scratchFolder()
  const age = (folder: string, days: number) => {
    const time = new Date(Date.now() - days * 86_400_000)
    fs.utimesSync(folder, time, time)
  }
  const files = await Promise.all([...'abcde'].map(text => stageWindowsShareText(text, root)))
  const [old, young, crowded, foreign, linked] = files.map(file => path.dirname(file))
  // Written before the folder is aged, since a new entry would renew the folder's time. The name
  // sorts after that of the text file, so in a sorted listing only the check for a second entry
  // keeps this folder.
  fs.writeFileSync(path.join(crowded!, '龥'), '')
  for (const folder of [old, crowded, foreign, linked]) age(folder!, 8)
  age(young!, 6)
  fs.renameSync(foreign!, path.join(root, 'mine'))
  fs.renameSync(linked!, path.join(root, 'target'))
  // A link with a fitting name that leads to an old folder: it must be neither followed nor
  // removed. A junction needs no special rights on Windows, and other systems ignore the type.
  fs.symlinkSync(path.join(root, 'target'), linked!, 'junction')

  // This call does the clearing, and its text must reach the file with its outer whitespace.
  expect(fs.readFileSync(await stageWindowsShareText(' 文\n', root), 'utf8')).toBe(' 文\n')
  files[3] = path.join(root, 'mine', path.basename(files[3]!))
  expect(files.map(file => fs.existsSync(file))).toEqual([false, true, true, true, true])
  expect(fs.existsSync(old!)).toBe(false)
})
