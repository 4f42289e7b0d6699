/** The end of the client at awkward moments: nothing that the user has typed or started is lost, and nothing is left. */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, test } from 'vitest'
import { openWorkspace } from './client.ts'
import { withSampleCore } from './core.ts'
import { openText, showOwnDevice, TEXT_EDITOR, typeText } from './documents.ts'
import { devices, shareLink, systemShareArguments } from './launch-content.ts'
import { writeArtifact } from './previews.ts'

test('the end of the Windows session waits for a draft that is saved without a question', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const client = await workspace.start({ signedIn: true })
  await showOwnDevice(workspace, client)
  const file = path.join(workspace.stateFolder, 'workspace', 'notes.txt')
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, 'a')
  await openText(client, file)
  await typeText(client, '1')
  await client.evaluate(({ BrowserWindow, user }) => {
    for (const window of BrowserWindow.getAllWindows()) window.hide()
    user.logOff()
  })
  expect(await client.ended).toBe(0)
  expect(fs.readFileSync(file, 'utf8')).toBe('1a')

  const next = await workspace.start({ signedIn: true })
  next.evaluate(({ user }) => user.logOff()).catch(() => {}) // the client has no time to answer
  expect(await next.ended).toBe('SIGKILL')
})

test('a text that the user has discarded is not saved when the Windows session ends at his next question', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const client = await workspace.start({ signedIn: true })
  await showOwnDevice(workspace, client)
  const files = ['one.txt', 'two.txt'].map(name => writeArtifact(workspace, name, 'a'))
  for (const file of files) await openText(client, file)
  await client.evaluate(async ({ app, user, webContents }, address) => {
    const editors = webContents.getAllWebContents().filter(page => address.test(page.getURL()))
    for (const editor of editors) await editor.insertText('1')
    user.answerDialog({ button: 'Discard' })
    user.answerDialog(new Promise(() => {}))
    app.quit()
  }, TEXT_EDITOR)
  await expect.poll(() => client.evaluate(({ user }) => user.dialogs.length)).toBe(2)
  await client.evaluate(({ user }) => user.logOff())
  const read = () => files.map(file => fs.readFileSync(file, 'utf8')).sort()
  await expect.poll(read).toEqual(['1a', 'a'])
})

test('what the user starts while the client quits on Windows reaches the next one', async () => {
  const workspace = await openWorkspace({ platform: 'win32', devices })
  const core = withSampleCore(workspace)
  const hurry = { 'quit:CLEANUP_LIMIT_MS': 110_000, STOP_GRACE_MS: 110_000 }
  const client = await workspace.start({ signedIn: true, hurry })
  await client.written('event=child-ready')
  const { pid } = (await core.health())!
  process.kill(pid, 'SIGSTOP') // the quit must wait for the core
  await client.evaluate(({ app }) => app.quit())
  await client.written('event=child-terminate')
  const launches = [[], [shareLink('一')], systemShareArguments('organize', { query: '二' })]
  const codes = launches.map(async args => (await workspace.launch(...args)).code)
  expect(await Promise.all(codes)).toEqual([0, 0, 0])
  process.kill(pid, 'SIGKILL')
  await client.written('[share-open] completed')
  await client.written('[file-attach] completed')
})

describe.each(['win32', 'darwin'] as const)(
  'a write that hangs in the system, on %s,',
  platform => {
    async function startHolding(name: string) {
      const workspace = await openWorkspace({ platform, devices })
      const client = await workspace.start({
        signedIn: true,
        hurry: { 'quit:CLEANUP_LIMIT_MS': 500, 'document-file:ANSWER_LIMIT_MS': 500 },
      })
      const pipe = path.join(workspace.home, 'pipe')
      execFileSync('mkfifo', [pipe])
      await client.evaluate(
        (_electron, { pipe, name }) => {
          const { promises } = process.getBuiltinModule('node:fs')
          const { open } = promises
          promises.open = (file, ...rest) =>
            `${file}`.includes(name) ? open(pipe, 'w') : open(file, ...rest)
        },
        { pipe, name },
      )
      return { workspace, client, pipe }
    }

    /** The ball can't be closed until its settings are written. */
    async function startHanging() {
      const { workspace, client, pipe } = await startHolding('floating-ball.json')
      const page = await client.devicePage()
      await page.click('#ball-context')
      await client.written('surface=ball stage=ready-to-show')
      await page.click('#ball-off')
      await client.written('persist stage=queue outcome=start')
      return { workspace, client, pipe }
    }

    test('keeps neither the quit nor the next start', async () => {
      const { workspace, client, pipe } = await startHanging()
      await client.evaluate(({ app }) => app.quit())
      await client.written('forcing quit')
      await workspace.start({ signedIn: true })
      fs.closeSync(fs.openSync(pipe, 'r'))
      expect(await client.ended).toBe(0)
    })

    test('leaves the user the choice to quit without the document', async () => {
      const { workspace, client, pipe } = await startHolding('.orvo-txt-')
      await showOwnDevice(workspace, client)
      const file = path.join(workspace.stateFolder, 'workspace', 'notes.txt')
      fs.mkdirSync(path.dirname(file), { recursive: true })
      fs.writeFileSync(file, 'a')
      await openText(client, file)
      await typeText(client, '1')
      const told = () =>
        client.evaluate(({ user }) =>
          user.dialogs.map(({ message, detail }) => `${message} ${detail}`),
        )
      await client.evaluate(({ app, user }) => {
        user.answerDialog({ button: 'Save' })
        app.quit()
      })
      await expect
        .poll(told)
        .toEqual(['Save text changes? notes.txt', 'Save failed. Your changes are kept. notes.txt'])
      await client.evaluate(({ app, user }) => {
        user.answerDialog({ button: 'Discard' })
        setInterval(app.quit, 100) // the first quit may not have been given up yet
        app.once('quit', () => console.log('it quits'))
      })
      await client.written('it quits')
      await workspace.start({ signedIn: true })
      fs.closeSync(fs.openSync(pipe, 'r'))
      expect([await client.ended, fs.readFileSync(file, 'utf8')]).toEqual([0, 'a'])
    })

    test('does not keep the client from starting anew', async () => {
      const { client } = await startHanging()
      await client.evaluate(({ load, mainWindow }) =>
        load<typeof import('../app/src/offline-page/recovery.ts')>(
          'src/offline-page/recovery',
        ).showRecoveryPage(mainWindow(), 'https://a.test/'),
      )
      const recovery = await client.page(/recovery\.html/)
      await recovery.run('void setTimeout(() => recoveryPage.restart())')
      await client.written('stage=window-ready', 2)
    })
  },
)

test.for([
  ['darwin', '[start-on-boot] bridge=', /\[bridge\]/],
  ['win32', '[start-on-boot] bridge=', /\[bridge\]/],
  ['darwin', '[bridge]', /createWindow/],
] as const)(
  'a quit in the first moments of a start on %s, at "%s", builds and leaves nothing more',
  async ([platform, moment, later]) => {
    const workspace = await openWorkspace({ platform })
    withSampleCore(workspace)
    const script = path.join(workspace.home, 'quit-at-moment.cjs')
    fs.writeFileSync(script, `(${quitWhenWritten})(${JSON.stringify(moment)}, require)`)
    const env = { NODE_OPTIONS: `--require ${script}` }
    const client = workspace.open({ signedIn: true, env })
    expect(await client.ended).toBe(0)
    expect(client.output()).not.toMatch(later)
    expect(fs.globSync('runtime/*.json', { cwd: workspace.stateFolder })).toEqual([])
  },
)

/** From within, since a signal could come too late on a busy machine. */
function quitWhenWritten(moment: string, load: NodeJS.Require) {
  const write = process.stdout.write.bind(process.stdout) as (...args: unknown[]) => boolean
  process.stdout.write = (...args: unknown[]) => {
    if (`${args[0]}`.includes(moment)) {
      const { app }: typeof import('electron') = load('electron')
      app.quit()
    }
    return write(...args)
  }
}
