/*
 * Opens a fixture deck in each test and drives it from two sides: as the page, through `edit` and
 * `call`, and as an agent, through `deck.agent`. What one side does is then checked by the state
 * that comes back, the news for the page or the parts of a saved file. Many edits go to the title
 * of the first slide, so its text tells which steps are in force. Version 0 stands for the deck as
 * it was opened.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { NativeInspection } from '../../app/src/editor-service/editor-agents.ts'
import { openDeck, settingText } from './decks.fixture.ts'
import { type Operation, textOfBody } from './model.ts'

type Deck = Awaited<ReturnType<typeof openDeck>>

const TITLE = '2026 年度业务回顾'
const target = { slide: 0, el: '2' }
/**
 * Inserts at offset 0, so later letters stand before earlier ones: typing "a", "b" and "c" gives
 * "cba" and then the old title.
 */
const typing = (text: string): Operation => ({ op: 'replaceText', target, from: 0, to: 0, text })
const titleOf = (deck: Deck) => textOfBody(deck.shape(0, '2').text!)

/**
 * Takes a fresh snapshot right before the command unless one is given, so a command is stale only
 * in tests that pass a snapshot themselves.
 */
function execute({ agent }: Deck, command: string, args: unknown, snapshot?: string) {
  const expectedSnapshot =
    snapshot ?? (agent.nativeCommand({ op: 'inspect' }) as NativeInspection).snapshot
  return agent.nativeCommand({ op: 'execute', command, arguments: args, expectedSnapshot })
}

// Restored here and not at the end of the test that fakes the clock, so that a failed expectation
// there can't leave it faked for the next tests.
afterEach(() => void vi.useRealTimers())

test('an edit that changes nothing is no step, and an undone one leaves the very file', async () => {
  const deck = await openDeck()
  // The title gets the text that it already has, which must not create a version or an undo step.
  expect(deck.edit(settingText(0, '2', TITLE)).state).toMatchObject({ version: 0, canUndo: false })
  expect(deck.edit(typing('新')).slides.map(slide => slide.id)).toEqual(['slide-0'])
  expect(deck.call({ type: 'undo' })).toMatchObject({
    reveal: 'slide-0',
    state: { version: 0, canRedo: true },
  })
  // Compared byte for byte: back at version 0, saving gives the opened file itself and not an
  // equivalent one that was packed again.
  expect((await deck.save()).bytes).toEqual(deck.bytes)
})

test('a burst of typing is one step, which a pause and a save end', async () => {
  const deck = await openDeck()
  // Only `performance` is faked. Timers and promises stay real, so the save below can still
  // finish.
  vi.useFakeTimers({ toFake: ['performance'] })
  for (const letter of 'ab') deck.edit(typing(letter), 'title')
  // Longer than the two seconds that end a burst, so "c" starts a second step although its burst
  // has the same name.
  vi.advanceTimersByTime(3000)
  const { version: saved } = deck.edit(typing('c'), 'title').state
  // Not awaited yet: "d" and "e" arrive while the file is being written. They must neither get
  // into it nor join the step of "c".
  const saving = deck.save()
  for (const letter of 'de') deck.edit(typing(letter), 'title')

  expect((await saving).part('slides/slide1.xml')).toContain(`>cba${TITLE}<`)
  // The steps are "ab", "c" and "de". The first undo takes back "de" and so returns to the saved
  // version, the second takes back "c", and the third leaves nothing to undo.
  expect(deck.call({ type: 'undo' }).state.version).toBe(saved)
  deck.call({ type: 'undo' })
  expect(titleOf(deck)).toBe(`ba${TITLE}`)
  expect(deck.call({ type: 'undo' }).state.canUndo).toBe(false)
})

test.each<[string, (deck: Deck) => unknown]>([
  ['the edit of an agent', deck => deck.agent.applyTxn([settingText(0, '2', '新')])],
  ['an undo', deck => deck.call({ type: 'undo' })],
  ['a refusal', deck => deck.edit({ op: 'deleteShape', target: { slide: 0, el: '99' } })],
])('the page may send ahead of its own edits, but not of %s', async (_, intervene) => {
  const deck = await openDeck()
  const send = (revision: number) => deck.call({ type: 'edit', revision, ops: [typing('字')] })
  send(0)
  // Still names revision 0, although the edit before has led to a later one. The page may type on
  // without waiting for answers.
  const { refused, state } = send(0)
  expect(refused).toBeUndefined()

  intervene(deck)
  const title = titleOf(deck)
  // This is the newest revision the page knew before the intervention. Even a refusal makes it
  // stale, as edits sent after the refused one may build on it.
  const stale = send(state.revision)
  expect([stale.refused, titleOf(deck)]).toEqual(['stale', title])
  // The stale answer carries the current state, so sending with its revision is enough to recover.
  expect(send(stale.state.revision).refused).toBeUndefined()
})

test("an agent's text keeps the font, changes one part and reaches the page", async () => {
  const deck = await openDeck()
  const before = (await deck.save()).part('slides/slide1.xml')
  const outcome = deck.agent.applyTxn([settingText(0, '2', '新的标题')])
  const { changed, part } = await deck.save()
  expect(changed).toEqual(['ppt/slides/slide1.xml'])
  // The whole part is compared, so the run's properties and everything around the text must be
  // unchanged.
  expect(part('slides/slide1.xml')).toBe(before.replace(TITLE, '新的标题'))
  expect(deck.agent.read()![0]!.elements[0]).toEqual({
    id: '2',
    type: 'shape',
    placeholder: 'ctrTitle',
    text: '新的标题',
  })
  expect(outcome).toEqual({
    applied: true,
    slides: { texts: deck.agent.read(), historyTop: deck.agent.historyTop() },
  })
  expect(deck.news).toEqual([expect.objectContaining({ slides: [deck.slides()[0]] })])
})

test('an agent changes nothing that is not as it has seen it', async () => {
  const deck = await openDeck()
  const { agent } = deck
  // The second list holds the text that the agent expects in each target before its operation, in
  // the same order.
  const write = () =>
    agent.applyTxn(
      [settingText(1, '2', '甲'), settingText(0, '2', '乙')],
      ['今年的三件大事', TITLE],
    )
  deck.edit(typing('字'))
  // The typed sign outdates the second expected text. The first operation must not stay applied
  // either, or the repeated call below would find another text on slide 1.
  expect(write()).toEqual({ applied: false, stale: 1 })
  deck.call({ type: 'undo' })
  expect(write()).toMatchObject({ applied: true })

  const top = agent.historyTop()
  deck.edit(typing('字'))
  // The user's edit is now on top, so undoing the agent's step by its name does nothing instead of
  // taking back the user's.
  expect(agent.undo(top)).toBeNull()
  expect(titleOf(deck)).toBe('字乙')
})

test('the top of the history names a step, not a depth', async () => {
  const deck = await openDeck()
  const { agent } = deck
  agent.applyTxn([settingText(0, '2', '甲')])
  const top = agent.historyTop()
  agent.applyTxn([settingText(0, '2', '乙')])
  agent.undo(agent.historyTop())
  expect(agent.historyTop()).toBe(top)

  // Leaves one step in the history, as when `top` was taken, but another one. A mere count would
  // confuse the two.
  deck.call({ type: 'undo' })
  deck.edit(typing('字'))
  expect(agent.historyTop()).not.toBe(top)
})

test('what an agent knows of a deck says nothing about the same file opened again', async () => {
  const [before, after] = [await openDeck(), await openDeck()]
  const { snapshot } = before.agent.nativeCommand({ op: 'inspect' }) as NativeInspection
  expect(execute(after, 'deleteShape', { target }, snapshot)).toEqual({ error: 'STALE_DOCUMENT' })
  // Both decks get the same edit and have equally long histories, yet the names of their steps
  // must differ.
  for (const deck of [before, after]) deck.edit(typing('字'))
  expect(after.agent.historyTop()).not.toBe(before.agent.historyTop())
})

test("undoing an agent's edit that changed nothing spares the user's", async () => {
  const deck = await openDeck()
  deck.edit(typing('字'))
  // Sets the text that is there already, so the user's typing remains the latest real change.
  deck.agent.applyTxn([settingText(0, '2', titleOf(deck))])
  deck.agent.undo(deck.agent.historyTop())
  expect(titleOf(deck)).toBe(`字${TITLE}`)
})

test('native commands are described, run, undone and redone, and the page hears of each', async () => {
  const deck = await openDeck()
  const found = (await deck.agent.nativeCommand({
    op: 'inspect',
    command: 'setFrame',
    includeDocument: true,
  })) as NativeInspection
  expect(found).toMatchObject({
    command: { name: 'setFrame', argumentsType: 'object' },
    context: { slideCount: 5, width: 960 },
  })
  const { document } = JSON.parse(found.documentText!)
  expect(document.slides[3].shapes[1].rows[1][0]).toBe('华东')

  const places = ['setFrame', 'undo', 'redo'].map(command => {
    // The extra `op` among the arguments must not replace the command: the shape is still there to
    // be measured after each round.
    expect(execute(deck, command, { target, x: 5, op: 'deleteShape' })).toEqual({ applied: true })
    return deck.shape(0, '2').frame.x
  })
  // Moved to 5, back at the original 80 by the undo, and at 5 again by the redo.
  expect(places).toEqual([5, 80, 5])
  expect(deck.news).toHaveLength(3)
})

test('native commands say why they are refused', async () => {
  const deck = await openDeck()
  // In order: an outdated snapshot, a name that objects inherit, arguments that are no object, a
  // move without `to`, a member of a group, and a redo with nothing undone.
  const answers = [
    execute(deck, 'deleteShape', { target }, 'an older snapshot'),
    execute(deck, 'toString', {}),
    execute(deck, 'undo', []),
    execute(deck, 'moveSlide', { target }),
    execute(deck, 'deleteShape', { target: { slide: 2, el: '11' } }),
    execute(deck, 'redo', {}),
  ]
  // Comes last, since from here on commands are refused as busy, whatever else is wrong with them.
  deck.call({ type: 'select', slide: 0, shapes: ['2'], isComposing: true })
  answers.push(execute(deck, 'deleteShape', { target }))
  expect(answers.map(answer => 'error' in answer && answer.error)).toEqual([
    'STALE_DOCUMENT',
    'UNKNOWN_COMMAND',
    'INVALID_ARGUMENT',
    'INVALID_ARGUMENT',
    'COMMAND_REJECTED',
    'COMMAND_REJECTED',
    'EDITOR_BUSY',
  ])
  expect(deck.state().version).toBe(0)
})

test('a preview changes nothing', async () => {
  const deck = await openDeck({}, false)
  expect(deck.edit(typing('字')).refused).toBe('readOnly')
  expect(deck.agent.applyTxn([settingText(0, '2', '字')]).applied).toBe(false)
  expect(execute(deck, 'deleteShape', { target })).toEqual({ error: 'READ_ONLY_VIEW' })
  expect(titleOf(deck)).toBe(TITLE)
})

test('a presentation with a password to modify offers and takes no edit', async () => {
  // `$&` puts the matched tag back, so the verifier is inserted before it.
  const deck = await openDeck({
    'presentation.xml': xml => xml.replace('<p:extLst>', '<p:modifyVerifier hashData="x"/>$&'),
  })
  const move = { target: { slide: 0 }, to: 1 }
  expect(Object.values(deck.shape(0, '2').can)).not.toContain(true)
  expect(deck.edit({ op: 'moveSlide', ...move }).refused).toBe('readOnly')
  // An agent can't see why the page is read-only, so the detail has to name the password.
  expect(execute(deck, 'moveSlide', move)).toMatchObject({
    error: 'COMMAND_REJECTED',
    detail: expect.stringContaining('password'),
  })
})
