/** The bridge script's decision, with the main process and the device list played. */
import { beforeEach, expect, test, vi } from 'vitest'
import { createLocalFirst } from './local-first.preload'

const VM_ID = 'ab'.repeat(16)
const OWN = { id: VM_ID, type: 4, box_sn: 'mid_qid' }

const main = vi.hoisted(() => ({
  sent: [] as string[],
  boxSn: null as string | null,
  isHealthy: true,
}))
vi.mock('../../lib/messages.preload', () => {
  function answer({ name }: { name: string }) {
    main.sent.push(name.replace('bridge:', ''))
    return name === 'bridge:core-health' ? main.isHealthy : main.boxSn
  }
  return { tell: answer, askNow: answer, ask: async (channel: never) => answer(channel) }
})

beforeEach(() => {
  Object.assign(main, { sent: [], boxSn: null, isHealthy: true })
  return () => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
    vi.restoreAllMocks()
  }
})

function openPage({ label = `n${VM_ID}`, ensureLocalMid = (): string | null => 'mid' } = {}) {
  vi.stubGlobal('location', new URL(`https://${label}.work.orvodesk.test`))
  const { prepareVudeConnection, preferLocal } = createLocalFirst(ensureLocalMid)
  /** Returns whether that socket would go to the local core first. */
  return () => {
    prepareVudeConnection()
    return preferLocal()
  }
}

test.each([VM_ID, `p${VM_ID}`, `n${VM_ID}0`])('a page on %s only names its VM', label => {
  main.boxSn = 'mid_qid'
  expect(openPage({ label })()).toBe(false)
  expect(main.sent).toEqual(['current-vm'])
})

test.each([
  ['mid_qid', true],
  ['mid', true],
  ['mid2_qid', false],
])('the remembered serial %s decides as soon as the device id is known', (boxSn, isLocal) => {
  main.boxSn = boxSn
  const connect = openPage({ ensureLocalMid: vi.fn(() => 'mid').mockReturnValueOnce(null!) })
  expect([connect(), connect(), connect()]).toEqual([false, isLocal, isLocal])
  const questions = main.sent.filter(name => name !== 'current-vm')
  expect(questions).toEqual(['core-health', 'box-serial-now'])
})

test.each([
  [{ data: { list: [null, { ...OWN, type: 0, box_sn: 'other' }, OWN] } }, 'resolved=true'],
  [{ data: [{ id: VM_ID, type: 4, api_url: '/?a=1&device_id=mid%5Fqid&b' }] }, 'resolved=true'],
  [{ list: [{ ...OWN, box_sn: 'other_qid' }] }, 'resolved=false'],
  [{ list: [{ id: VM_ID, type: 4, api_url: '/?device_id=%' }] }, 'resolve error'],
  [{ data: 7 }, 'unresolved'],
  [401, 'unresolved'],
])('the device list %j: %s', async (answer, outcome) => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  const fetch = vi.fn(async () =>
    answer === 401 ? Response.json({ list: [OWN] }, { status: 401 }) : Response.json(answer),
  )
  vi.stubGlobal('fetch', fetch)
  const connect = openPage()
  expect([connect(), connect()]).toEqual([false, false])
  await expect.poll(() => log.mock.calls.join()).toContain(`[vude-ws] local-vm ${outcome}`)

  expect(connect()).toBe(outcome === 'resolved=true')
  const requests = outcome.startsWith('resolved') ? 1 : 2
  expect(main.sent.filter(name => name === 'box-serial')).toHaveLength(requests)
  await expect.poll(() => log.mock.calls).toHaveLength(requests)
})

test('a core that was found down is passed over until a later probe finds it again', async () => {
  vi.useFakeTimers()
  Object.assign(main, { boxSn: 'mid_qid', isHealthy: false })
  const connect = openPage()
  const choices = []
  for (const pause of [1999, 1, 0, 0]) {
    choices.push(connect())
    main.isHealthy = true
    await vi.advanceTimersByTimeAsync(pause)
  }
  expect(choices).toEqual([true, false, false, true])
})
