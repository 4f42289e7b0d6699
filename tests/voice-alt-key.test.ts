/** Hold-to-talk as Windows. */
import { expect, test } from 'vitest'
import { openOtherWindow } from '../devshell/platform/other-windows.ts'
import { quit } from './client.ts'
import { QUICK_ANSWER, WORK_CHAT } from './floating-windows.ts'
import { LOCAL_CARD, SPOKEN, shareVoiceClient, VOICE_PAGE } from './voice.ts'

/**
 * Plays key events into a replaced raw-input library and follows each recording from the press to
 * the sent text or its cancellation. A test passes its press to speak, gets back the id of the
 * recording's window, and waits with closed until that window is gone. The tests share one client
 * and depend on their order: sent messages and logged lines add up, so fixed counts such as 2 and
 * 3 include what earlier tests sent. The last test quits the client, so it has to stay last.
 */
type RawInput = typeof import('../devshell/platform/win32/libraries/user32.raw-input.ts')
const [ALT, TAB, ESCAPE, V] = [0xa4, 0x09, 0x1b, 0x56]

const voice = await shareVoiceClient('win32')
const { client, page, speak, closed, shown, click, lines, sentMessages } = voice
const setKey = (key: number, isDown: boolean, isLost = false) =>
  client.evaluate(
    ({ standIn }, { key, isDown, isLost }) =>
      standIn<RawInput>('user32.raw-input').setKey(key, isDown, { isLost }),
    { key, isDown, isLost },
  )
const holdAlt = () => setKey(ALT, true)
const releaseAlt = () => setKey(ALT, false)
/**
 * The release is chained to the press, so the two cannot arrive in the wrong order.
 */
const tap = (key: number) => setKey(key, true).then(() => setKey(key, false))
const focused = () => client.evaluate(({ BrowserWindow }) => BrowserWindow.getFocusedWindow()?.id)

test('holding Alt records without taking the focus, and its release sends the text once', async () => {
  const before = await focused()
  const id = await speak(holdAlt)
  const card = await shown(VOICE_PAGE)
  expect([card.x, card.y + card.height, await focused()]).toEqual([720, 1024, before])
  // Alt is still down here, so the recording holds the microphone and the page's own request for
  // it must be refused.
  await page.click('#voice-acquire')
  await expect.poll(() => page.text('#voice-lease')).toBe('被拒绝')

  await releaseAlt()
  await closed(id)
  const chat = await shown(WORK_CHAT)
  expect(await sentMessages()).toEqual([SPOKEN])
  expect(await focused()).toBe(chat.id)
})

test('a lost key-up ends the recording too', async () => {
  const id = await speak(holdAlt)
  await setKey(ALT, false, true)
  await closed(id)
  expect(await sentMessages()).toHaveLength(2)
  await tap(ALT)
})

test.each([TAB, ESCAPE])('key %d during the hold cancels it, and nothing is sent', async key => {
  const id = await speak(holdAlt)
  await tap(key)
  await releaseAlt()
  await closed(id)
  // Both lines stem from the first two tests. The count is read after the window has closed and
  // must stay at 2 for either key.
  expect(lines('submit')).toHaveLength(2)
})

test('a lock replaces the recording page by the local card, which keeps the text', async () => {
  const id = await speak(holdAlt)
  await client.evaluate(({ powerMonitor }) => powerMonitor.emit('lock-screen'))
  await setKey(ALT, false, true) // Windows shows its lock screen on a desktop of its own
  // The same id shows that the card takes over the recording's window instead of opening another.
  expect((await shown(LOCAL_CARD)).id).toBe(id)
  await (await client.page(LOCAL_CARD)).waitFor(
    '!document.querySelector("#copy").hidden && innerHeight < 192',
  )
  await click(LOCAL_CARD, '#copy')
  await expect.poll(() => client.evaluate(({ clipboard }) => clipboard.readText())).toBe(SPOKEN)
  await click(LOCAL_CARD, '#cancel')
  await closed(id)
  await client.evaluate(({ powerMonitor }) => powerMonitor.emit('unlock-screen'))
})

test('the text of a crashed page can be sent after a reload', async () => {
  const id = await speak(holdAlt)
  // The renderer dies while Alt is still held; the release follows only once the local card has
  // taken over.
  await client.evaluate(
    ({ BrowserWindow }, id) => BrowserWindow.fromId(id)!.webContents.forcefullyCrashRenderer(),
    id,
  )
  await shown(LOCAL_CARD)
  await releaseAlt()
  await (await client.page(LOCAL_CARD)).waitFor(
    '!document.querySelector("#reload").hidden && innerHeight < 192',
  )
  await click(LOCAL_CARD, '#reload')
  await expect.poll(() => lines('page ready').join()).toContain('phase=failed')
  await (await client.page(VOICE_PAGE)).run('document.querySelector("#send").click()')
  await closed(id)
  // Two messages come from the first two tests and one from this click. The recordings that were
  // cancelled or locked in between added none.
  expect(await sentMessages()).toHaveLength(3)
})

test.each([
  ['leave the keyboard to a user who has gone on', false],
  ['take it along from the quick chat that he has opened meanwhile', true],
])('words that are recognised late are sent, and %s', async (_name, hasOpenedChat) => {
  const main = await client.evaluate(({ mainWindow }) => {
    mainWindow().focus()
    return mainWindow().id
  })
  const sent = await sentMessages()
  const id = await speak(holdAlt)
  const card = await client.page(VOICE_PAGE)
  // Makes stopping a microphone track throw in this page; the test itself delivers the final text
  // further down. The void keeps the assigned function from becoming the result of run.
  await card.run('void (MediaStreamTrack.prototype.stop = () => { throw Error("busy") })')
  const before = lines('finalizing').length
  await releaseAlt()
  // Earlier recordings have logged this line too, hence the comparison with the count taken
  // before. Waiting for the new one makes sure that the user types after the release, not during
  // the hold.
  await expect.poll(() => lines('finalizing')).toHaveLength(before + 1)
  await client.evaluate(({ user }) => user.type('a'))
  if (hasOpenedChat) {
    await voice.pressShortcut() // hides the work chat
    await voice.pressShortcut()
    await shown(QUICK_ANSWER)
  }
  await card.run(`void orvoDesktopVoice.command('final', { text: '${SPOKEN}' })`)
  await closed(id)
  const chat = await shown(WORK_CHAT)
  expect(await sentMessages()).toEqual([...sent, SPOKEN])
  expect(await focused()).toBe(hasOpenedChat ? chat.id : main)
})

test("a page's lease keeps presses and other frames from the microphone, until the page moves on", async () => {
  const warm = await voice.warmPage()
  const chat = await client.page(WORK_CHAT)
  const acquire = 'orvoVoiceCapture.acquire()'
  // No page has been granted a lease yet in this test, so this refusal concerns the warm page
  // itself and not a busy microphone.
  expect(await warm.run(acquire)).toEqual({ ok: false })
  const { leaseId } = (await page.run(acquire)) as { leaseId: string }
  await chat.run(`orvoVoiceCapture.release('${leaseId}')`)
  // Still refused, because the release just before came from a frame that does not own the lease,
  // even though it knew the id.
  expect(await chat.run(acquire)).toEqual({ ok: false })
  await holdAlt()
  await expect.poll(voice.lastNotice).toBe('其他窗口正在使用语音输入，请先结束录音。')
  await releaseAlt()

  // The page changes its address without loading anew or releasing its lease, and that alone must
  // free the microphone.
  await page.run('history.pushState(null, "", "#elsewhere")')
  // A refused attempt has no leaseId and yields false, so the poll tries again. A granted lease is
  // given back at once, which leaves the microphone free for the next tests.
  await expect
    .poll(() =>
      chat.run(
        `${acquire}.then(({ leaseId }) => orvoVoiceCapture.release(leaseId).then(() => !!leaseId))`,
      ),
    )
    .toBe(true)
})

test("a combination ends with its last key, on the foreground window's display", async () => {
  const bounds = { x: 1920, y: 0, width: 1280, height: 720 }
  await client.evaluate(
    ({ screen }, bounds) => screen.setDisplays([screen.getPrimaryDisplay(), { id: 2, bounds }]),
    bounds,
  )
  openOtherWindow({ bounds }, voice.workspace.machine)
  await page.command('SetVoiceShortcut', { shortcut: 'Control+Shift+V' })
  const id = await speak(() => setKey(V, true).then(() => voice.pressShortcut('Control+Shift+V')))
  // The second display starts at 1920 and is 1280 wide, so 2320 centres a card 480 wide: 1920 +
  // (1280 - 480) / 2. Once that display is gone, the card must return to 720 on the primary one
  // while the recording goes on.
  expect((await shown(VOICE_PAGE)).x).toBe(2320)
  await client.evaluate(({ screen }) => screen.setDisplays([screen.getPrimaryDisplay()]))
  expect((await shown(VOICE_PAGE)).x).toBe(720)
  await setKey(V, false)
  await closed(id)
})

test('Fn needs a keyboard that reports it, and a recording does not keep the client from quitting', async () => {
  const chooseFn = () => page.command('SetVoiceShortcut', { shortcut: 'Fn' })
  const plugIn = (usage: number) =>
    client.evaluate(
      ({ standIn }, usage) =>
        void standIn<RawInput>('user32.raw-input').hidDevices.set(usage, [usage]),
      usage,
    )
  await plugIn(0x81)
  expect(await chooseFn()).toMatchObject({ error: { code: 'SHORTCUT_UNAVAILABLE' } })
  await plugIn(0x97)
  expect(await chooseFn()).toMatchObject({ succ: true, registered: true })
  // Fn is never released, so the recording is still running when the client is told to quit.
  await speak(() =>
    client.evaluate(({ standIn }) => {
      const { sendReport } = standIn<RawInput>('user32.raw-input')
      sendReport(0x97, [1, 0x97])
      sendReport(0x97, [2]) // another report of the same keyboard says nothing of Fn
    }),
  )
  expect(await quit(client)).toBe(0)
})
