/*
 * Runs the card script in a real page against a message built like the workspace's own. The script
 * is installed first and the message is added afterwards, so the cards come from its observer. One
 * test follows a card from its first rows to the cleanup on leaving; the other adds foreign
 * elements and expects the page's own look to return.
 */
import { expect, test } from 'vitest'
import { formatMessage } from './annotation-message'
import { bundlePageScript, openChatPage } from './chat-page.fixture'
import type * as Cards from './summary-cards.page'

declare const cards: typeof Cards

/**
 * Four notes are one more than a card shows at first. The last one contains markup, which has to
 * come out as plain text.
 */
const NOTES = ['改成白色', '再大一点', '换一张图', '<b>慢一些</b>']
/**
 * Frame 75 at 30 frames a second is 2.5 seconds, which the details show as 00:02.50.
 */
const TEXT = formatMessage(NOTES.map(note => ({ annotation: { note, frame: 75, fps: 30 } })))
/**
 * The last character of the random id is replaced by the index, so the four names end in 0 to 3
 * and can't be equal.
 */
const FILES = NOTES.map((_, index) => `画面批注-${crypto.randomUUID().slice(0, -1)}${index}.json`)

/** Runs in the page: shows a user's message as the workspace does, with its line breaks collapsed. */
function showMessage({ text, files }: { text: string; files: string[] }) {
  const link = (name: string) =>
    `<a class="chat-user-query-attach-card" href="/${name}"><span class="chat-user-query-attach-card__name">${name}</span></a>`
  document.body.innerHTML = `<div class="chat-user-query-message">
    <div class="chat-bubble"><chat-user-query-display><p class="chat-user-query-body"></p></chat-user-query-display></div>
    <div class="chat-user-query-attachments-shell">${files.map(link).join('')}</div></div>`
  document.querySelector('.chat-user-query-body')!.textContent = text.replace(/\s+/g, ' ')
  // The raw text keeps its line breaks and has an upload line in front that the visible text
  // lacks, so the two differ as they may in the page.
  const message = { role: 'user', content: [{ type: 'text', text: `<upload>\n${text}` }] }
  Object.assign(document.querySelector('chat-user-query-display')!, { message })
}

async function openMessage() {
  const page = await openChatPage()
  await page.addScriptTag({ content: await bundlePageScript('summary-cards.page.ts', 'cards') })
  await page.evaluate(() => cards.installPageVideoAnnotationCards())
  await page.evaluate(showMessage, { text: `好的\n\n${TEXT}`, files: FILES })
  return page
}

test('notes show as one card, with their files in its details', async () => {
  const page = await openMessage()
  const rows = () =>
    page.locator('.orvo-video-notes__note').filter({ visible: true }).allTextContents()
  expect(await rows()).toEqual(NOTES.slice(0, 3))
  await page.getByText('展开其余 1 条').click()
  expect(await rows()).toEqual(NOTES)
  expect(await page.locator('.orvo-video-notes__additional').allTextContents()).toEqual(['好的'])
  expect(await page.locator('.chat-bubble').isVisible()).toBe(false)

  const files = page.locator('.chat-user-query-attachments-shell')
  expect(await files.isVisible()).toBe(false)
  await page.getByText('查看批注详情').click()
  await files.waitFor({ state: 'visible' })
  expect(await page.getByText('标记 4 · 00:02.50').isVisible()).toBe(true)

  await page.evaluate(() => dispatchEvent(new Event('pagehide')))
  expect(await page.locator('.chat-bubble').isVisible()).toBe(true)
  // The style element has to go too, or its rules would outlive the cards.
  expect(await page.locator('style, .orvo-video-notes').count()).toBe(0)
})

test('a message with anything else in it keeps the look of the page', async () => {
  const page = await openMessage()
  const card = page.locator('.orvo-video-notes')
  // Pairs of a place and the tag added there: an image in the text, a link that is no file card,
  // and a button among the files.
  const strangers = [
    ['.chat-user-query-body', 'img'],
    ['.chat-user-query-attachments-shell', 'a'],
    ['.chat-user-query-attachments-shell', 'button'],
  ]
  for (const stranger of strangers) {
    expect(await card.count()).toBe(1)
    await page.evaluate(([place, tag]) => {
      const added = document.createElement(tag!)
      added.id = 'stranger'
      document.querySelector(place!)!.append(added)
    }, stranger)
    expect(await card.count()).toBe(0)
    expect(await page.locator('.chat-bubble').isVisible()).toBe(true)
    // Taking the stranger out makes the message qualify again; the next round begins by checking
    // that its card is back.
    await page.evaluate(() => document.querySelector('#stranger')!.remove())
  }
})
