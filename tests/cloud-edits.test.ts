/** A cloud task's file is edited in a local copy, with the sample page relaying to the sample gateway. */
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { buildZip } from '../app/src/lib/zip.fixture.ts'
import { partsOf } from '../office-runtime/package/archives.fixture.ts'
import { readWorkbook } from '../office-runtime/sheets/read/workbook.ts'
import { SAMPLE_SESSION } from '../sandbox/artifact-store.ts'
import { loginOf, OTHER_USER, SAMPLE_DEVICES, SAMPLE_USER } from '../sandbox/samples.ts'
import cloudGateway from '../sandbox/services/cloud-gateway.ts'
import {
  type Client,
  hurry,
  openWorkspace,
  quit,
  shareClient,
  until,
  type Workspace,
} from './client.ts'
import { withSampleCore } from './core.ts'
import {
  composeText,
  importLogin,
  prepareRestart,
  TEXT_EDITOR,
  typeText,
  withOfficeRuntime,
} from './documents.ts'
import { BINDING, setLogin } from './login.ts'
import { selectCells, userOf as typistOf } from './office.ts'
import { sample } from './office-samples.ts'

const never = () => new Promise<never>(() => {})

/** Uses the sample page's buttons as a user does. */
async function userOf(workspace: Workspace, client: Client) {
  const page = await client.devicePage()
  const editor = () => client.page(TEXT_EDITOR)
  const choose = (artifactId: number) =>
    page.run(`sample.cloud.artifactId = ${artifactId}; sample.showsMarkdownSource = true`)
  const text = async () => (await editor()).run<string>(`document.querySelector('#editor').value`)

  /** Returns what the page then says, be it a result or an error code. */
  async function press(button: string) {
    await page.click(`#cloud-${button}`)
    return page.waitFor(`document.querySelector('#cloud output').textContent ||
      (document.querySelector('#cloud-state').textContent === '已打开' &&
        document.querySelector('#cloud-result').textContent)`)
  }

  return {
    page,
    choose,
    press,
    text,
    cloud: workspace.stateOf(cloudGateway).artifacts,
    async open(artifactId: number) {
      await choose(artifactId)
      return [await press('open'), await text()]
    },
    /** Returns the draft. Nothing saves it by itself. */
    async type(more: string) {
      await (await editor()).run(
        `{ const on = document.querySelector('#auto-save'); if (on.checked) on.click() }`,
      )
      await typeText(client, more)
      return text()
    },
  }
}

const copiesIn = ({ userData }: Workspace, pattern: string) =>
  fs.globSync(path.join(userData, 'cloud-artifact-edits', '*', pattern))

describe('on Windows', async () => {
  const { workspace, client } = await shareClient({
    platform: 'win32',
    packaged: true,
    signedIn: true,
    args: ['--lang=en-US'],
    prepare: withOfficeRuntime,
  })
  const { choose, cloud, open, page, press, text, type } = await userOf(workspace, client)
  const inCloud = (id: number) => `${cloud.files.get(id)!.content}`
  const openCopy = (artifactId: number) =>
    page.run<{ resourceId?: string; error?: { code: string } }>(
      `orvoDesktopCloudArtifactEdit.open(${JSON.stringify({ sessionId: SAMPLE_SESSION, artifactId })})`,
    )

  /** A click by script alone, as by a page that syncs by itself, leaves the keyboard where it is. */
  async function pressSync() {
    await client.evaluate(({ mainWindow }) => mainWindow().webContents.focus())
    return press('sync')
  }

  async function leaveBy(leave: () => Promise<unknown>) {
    await leave()
    await until('the editor to close', () =>
      client.evaluate(({ findFrame }, address) => !findFrame(address), TEXT_EDITOR),
    )
  }

  test("a file is edited and synced; a conflict is overwritten, or gives way to the cloud's version", async () => {
    cloud.put(2, 'plan.md', 'one')
    expect(await open(2)).toEqual(['已下载', 'one'])
    const first = await type('a')
    expect([await press('check'), await press('sync'), inCloud(2)]).toEqual([
      ...['未同步', '已同步', first],
    ])

    const second = await type('b')
    cloud.put(2, 'plan.md', 'by the task')
    expect([await press('sync'), inCloud(2)]).toEqual(['ARTIFACT_VERSION_CONFLICT', 'by the task'])
    expect([await press('check'), await press('overwrite'), inCloud(2)]).toEqual([
      ...['有冲突', '已同步', second],
    ])

    await type('c')
    cloud.put(2, 'plan.md', 'by the task again')
    expect([await press('check'), await press('use'), await text()]).toEqual([
      ...['有冲突', '已使用云端版本', 'by the task again'],
    ])
    expect(await press('check')).toBe('已是最新')
  })

  test.each([
    ['is looked up', 12, 'inspect'],
    ['downloads', 14, 'downloadChunk'],
  ])(
    'words typed while the cloud version %s are not given up with the older ones',
    async (_, id, method) => {
      cloud.put(id, 'plan.md', 'one')
      await open(id)
      await type('old')
      cloud.put(id, 'plan.md', 'by the task')
      expect(await press('check')).toBe('有冲突')
      const reached = Promise.withResolvers<void>()
      const goOn = Promise.withResolvers<void>()
      cloud.interfere[method] = async proceed => {
        reached.resolve()
        await goOn.promise
        return proceed()
      }
      await composeText(client, 'ni')
      const answer = press('use')
      await reached.promise
      const draft = await type('later')
      goOn.resolve()
      expect([await answer, await text()]).toEqual(['ARTIFACT_VERSION_CONFLICT', draft])
      cloud.interfere = {}
      expect([await press('check'), await press('use'), await text()]).toEqual([
        ...['有冲突', '已使用云端版本', 'by the task'],
      ])
    },
  )

  test('a document that is open in two editors is unsaved, and synced, in both', async () => {
    cloud.put(13, 'plan.md', 'one')
    await choose(13)
    await page.run('sample.showsMarkdownSource = false')
    await press('open')
    const { viewId } = await page.run<{ viewId: string }>(`orvoDesktopOfficePreview.open({
      resourceId: sample.cloud.resourceId, kind: 'text', mode: 'edit', surface: 'preview-modal', theme: 'light',
      bounds: { x: 0, y: 48, width: 400, height: 400 },
    })`)
    const draft = await type('in the source')
    expect([await press('check'), await press('sync'), inCloud(13)]).toEqual([
      ...['未同步', '已同步', draft],
    ])
    await leaveBy(() => page.run(`orvoDesktopOfficePreview.close('${viewId}')`))
  })

  test('a commit whose answer is lost is settled by a question, not by a second upload', async () => {
    cloud.put(3, 'lost.md', 'one')
    await open(3)
    const draft = await type('a')
    await hurry(client, { GATEWAY_JOB_LIMIT_MS: 300 })
    cloud.interfere = { uploadCommit: proceed => proceed() && never(), operation: never }
    expect(await press('sync')).toBe('GATEWAY_TIMEOUT')
    await until('the commit', () => inCloud(3) === draft)
    cloud.interfere = {}
    await hurry(client, { GATEWAY_JOB_LIMIT_MS: 600_000 })
    expect([await press('sync'), cloud.files.get(3)!.revision]).toEqual(['已同步', 2])
  })

  test('only a true office file becomes a copy, and the page never learns where that lies', async () => {
    const document = buildZip([{ name: 'word/document.xml', content: '<w/>' }])
    cloud.put(4, 'true.docx', document)
    cloud.put(5, 'other.xlsx', document)
    cloud.put(6, 'cut.docx', document.subarray(0, 60))
    const [{ resourceId }, ...refused] = [await openCopy(4), await openCopy(5), await openCopy(6)]
    expect(refused.map(({ error }) => error?.code)).toEqual(Array(2).fill('INVALID_OFFICE_FILE'))
    const copies = copiesIn(workspace, '*.{docx,xlsx}')
    expect(copies.map(file => path.basename(file))).toEqual(['true.docx'])

    fs.rmSync(copies[0]!)
    expect(
      await page.run(`orvoDesktopCloudArtifactEdit.status({ resourceId: '${resourceId}' })`),
    ).toEqual({ succ: false, error: { code: 'ENOENT' } })
  })

  test('edits of a file that its task has emptied can be kept at another place', async () => {
    cloud.put(10, 'plan.md', 'one')
    await open(10)
    const draft = await type('a')
    cloud.put(10, 'plan.md', '')
    const syncAndKeepAt = async (kept: string) => {
      await client.evaluate(({ user }, kept) => {
        user.dialogs.length = 0
        user.answerDialog({ button: 'Save a copy' })
        user.answerDialog({ paths: [kept] })
      }, kept)
      expect(await press('sync')).toBe('ARTIFACT_VERSION_CONFLICT')
      return client.evaluate(({ user }) => user.dialogs.map(({ message }) => message))
    }
    const kept = path.join(workspace.home, 'kept.md')
    const told = await syncAndKeepAt(path.join(workspace.home, 'missing', 'kept.md'))
    expect(told).toEqual([expect.anything(), undefined, 'Save failed. Your changes are kept.'])
    expect([await syncAndKeepAt(kept), fs.readFileSync(kept, 'utf8')]).toMatchObject([
      { length: 2 },
      draft,
    ])
  })

  test('after the page has changed its address, a newer version replaces a file, but not under a draft', async () => {
    const moveOn = () => page.run(`history.pushState({}, '', '?' + history.length)`)
    cloud.put(11, 'notes.md', 'one')
    await open(11)
    cloud.put(11, 'notes.md', 'two')
    await moveOn()
    expect(await open(11)).toEqual(['已下载', 'two'])
    const draft = await type('a')
    cloud.put(11, 'notes.md', 'three')
    await moveOn()
    expect(await open(11)).toEqual(['已恢复', draft])
  })

  test('a Word file is edited in its own editor, and synced with the unsaved draft', async () => {
    cloud.put(9, 'report.docx', sample('docx'))
    await choose(9)
    expect([await press('open'), await press('check')]).toEqual(['已下载', '已是最新'])
    const editor = await client.page(/modules\/docs/)
    await editor.run(`__aidocs.editor.chain().focus('end').insertContent('云端').run()`)
    expect([await press('check'), await press('sync')]).toEqual(['未同步', '已同步'])
    const parts = await partsOf(cloud.files.get(9)!.content!)
    expect(String(parts['word/document.xml'])).toContain('云端')
  })

  test('a renewed login and the page itself do not end what is being typed, and a pressed sync takes what is there then', async () => {
    await leaveBy(() => setLogin(client, loginOf(SAMPLE_USER)))
    cloud.put(8, 'sales.xlsx', sample('xlsx'))
    await choose(8)
    await press('open')
    const sheet = { editor: await client.page(/modules\/sheets/), ...typistOf(client) }
    await sheet.editor.click('input[type=checkbox]')
    await selectCells(sheet, 'A3')
    await sheet.type('one')
    await sheet.press('Enter')
    await selectCells(sheet, 'B3')
    for (const digit of '1234567890') {
      await sheet.type(digit)
      await setLogin(client, { T: `sample-T-${digit}` })
    }

    await client.evaluate(() => {
      const { promises } = process.getBuiltinModule('node:fs')
      const { open } = promises
      promises.open = async (file, ...rest) => {
        if (!`${file}`.includes('.orvo-txt-')) return open(file, ...rest)
        console.log('the save begins')
        await new Promise<void>(resolve => process.once('SIGUSR2', resolve))
        promises.open = open
        return open(file, ...rest)
      }
    })
    await sheet.editor.run(`void dispatchEvent(new Event('blur'))`) // begins an auto-save
    await client.written('the save begins')
    const answer = pressSync()
    const cell = await sheet.editor.waitFor(`
      document.querySelector('.status').textContent === 'Saving…' ? orvoOfficeReadSelection()?.a1 : 'too late'`)
    expect(cell).toBe('B4')
    await sheet.type('later')
    client.process.kill('SIGUSR2')
    expect(await answer).toBe('已同步')
    const { sheets } = await readWorkbook(new Uint8Array(cloud.files.get(8)!.content!))
    const columnB = [2, 3].map(row => sheets[0]!.cellData[row]?.[1]?.v)
    expect(columnB).toEqual([1234567890, '华南'])

    expect(await press('sync')).toBe('已同步')
    await sheet.type(' on')
    expect(await pressSync()).toBe('已同步')
    const synced = await readWorkbook(new Uint8Array(cloud.files.get(8)!.content!))
    expect(synced.sheets[0]!.cellData[3]?.[1]?.v).toBe('later on')
  })

  test('a sync takes the cell that is being typed once the user has pressed anything outside of the workbook', async () => {
    const sheet = { editor: await client.page(/modules\/sheets/), ...typistOf(client) }
    const turnAway = () => client.evaluate(({ user }) => user.turnToOtherProgram())
    const clickOnTop = (selector: string) =>
      client.evaluate(async ({ mainWindow, user }, selector) => {
        const top = mainWindow().contentView.children.findLast(view => view.getVisible())
        const { mainFrame } = (top as Electron.WebContentsView).webContents
        // A page that has only just appeared may not be painted yet, or still be laid out for its old size.
        await mainFrame.executeJavaScript(`new Promise(done => {
          const { width, height } = ${JSON.stringify(top!.getBounds())}
          const isLaidOut = () => innerWidth === width && innerHeight === height
          const look = () => requestAnimationFrame(() => requestAnimationFrame(isLaidOut() ? done : look))
          look() })`)
        await user.click(await user.find(mainFrame, selector))
      }, selector)
    const ask = (visible: boolean) => {
      const texts = { title: 'Sync?', content: '', confirmText: 'Yes', cancelText: 'No' }
      const question = { type: 'cloud-artifact-confirm', ...texts, closeLabel: 'Close', visible }
      return page.run(`orvoDesktopOfficePreview.setModal(${JSON.stringify(question)})`)
    }
    const acts = {
      'turns to another program': turnAway,
      'is asked': () => ask(true),
      async answers() {
        await ask(true)
        await clickOnTop('#confirm')
      },
      async 'uses a menu above the workbook'() {
        await page.click('#overlay-show')
        await page.waitFor(`document.querySelector('#overlay-state').textContent === '已显示'`)
        await clickOnTop('button')
        // On a busy machine a menu that has only just appeared can miss the click, and would lie above all that follows.
        const isClosed = `document.querySelector('#overlay-state').textContent === '已隐藏'`
        await vi.waitUntil(() => page.run(isClosed), 5000).catch(() => clickOnTop('button'))
      },
      async 'clicks in the page, and turns to another program'() {
        await client.evaluate(async ({ findFrame, user }) => {
          const frame = findFrame(/^https:\/\/\w+\.work/)!
          await user.click(await user.find(frame, '#cloud h2'))
        })
        await turnAway()
      },
    }
    const synced: Record<string, unknown> = {}
    for (const [index, [name, act]] of Object.entries(acts).entries()) {
      await selectCells(sheet, `K${index + 1}`)
      await client.evaluate(({ user }) => user.type('4711'))
      await act()
      expect(await press('sync')).toBe('已同步')
      const { sheets } = await readWorkbook(new Uint8Array(cloud.files.get(8)!.content!))
      synced[name] = sheets[0]!.cellData[index]?.[10]?.v
      await ask(false)
      await client.evaluate(({ mainWindow }) => mainWindow().focus())
      await sheet.press('Escape')
    }
    expect(synced).toEqual({
      'turns to another program': undefined,
      'is asked': undefined,
      answers: 4711,
      'uses a menu above the workbook': 4711,
      'clicks in the page, and turns to another program': 4711,
    })
  })

  test('a task switch, a closed tab, another login and a sign-out each keep the draft', async () => {
    await leaveBy(() => page.click('#cloud-close'))
    cloud.put(7, 'draft.md', 'one')
    await open(7)

    await client.evaluate(({ user }) => user.answerDialog({ button: 'Save' }))
    for (const leave of [
      () => page.click('#cloud-switch'),
      () => page.click('#cloud-close'),
      () => setLogin(client, loginOf(OTHER_USER)),
    ]) {
      const draft = await type('a')
      await leaveBy(leave)
      await setLogin(client, loginOf(SAMPLE_USER))
      expect(await open(7)).toEqual(['已恢复', draft])
    }

    const draft = await type('b')
    await leaveBy(async () => (await client.page()).command('ClearOrvoDeskAuthCookies'))
    expect(await openCopy(7)).toMatchObject({ error: { code: 'FORBIDDEN' } })
    expect(fs.readFileSync(copiesIn(workspace, 'draft.md')[0]!, 'utf8')).toBe(draft)
  })
})

test('on macOS, a kill during download or upload and a quit lose nothing, and nothing is uploaded twice', async () => {
  const workspace = await openWorkspace({ platform: 'darwin', packaged: true })
  withOfficeRuntime(workspace)
  const cloud = workspace.stateOf(cloudGateway).artifacts
  cloud.files.clear()
  cloud.put(1, 'plan.md', 'one')
  let client = await workspace.start({ signedIn: true })
  let user = await userOf(workspace, client)

  /** Kills the client when the gateway has done the call, but hasn't answered yet. */
  async function killAt(method: string, button: string) {
    const reached = Promise.withResolvers<unknown>()
    cloud.interfere[method] = proceed => {
      reached.resolve(proceed())
      return never()
    }
    await user.page.click(`#cloud-${button}`)
    await reached.promise
    client.process.kill('SIGKILL')
    await client.ended
    cloud.interfere = {}
    client = await workspace.start({ signedIn: true })
    user = await userOf(workspace, client)
  }

  await killAt('downloadChunk', 'open')
  expect(copiesIn(workspace, '.download-*')).toHaveLength(1)
  expect(await user.open(1)).toEqual(['已下载', 'one'])

  const draft = await user.type('a')
  await killAt('uploadChunk', 'sync')
  expect([await user.open(1), await user.press('check')]).toEqual([['已恢复', draft], '未同步'])
  await killAt('uploadCommit', 'sync')
  expect([await user.open(1), await user.press('check')]).toEqual([['已恢复', draft], '已是最新'])
  expect(cloud.files.get(1)).toMatchObject({ content: Buffer.from(draft), revision: 2 })

  const lastDraft = await user.type('b')
  await quitWithFullDisk(client)
  expect(await quit(client)).toBe(0)
  expect(fs.readFileSync(copiesIn(workspace, 'plan.md')[0]!, 'utf8')).toBe(lastDraft)
})

/** The user has closed the window, so the question brings it back. He returns to the editor. */
async function quitWithFullDisk(client: Client) {
  const asked = await client.evaluate(async ({ app, mainWindow, user }) => {
    const { promises } = process.getBuiltinModule('node:fs')
    const { open } = promises
    promises.open = async (file, ...rest) => {
      if (`${file}`.includes('.orvo-')) throw Object.assign(new Error('full'), { code: 'ENOSPC' })
      return open(file, ...rest)
    }
    mainWindow().close()
    user.dialogs.length = 0
    app.quit()
    while (!user.dialogs.length) await new Promise(resolve => setTimeout(resolve, 10))
    promises.open = open
    return { ...user.dialogs[0], isVisible: mainWindow().isVisible() }
  })
  expect(asked).toMatchObject({
    title: '本机文件尚未保存',
    windowId: expect.any(Number),
    isVisible: true,
  })
}

test('on macOS, an imported login and a restart save the draft, and the next start finds it', async () => {
  // Only an unpackaged client takes the sample caller's logins.
  const workspace = await openWorkspace({ platform: 'darwin', binding: BINDING })
  withSampleCore(workspace)
  workspace.stateOf(cloudGateway).artifacts.put(2, 'plan.md', 'one')
  /** A bound computer starts on its own device's page. */
  async function startOnCloudDevice() {
    const client = await workspace.start({ signedIn: true })
    await client.devicePage()
    await setLogin(client, loginOf(SAMPLE_USER)) // the first cookies name no account
    await client.show(SAMPLE_DEVICES[0]!.url)
    return client
  }
  const client = await startOnCloudDevice()
  let user = await userOf(workspace, client)
  await user.open(2)

  const first = await user.type('a')
  expect(await importLogin(workspace, client)).toBe(true)
  user = await userOf(workspace, client)
  expect(await user.open(2)).toEqual(['已恢复', first])

  const second = await user.type('b')
  const restart = await prepareRestart(client)
  await restart.request()
  expect([await client.ended, restart.isRelaunching()]).toEqual([0, true])
  user = await userOf(workspace, await startOnCloudDevice())
  expect(await user.open(2)).toEqual(['已恢复', second])
})
