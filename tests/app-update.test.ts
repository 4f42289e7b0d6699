/** A packaged client on macOS updates itself, and one working version is left whatever happens on the way. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { buildZip } from '../app/src/lib/zip.fixture.ts'
import updates, { updateEnvironment } from '../sandbox/services/updates.ts'
import { type Client, openWorkspace, quit, until } from './client.ts'
import { TEXT_EDITOR, typeText } from './documents.ts'
import { devices } from './launch-content.ts'

const VERSION = '99.0.0'
const AT_ONCE = { RESOURCE_CHECK_DELAY_MS: 0, FIRST_APP_CHECK_MS: 0 }

async function openWithOffer() {
  const workspace = await openWorkspace({ platform: 'darwin', packaged: true, devices })
  const { root, executable, coreFolder } = workspace.installation!
  const inArchive = (file: string) => path.relative(path.dirname(root), file)
  const bundle = buildZip([
    { name: inArchive(executable), content: fs.readFileSync(executable), mode: 0o100755 },
    ...fs.readdirSync(coreFolder).map(name => ({ name: inArchive(path.join(coreFolder, name)) })),
    {
      name: 'Orvodesk.app/Contents/Resources/app/package.json',
      content: JSON.stringify({ version: VERSION }),
    },
  ])
  const offers = workspace.stateOf(updates)
  offers.offer('orvodesk', bundle, { version: VERSION })
  Object.assign(workspace.env, updateEnvironment(workspace, workspace.home), {
    DEVSHELL_SWITCHES: JSON.stringify(workspace.args), // the helper starts the client without arguments
  })
  const folder = path.join(workspace.stateFolder, 'desktop', 'app-updates', 'orvodesk')

  return {
    ...workspace,
    offers,
    folder,
    pending: () => JSON.parse(fs.readFileSync(path.join(folder, 'pending.json'), 'utf8')),
    fetches: () =>
      workspace.requests
        .filter(({ url }) => String(url).includes('/updates/'))
        .map(({ headers }) => headers.range ?? 'whole'),
  }
}

async function pageShowing(client: Client, status: string) {
  const page = await client.devicePage()
  await until(status, async () => (await page.text('#updates-status')) === status, client.ended)
  return page
}

/** Waits for the window of the new version, which the helper has started, and quits it. */
async function expectNewVersion(client: Client) {
  const pid = await until('the new version', () => {
    const newStart = client.log().split('stage=single-instance').at(-1)!
    return Number(newStart.match(/pid=(\d+).*outcome=completed/s)?.[1])
  })
  onTestFinished(() => endProcess(pid))
  await until('its window', () => /outcome=completed.*stage=window-ready/s.test(client.log()))
  expect(client.log()).toContain(`install confirmed version=${VERSION}`)
}

/** Opens a text file from the Finder, and types into it. */
async function openDraft(folder: string, client: Client) {
  const file = path.join(folder, 'draft.txt')
  fs.writeFileSync(file, 'old')
  await client.evaluate(({ app }, file) => {
    app.emit('open-file', { preventDefault() {} }, file)
  }, file)
  const editor = await client.page(TEXT_EDITOR)
  await editor.waitFor('document.documentElement.dataset.textReady')
  await typeText(client, 'new ')
  return {
    file,
    draft: {
      async answer(choice: 'save' | 'cancel') {
        const button = await editor.run<string>(
          `orvoTextEditor.load().then(({ labels }) => labels.${choice})`,
        )
        await client.evaluate(({ user }, button) => user.answerDialog({ button }), button)
      },
      asked: () =>
        until('the question', () => client.evaluate(({ user }) => user.dialogs.length > 0)),
    },
  }
}

async function endProcess(pid: number, signal = 'SIGTERM') {
  process.kill(pid, signal)
  await until('its end', () => !fs.existsSync(`/proc/${Math.abs(pid)}`))
}

test('found by the timer, continued after a crash, installed from the page, confirmed by the new version', async () => {
  const workspace = await openWithOffer()
  const { folder, offers } = workspace
  fs.mkdirSync(folder, { recursive: true })
  for (const name of ['pending.json', 'install-result.json'])
    fs.writeFileSync(path.join(folder, name), '{ damaged')

  offers.trouble = 'stall'
  const killed = await workspace.start({ signedIn: true, hurry: AT_ONCE })
  await pageShowing(killed, `正在下载 ${VERSION}`)
  const partial = path.join(folder, `Orvodesk_setup_${VERSION}.zip.partial`)
  const arrived = await until('the first bytes', () => fs.statSync(partial).size)
  killed.process.kill('SIGKILL')
  await killed.ended

  offers.trouble = null
  const client = await workspace.start({ signedIn: true })
  await (await pageShowing(client, '无更新')).click('#updates-check')
  const page = await pageShowing(client, `可以安装 ${VERSION}`)
  const { draft, file } = await openDraft(workspace.home, client)
  for (const choice of ['cancel', 'save'] as const) {
    await draft.answer(choice)
    expect(workspace.pending().state).toBe('ready')
    await page.click('#updates-install')
    if (choice === 'cancel') await draft.asked()
    await pageShowing(client, choice === 'cancel' ? `可以安装 ${VERSION}` : `正在安装 ${VERSION}`)
  }
  expect(await client.ended).toBe(0)
  expect(fs.readFileSync(file, 'utf8')).toBe('new old')
  await expectNewVersion(client)

  expect(workspace.fetches()).toEqual(['whole', `bytes=${arrived}-`])
  expect(workspace.requests.map(({ url }) => url).join()).not.toContain('ovdesktop')
  await expect.poll(() => fs.readdirSync(folder)).toEqual(['install-helper.log'])
  expect(fs.readdirSync(path.dirname(workspace.installation!.root))).toEqual(['Orvodesk.app'])
})

test('a cancelled quit installs nothing, and the next start offers the retry', async () => {
  const workspace = await openWithOffer()
  const client = await workspace.start({ signedIn: true, hurry: AT_ONCE })
  const page = await pageShowing(client, `可以安装 ${VERSION}`)
  const file = path.join(workspace.folder, `install-helper-${workspace.pending().operationId}.cjs`)
  await client.evaluate(
    ({ app }, constant) => {
      process.env.DEVSHELL_CONSTANTS = JSON.stringify([constant])
      const { quit } = app
      app.quit = () => {
        app.quit = quit // the user refuses once
      }
    },
    { file, name: 'DEFAULT_PARENT_WAIT_MS', value: 1 },
  )
  await page.click('#updates-install')
  await pageShowing(client, `正在安装 ${VERSION}`)
  await client.written('[main] show-main-window') // the helper has given up and opened the application
  expect(workspace.machine.calls('ditto')).toEqual([])
  await quit(client)

  const retry = workspace.open({ env: { DEVSHELL_DIALOG_ANSWERS: '[{"button":"立即重试"}]' } })
  expect(await retry.ended).toBe(0)
  await expectNewVersion(retry)
  expect(retry.log()).toMatch(/Orvodesk 未能完成更新\s+APP_UPDATE_PARENT_ALIVE -> 立即重试/)
  expect(retry.log().match(/stage=window-ready/g)).toHaveLength(1)
  expect(workspace.fetches()).toEqual(['whole'])
})

test('no client starts beside a working helper, and a killed helper leaves the update ready', async () => {
  const workspace = await openWithOffer()
  workspace.machine.forceAnswer('ditto', { hang: true })
  const client = await workspace.start({ signedIn: true, hurry: AT_ONCE })
  await (await pageShowing(client, `可以安装 ${VERSION}`)).click('#updates-install')
  await client.ended
  await until('the unpacking', () => workspace.machine.calls('ditto').length)

  const { code, output } = await workspace.launch()
  await endProcess(-workspace.pending().helper.pid, 'SIGKILL')
  expect(code).toBe(0)
  expect(output).toContain('startup blocked while installer helper')
  expect(output).not.toContain('stage=app-ready duration_ms')

  const restored = await workspace.start({ signedIn: true, hurry: AT_ONCE })
  await pageShowing(restored, `可以安装 ${VERSION}`)
  await restored.written('reusing downloaded installer')
  expect(workspace.fetches()).toEqual(['whole'])
})

test('a development run asks for no installer', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  Object.assign(workspace.env, updateEnvironment(workspace, workspace.home))
  const client = await workspace.start({ hurry: AT_ONCE })
  await client.written('[main] app update state=none')
  expect(workspace.requests.map(({ url }) => url).join()).not.toContain('/api/upgrade/check')
})
