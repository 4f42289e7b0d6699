import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, test } from 'vitest'
import type { Client } from '../driver.ts'
import { createHome, startScript } from '../fixture.ts'

const LOG_LIFE = `
  for (const name of ['ready', 'before-quit', 'will-quit', 'quit']) app.on(name, () => log(name))`

const linesOf = (output: string) => output.trim().split('\n')

test('is ready after the main script, and goes through a quit in order', async () => {
  const client = startScript(`${LOG_LIFE}; log('script', app.isReady())`)
  await client.written('ready')
  client.process.kill('SIGTERM')
  expect(await client.ended).toBe(0)
  expect(linesOf(client.output())).toEqual([
    'script false',
    'ready',
    'before-quit',
    'will-quit',
    'quit',
  ])
})

test('a quit in the main script neither stops the script nor the start-up', async () => {
  const client = startScript(`${LOG_LIFE}; app.quit(); log('script goes on')`)
  expect(await client.ended).toBe(0)
  expect(linesOf(client.output())).toEqual([
    'before-quit',
    'will-quit',
    'quit',
    'script goes on',
    'ready',
  ])
})

describe('a quit is only a request', () => {
  test.each([
    ['a listener at its start', `app.once('before-quit', event => event.preventDefault())`],
    ['a listener at its end', `app.once('will-quit', event => event.preventDefault())`],
    [
      'a window',
      `app.whenReady().then(() => new electron.BrowserWindow({ show: false })
        .once('close', event => event.preventDefault()))`,
    ],
  ])('that %s can refuse', async (_who, refusal) => {
    const client = startScript(`${LOG_LIFE}; ${refusal}`)
    await client.written('ready')
    await client.evaluate(({ app }) => app.quit())
    expect(await client.evaluate(({ app }) => app.isReady())).toBe(true)
    await client.evaluate(({ app }) => app.quit())
    expect(await client.ended).toBe(0)
    expect(linesOf(client.output()).filter(line => line === 'before-quit')).toHaveLength(2)
  })
})

test('signals end a client that does not want to quit, but after an answer it may ask again', async () => {
  const client = startScript(
    `app.on('before-quit', async event => {
      event.preventDefault()
      log('asks')
      log('cancelled', (await electron.dialog.showMessageBox({ message: 'Quit?' })).response)
    })`,
  )
  await browserOf(client)
  await client.evaluate(({ user }) => {
    const { promise, resolve } = Promise.withResolvers<object>()
    Object.assign(globalThis, { answer: resolve })
    user.answerDialog(promise)
    user.answerDialog(new Promise(() => {}))
  })
  for (const _impatience of [1, 2]) client.process.kill('SIGINT')
  await client.written('asks')
  await client.evaluate(`() => answer({})`)
  await client.written('cancelled')
  const impatience = setInterval(() => client.process.kill('SIGINT'), 100)
  expect(await client.ended).toBe(130)
  clearInterval(impatience)
  expect(client.output().match(/asks/g)).toHaveLength(2)
})

test('starts anew after its end, and the driver goes on with the new program', async () => {
  const client = startScript(`log('arguments', ...process.argv.slice(2))`)
  const first = await client.evaluate(({ app }) => {
    app.relaunch({ args: [process.argv[1]!, 'again'] })
    app.exit(3)
    return process.pid
  })
  await client.written('arguments again')
  expect(await client.evaluate(() => process.pid)).not.toBe(first)
})

test('neither the client nor its browser lives on alone', async () => {
  const home = createHome()
  const first = startScript('', { home })
  const browser = await browserOf(first)
  first.process.kill('SIGKILL')
  await expect.poll(() => commandLineOf(browser)).toBe('')

  const second = startScript('', { home })
  process.kill(await browserOf(second))
  expect(await second.ended).toBe(1)
})

test('a browser that hangs up ends, and the client with it', async () => {
  const home = createHome()
  const browser = path.join(home, 'browser')
  fs.writeFileSync(browser, '#!/bin/sh\nexec 4>&-\nexec sleep 300', { mode: 0o755 })
  const client = startScript('app.whenReady()', { home, env: { ORVODESK_CHROMIUM: browser } })
  expect(await client.ended).toBe(1)
})

test('a missing member of Electron throws when it is used, and not before', async () => {
  const client = startScript('const { safeStorage, nativeTheme } = electron')
  const use = client.evaluate(({ safeStorage }) => safeStorage.isEncryptionAvailable())
  await expect(use).rejects.toThrow('not available in devshell: safeStorage.isEncryptionAvailable')
  const ask = client.evaluate(({ app }) => app.getGPUInfo('basic'))
  await expect(ask).rejects.toThrow('not available in devshell: app.getGPUInfo')
})

/** The process that the client has started; it runs then. */
async function browserOf(client: Client): Promise<number> {
  await client.evaluate(({ session }) => session.defaultSession.cookies.get({}))
  const { pid } = client.process
  const children = fs.readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ')
  return Number(children.find(child => commandLineOf(child).includes('--remote-debugging-pipe')))
}

/** Empty once the process has ended. */
function commandLineOf(pid: number | string): string {
  const file = `/proc/${pid}/cmdline`
  return fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : ''
}
