/*
 * Runs the attach receiver against a fake page and a fake port, and compares the lines it tells,
 * the files it grants and what reaches the page's deliver. Each test calls startReceiver for a
 * scratch folder with two small files, each holding its own name, and for mocks that accept
 * everything until a test makes them refuse. The attach helper sends one message under the id "a"
 * and collects the told lines up to the acknowledgement. Timers are replaced while a test runs, so
 * retries happen at once and their intended lengths are checked instead.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { PageFileDelivery } from '../../bridge/page/file-delivery'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { createPagePort } from '../delivery/page-port.fixture'
import { installDesktopFileAttachPageBridge } from './file-attach-receiver'

const DIRECT = { actionKey: 'direct_zento_work_query', query: 'q', autoSend: false }
const RETRY = 'file-open-retry a FILE_UNAVAILABLE'
const FAILED = ['file-open-failed a FILE_UNAVAILABLE', 'ACK a FILE_UNAVAILABLE']

function startReceiver() {
  const pauses: unknown[] = []
  // The real timer is kept before the stub replaces it, so the polling in attach neither recurses
  // nor shows up among the pauses.
  const wait = setTimeout
  // Notes the requested pause, then waits 0 ms. The push sits in the argument list, so its result
  // merely reaches the callback as an extra argument.
  vi.stubGlobal('setTimeout', (next: () => void, ms: number) => wait(next, 0, pauses.push(ms)))
  onTestFinished(() => void vi.unstubAllGlobals())
  const folder = scratchFolder()
  for (const name of ['one', 'two']) fs.writeFileSync(path.join(folder, name), name)
  const { port, told, send } = createPagePort()
  const granted: string[] = []
  const page = {
    isReady: vi.fn(() => true),
    supportsDirectPayload: vi.fn(() => true),
    supportsSkills: vi.fn(() => true),
    supportsTransmissionParams: vi.fn(() => true),
    deliver: vi.fn<PageFileDelivery['deliver']>(async () => {}),
  }
  installDesktopFileAttachPageBridge({
    port,
    delivery: page,
    onFileCreated: (_record, file) => granted.push(path.basename(file)),
  })

  /** Resolves with all that the receiver has told, once it has acknowledged. */
  async function attach(names: string[], fields = {}) {
    const paths = names.map(name => path.join(folder, name))
    send({ ...DIRECT, deliveryId: 'a', paths, types: names.map(name => `x/${name}`), ...fields })
    while (!told.at(-1)?.startsWith('ACK')) await new Promise(resolve => wait(resolve, 1))
    // Emptying the list lets a second attach in the same test see just its own lines.
    return told.splice(0)
  }
  return { folder, page, pauses, granted, told, send, attach }
}

test('the page gets exactly the bytes of each file, and a failed callback is tried again', async () => {
  const { page, attach } = startReceiver()
  // A page that isn't ready makes the receiver return before it reports anything, so this first
  // offer leaves no line in the expected list.
  page.isReady.mockReturnValueOnce(false)
  page.deliver.mockRejectedValueOnce(new Error())
  expect(await attach(['one'])).toEqual([
    ...['received a', 'callback-start a', 'callback-failed a PAGE_CALLBACK_FAILED'],
    ...['callback-start a', 'callback-finished a', 'ACK a'],
  ])
  expect(page.deliver).toHaveBeenLastCalledWith(
    [{ name: 'one', type: 'x/one', bytes: new TextEncoder().encode('one').buffer }],
    { ...DIRECT, deliveryId: 'a', source: 'external-cli' },
  )
})

test.each([
  ['supportsDirectPayload', 'DIRECT_PAYLOAD_UNSUPPORTED'],
  ['supportsSkills', 'SKILLS_UNSUPPORTED'],
  ['supportsTransmissionParams', 'TRANSMISSION_PARAMS_UNSUPPORTED'],
] as const)('a page without %s is reported once, and waited for', async (capability, code) => {
  const { page, attach } = startReceiver()
  // Refuses two offers and takes the third. The second refusal finds the id already noted as
  // unsupported, which is why a single report is expected.
  page[capability].mockReturnValueOnce(false).mockReturnValueOnce(false)
  const extras = { skills: [{ id: 's', name: 'n' }], transmissionParams: { x: 1 } }
  const told = await attach([], extras)
  expect(told.slice(1, 3)).toEqual([`callback-unavailable a ${code}`, 'callback-start a'])
  expect(page.deliver).toHaveBeenCalledExactlyOnceWith([], expect.objectContaining(extras))
})

test.each([
  ['a vanished file', 'gone', [RETRY, RETRY], [1000, 1000]],
  ['a folder', '.', [], []],
  ['a file of 2 GiB', 'huge', [RETRY, RETRY], [1000, 1000]],
])('%s fails the whole attach, and nothing is granted', async (_, name, retries, waits) => {
  // A plain read failure is tried three times with two pauses of 1000 ms between. A folder is
  // final at the first read, hence its empty lists.
  const { folder, page, pauses, granted, attach } = startReceiver()
  if (name === 'huge') {
    fs.renameSync(path.join(folder, 'two'), path.join(folder, name))
    // Truncating upwards grows the renamed file to 2 GiB without a buffer of that size.
    fs.truncateSync(path.join(folder, name), 2 ** 31)
  }
  expect(await attach(['one', name])).toEqual(['received a', ...retries, ...FAILED])
  // The same id again is answered from the remembered outcome: no new read, no second "received".
  expect(await attach(['one', name])).toEqual(['ACK a FILE_UNAVAILABLE'])
  expect([pauses, granted, page.deliver.mock.calls]).toEqual([waits, [], []])
})

test('opened documents are read three times, and then delivered without the unreadable one', async () => {
  const { page, granted, attach } = startReceiver()
  // Three ids for three paths, as the receiver drops the list when the counts differ. The extra
  // field must not reach the page.
  const systemFileOpen = [...'123'].map(fileOpenId => ({ fileOpenId, secret: true }))
  // The folder is retried here, unlike above, because readFiles throws its own error for an
  // incomplete set of opened documents.
  expect(await attach(['one', '.', 'two'], { source: 'system-file-open', systemFileOpen })).toEqual(
    [
      ...['received a', RETRY, RETRY, 'callback-start a'],
      ...['callback-finished a FILE_UNAVAILABLE', 'ACK a FILE_UNAVAILABLE'],
    ],
  )
  expect(granted).toEqual(['one', 'two'])
  const [files, params] = page.deliver.mock.calls[0]!
  expect(files.map(file => file.type)).toEqual(['x/one', 'x/two'])
  // Ids are picked by each file's original index, so losing the middle path removes id 2 and
  // leaves 1 and 3.
  expect(params.systemFileOpen).toEqual([{ fileOpenId: '1' }, { fileOpenId: '3' }])
})

test('a message without an id, or with a relative path, gets no answer', () => {
  const { told, send } = startReceiver()
  // The first two lack an id; the third has one, but its path fails the payload check.
  for (const message of [null, DIRECT, { ...DIRECT, deliveryId: 'a', paths: ['one'] }])
    send(message)
  expect(told).toEqual([])
})
