/** The end of the client at awkward moments: nothing that the user has typed or started is lost, and nothing is left. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openWorkspace } from './client.ts'
import { withSampleCore } from './core.ts'
import { openText, showOwnDevice, typeText } from './documents.ts'
import { devices, shareLink, systemShareArguments } from './launch-content.ts'

test('the end of the Windows session waits for a draft that is saved without a question', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const client = await workspace.start({ signedIn: true })
  await showOwnDevice(workspace, client)
  const file = path.join(workspace.stateFolder, 'workspace', 'notes.txt')
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, 'a')
  await openText(client, file)
  await typeText(client, '1')
  await client.evaluate(({ user }) => user.logOff())
  expect(await client.ended).toBe(0)
  expect(fs.readFileSync(file, 'utf8')).toBe('1a')

  const next = await workspace.start({ signedIn: true })
  next.evaluate(({ user }) => user.logOff()).catch(() => {}) // the client has no time to answer
  expect(await next.ended).toBe('SIGKILL')
})

test('what the user starts while the client quits on Windows reaches the next one', async () => {
  const workspace = await openWorkspace({ platform: 'win32', devices })
  const core = withSampleCore(workspace)
  const hurry = { 'quit:CLEANUP_LIMIT_MS': 110_000, STOP_GRACE_MS: 110_000 }
  const client = await workspace.start({ signedIn: true, hurry })
  await client.written('event=child-ready')
  const { pid } = (await core.health())!
  process.kill(pid, 'SIGSTOP') // the quit waits for it
  await client.evaluate(({ app }) => app.quit())
  await client.written('event=child-terminate')
  const launches = [[], [shareLink('一')], systemShareArguments('organize', { query: '二' })]
  const codes = launches.map(async args => (await workspace.launch(...args)).code)
  expect(await Promise.all(codes)).toEqual([0, 0, 0])
  process.kill(pid, 'SIGKILL')
  await client.written('[share-open] completed')
  await client.written('[file-attach] completed')
})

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
