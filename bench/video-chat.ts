/** What the client's scripts in the workspace page cost whenever the page changes: they look at its whole chat. */
import path from 'node:path'
import { build } from 'esbuild'
import { chromium } from 'playwright-core'
import { findChromium } from '../devshell/chromium/chromium.ts'
import type { Bench } from './harness/bench.ts'

const CHAT = path.join(import.meta.dirname, '..', 'app', 'src', 'video-workspace', 'chat')
const MESSAGES = 2000
const ROUNDS = 61

const SCRIPTS = `
  import { installPageVideoAnnotationCards } from './summary-cards.page'
  import { installPageVideoWorkbenchAdapter } from './workbench-adapter.page'
  globalThis.install = () => {
    installPageVideoWorkbenchAdapter({ open() {} }, { open() {} })
    installPageVideoAnnotationCards()
  }`

declare const install: () => void

export default async function ({ report }: Bench) {
  const { outputFiles } = await build({
    stdin: { contents: SCRIPTS, resolveDir: CHAT },
    bundle: true,
    write: false,
    minify: true,
  })
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ['--no-sandbox'],
  })
  try {
    const page = await browser.newPage()
    await page.route('**/*', route => route.fulfill({ contentType: 'text/html', body: ' ' }))
    await page.goto('https://workspace.example/chat?sid=task&session=s')
    await page.addScriptTag({ content: outputFiles[0]!.text })
    await page.evaluate(fillChat, MESSAGES)
    const { ours, bare, writes } = await page.evaluate(measureScans, ROUNDS)
    report(`looking at ${MESSAGES} messages, against reading them`, {
      ...{ ours, bare },
      limit: { ratio: 2 },
    })
    report('what it writes to the page', {
      ...{ ours: writes, bare: 0, unit: 'changes' },
      limit: { value: 0 },
    })
  } finally {
    await browser.close()
  }
}

/** Questions and answers in turn; each tenth answer links to a film. */
function fillChat(count: number) {
  const text = '把第二个镜头里的标题改成白色，再往上移一点，其他的都不用动。'
  const file = (name: string) => `<a href="https://files.example/${name}">${name}</a>`
  const question = (index: number) => `<div class="chat-user-query-message">
    <div class="chat-bubble"><chat-user-query-display><div class="chat-user-query-body">${index} ${text}</div>
    </chat-user-query-display></div><div class="chat-user-query-attachments-shell"></div></div>`
  const answer = (index: number) => `<div class="chat-text"><p>${text.repeat(3)}</p>
    <ul><li>${text}</li><li>${file(`notes-${index}.txt`)}</li></ul>
    <p>${index % 20 === 1 ? file(`film-${index}.workbench`) : text}</p></div>`
  const messages = Array.from({ length: count }, (_, index) =>
    index % 2 ? answer(index) : question(index),
  )
  document.body.innerHTML = messages.join('')
  for (const display of document.querySelectorAll('chat-user-query-display')) {
    const content = [{ type: 'text', text: display.textContent }]
    Object.assign(display, { message: { role: 'user', content } })
  }
}

/** Measures in turns, so that other work on the machine slows both alike. */
async function measureScans(rounds: number) {
  const middle = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!
  const messages = '.chat-user-query-message, .chat-text, task-files-preview-view'
  const marker = document.body.appendChild(document.createElement('p'))
  const scans: number[] = []
  const readings: number[] = []
  let writes = -rounds // the marker's own
  let length = 0
  install()
  await new Promise(resolve => setTimeout(resolve))
  const all = { subtree: true, childList: true, attributes: true, characterData: true }
  new MutationObserver(changes => {
    writes += changes.length
  }).observe(document, all)
  for (let round = 0; round < rounds; round++) {
    await new Promise(resolve => setTimeout(resolve))
    const start = performance.now()
    for (const message of document.querySelectorAll(messages)) length += message.textContent.length
    readings.push(performance.now() - start)

    marker.replaceChildren(String(length))
    const changed = performance.now()
    await null // the page's observers come first
    scans.push(performance.now() - changed)
  }
  return { ours: middle(scans), bare: middle(readings), writes }
}
