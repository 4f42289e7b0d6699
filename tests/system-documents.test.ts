/** Documents that the system opens with the client: while it runs, at its start, and without a login. */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, test } from 'vitest'
import { FORMATS } from '../app/src/documents/formats.ts'
import { loginOf, SAMPLE_USER } from '../sandbox/samples.ts'
import { type Client, openWorkspace, type Page, quit, shareClient, until } from './client.ts'
import { withSampleCore } from './core.ts'
import {
  importLogin,
  prepareRestart,
  TEXT_EDITOR,
  typeText,
  withOfficeRuntime,
} from './documents.ts'
import { devices, sampleFile, takeReceived } from './launch-content.ts'
import { BINDING, encryptFor } from './login.ts'

const OPEN = ['--launch-intent=document-open', '--']
const ENTRY_PAGE = 'https://desktop.orvodesk.test/chat?vm_target=elec'
const FORBIDDEN = { succ: false, error: { code: 'FORBIDDEN' } }
const ENGLISH = '--lang=en-US'
const [SAVE, CANCEL] = [{ button: 'Save' }, { button: 'Cancel' }]

const openInFinder = (client: Client, files: string[]) =>
  client.evaluate(({ app }, files) => {
    for (const file of files) app.emit('open-file', { preventDefault() {} }, file)
  }, files)

const answerNext = (client: Client, answer: { button: string }) =>
  client.evaluate(({ user }, answer) => user.answerDialog(answer), answer)

/** Waits for the document's editor, and returns its text. */
async function shownText(client: Client, page: Page, name: string) {
  await page.waitFor(
    name =>
      document.querySelector('#opened-name')?.textContent === name &&
      document.querySelector('#opened-state')?.textContent === '已打开',
    name,
  )
  return draftOf(client)
}

const draftOf = async (client: Client) =>
  (await client.page(TEXT_EDITOR)).run<string>(`document.querySelector('#editor').value`)

async function typeDraft(client: Client, text: string) {
  await (await client.page(TEXT_EDITOR)).run(
    `{ const on = document.querySelector('#auto-save'); if (on.checked) on.click() }`,
  )
  await typeText(client, text)
  return draftOf(client)
}

describe('on macOS, signed in', async () => {
  const { workspace, client } = await shareClient({
    platform: 'darwin',
    packaged: true,
    signedIn: true,
    args: [ENGLISH],
    devices,
    prepare: withOfficeRuntime,
  })
  const page = await client.devicePage()
  const write = (name: string, text: string) => sampleFile(path.join(workspace.home, name), text)
  // biome-ignore lint/suspicious/noExplicitAny: each method has an answer of its own
  const ask = (method: string, ...args: unknown[]): Promise<any> =>
    page.run(`orvoDocumentOpen.${method}(...${JSON.stringify(args)})`)

  test('of files opened together the document shows, the rest is attached, and the page learns no path', async () => {
    const [notes, archive] = [write('notes.txt', 'first'), write('more.zip', 'PK')]
    await openInFinder(client, [notes.path, archive.path, path.join(workspace.home, 'gone.pdf')])
    expect(await shownText(client, page, 'notes.txt')).toBe('first')
    expect(await page.text('#opened-errors')).toBe('gone.pdf（FILE_UNAVAILABLE）')
    expect(await takeReceived(page, 1)).toMatchObject([{ files: [{ name: 'more.zip' }] }])

    const draft = await typeDraft(client, 'typed ')
    await page.click('#opened-switch')
    await page.waitFor(`sample.opened.analytics.some(({ arrt }) => arrt === 'file_save_result')`)
    expect(fs.readFileSync(notes.path, 'utf8')).toBe(draft)
    const seen = await page.run<{ analytics: Record<string, string>[] }>('sample.opened')
    const ofText = seen.analytics.filter(({ file_type }) => file_type === 'txt')
    expect(ofText.map(({ arrt }) => arrt).sort()).toEqual([
      ...['file_edit_start', 'file_open_result', 'file_open_start'],
      ...['file_parse_result', 'file_parse_start', 'file_save_result'],
    ])
    expect(JSON.stringify(seen)).not.toContain(workspace.home)
  })

  test('a document that the system opens again while the user types in it stays open', async () => {
    const [own, other] = [write('own.txt', 'text'), write('other.txt', 'other')]
    await openInFinder(client, [own.path])
    await shownText(client, page, 'own.txt')
    await typeDraft(client, 'typed ')
    const deliveries = await page.run<number>('sample.opened.deliveries.length')
    await openInFinder(client, [own.path])
    await page.waitFor(`sample.opened.deliveries.length > ${deliveries}`)
    await openInFinder(client, [other.path])
    expect(await shownText(client, page, 'other.txt')).toBe('other')
    const [typedIn, last] = (await ask('state')).files.slice(-2)
    await client.written(last.fileId) // lines reach the log file a little later
    expect(client.output().match(RegExp(`preview open .*${typedIn.fileId}`, 'g'))).toHaveLength(1)
  })

  test('there is an editor for every extension that counts as a document', async () => {
    const names = ['txt', ...Object.keys(FORMATS)].map(extension => `any.${extension}`)
    await openInFinder(
      client,
      names.map(name => write(name, 'text').path),
    )
    await shownText(client, page, 'any.txt')
    const { files } = await ask('state')
    for (const { fileId, kind, name } of files) {
      const { viewId, error } = await ask('office.open', { resourceId: fileId, kind })
      expect([name, error]).toEqual([name, undefined])
      await ask('office.close', viewId)
    }
    expect(files.map(({ name }: { name: string }) => name)).toEqual(expect.arrayContaining(names))
  })

  test('a chosen file is read by the frame that chose it, and by no other', async () => {
    const chosen = write('chosen.json', '{}')
    await client.evaluate(
      ({ findFrame, user }, file) => user.pickFiles(findFrame(/\/\/n/)!, '#opened-choose', [file]),
      chosen.path,
    )
    expect(await shownText(client, page, 'chosen.json')).toBe('{}')
    const { fileId } = (await ask('state')).files.at(-1)
    const { readId } = await ask('beginRead', fileId)
    const launcher = await client.page()
    const unavailable = { succ: false, error: { code: 'FILE_UNAVAILABLE' } }
    expect(
      await launcher.run(`Promise.all([
        orvoDocumentOpen.readChunk('${readId}'),
        orvoDocumentOpen.snapshot('${fileId}'),
        orvoDocumentOpen.office.open({ resourceId: '${fileId}', kind: 'text' }),
        orvoDocumentOpen.registerSelectedFile(new File([], 'made.txt')),
        orvoDocumentOpen.state(''),
      ])`),
    ).toMatchObject([
      ...[unavailable, unavailable, FORBIDDEN, { succ: false }],
      { error: { code: 'INVALID_ACCOUNT' } },
    ])
    expect(
      await page.run(`orvoDocumentOpen.readChunk('${readId}').then(({ bytes }) => [...bytes])`),
    ).toEqual([...Buffer.from('{}')])
    expect(await ask('endRead', readId, true)).toEqual({ succ: true, versionTag: chosen.sha256 })
    await page.click('#opened-close')
    await page.waitFor(`!document.querySelector('#opened-state').textContent`)
  })

  test('the invitation to become the default application goes through the shipped program', async () => {
    const { resources, root } = workspace.installation!
    const program = `#!/bin/sh
      [ "$1" = set ] && printf '%s\\n' "$2" "$3" > "$0.set"
      [ -e "$0.set" ] && is=true || is=false
      echo "{\\"known\\":true,\\"isDefault\\":$is}"`
    fs.writeFileSync(path.join(resources, 'default-opener'), program, { mode: 0o755 })
    const file = write('-a b.md', 'text').path
    await page.run('sample.showsMarkdownSource = true')
    await openInFinder(client, [file])
    await shownText(client, page, '-a b.md')
    const { fileId, defaultOpenId } = (await ask('state')).files.at(-1)

    await ask('configureDefaults', { default_pop: { md: 5 } })
    await ask('openedDefaults', fileId, defaultOpenId)
    expect(await ask('viewDefaults', [fileId], fileId)).toMatchObject({ visible: true })
    expect(await ask('shownDefaults', fileId)).toEqual({ succ: true })
    await ask('requestDefaults', fileId)
    expect(await ask('viewDefaults', [fileId], fileId)).toMatchObject({ visible: false })
    expect(fs.readFileSync(path.join(resources, 'default-opener.set'), 'utf8')).toBe(
      `${file}\n${root}\n`,
    )
  })

  test('a draft outlives a sign-out, and a quit asks for it', async () => {
    const file = write('draft.txt', 'old').path
    await openInFinder(client, [file])
    await shownText(client, page, 'draft.txt')
    const draft = await typeDraft(client, 'new ')
    await (await client.page()).command('ClearOrvoDeskAuthCookies')

    await answerNext(client, CANCEL)
    await client.evaluate(({ app }) => app.quit())
    await until('the question', () => client.evaluate(({ user }) => user.dialogs.length))
    expect([await draftOf(client), fs.readFileSync(file, 'utf8')]).toEqual([draft, 'old'])
    await answerNext(client, SAVE)
    expect([await quit(client), fs.readFileSync(file, 'utf8')]).toEqual([0, draft])
  })
})

test('on Windows, signed out, a document leads a cold and a running client to the entry page', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const [cold, later] = ['cold', 'later'].map(
    name => sampleFile(path.join(workspace.home, `${name}.txt`), name).path,
  )
  const client = await workspace.start({ args: [ENGLISH, ...OPEN, cold!] })
  const page = await client.page()
  expect(await shownText(client, page, 'cold.txt')).toBe('cold')
  const pages = workspace.requests.filter(({ url }) => url.searchParams.has('vm_target'))
  expect(new Set(pages.map(({ url }) => url.href))).toEqual(new Set([ENTRY_PAGE]))

  const draft = await typeDraft(client, 'draft ')
  await answerNext(client, SAVE)
  await page.click('#opened-close')
  await page.waitFor(`!document.querySelector('#opened-state').textContent`)
  expect(fs.readFileSync(cold!, 'utf8')).toBe(draft)

  await client.show('https://work.orvodesk.test/')
  expect((await workspace.launch(...OPEN, later!)).code).toBe(0)
  expect(await shownText(client, page, 'later.txt')).toBe('later')
  expect(await page.run('location.href')).toBe(ENTRY_PAGE)
  expect(await page.run('"requestDefaults" in orvoDocumentOpen')).toBe(false)
  await page.run('orvoDocumentOpen.openDefaults()')
  expect(await client.evaluate(({ shell }) => shell.opened)).toEqual(['ms-settings:defaultapps'])
  expect(JSON.stringify(workspace.records)).not.toMatch(/(cold|later)\.txt/)
})

test('documents on a server that hangs hold up neither the window nor a document on the own disk', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const server = path.join(workspace.home, 'server')
  const pipe = path.join(workspace.home, 'pipe')
  execFileSync('mkfifo', [pipe])
  const hung = Array.from({ length: 10 }, (_, at) => path.join(server, `${at}.txt`))
  const { path: own } = sampleFile(path.join(workspace.home, 'own.txt'), 'own')
  // Opening the pipe holds a file thread until somebody writes to it, as a look-up on such a server does.
  const { path: disk } = sampleFile(
    path.join(workspace.home, 'disk.cjs'),
    `const files = require('node:fs').promises, { realpath } = files
    files.realpath = async file => {
      if (file.startsWith(${JSON.stringify(server)})) await files.open(${JSON.stringify(pipe)})
      return realpath(file)
    }`,
  )
  const env = { NODE_OPTIONS: `--require ${JSON.stringify(disk)}` }
  const client = await workspace.start({ env, args: [ENGLISH, ...OPEN, ...hung, own] })
  try {
    expect(await shownText(client, await client.page(), 'own.txt')).toBe('own')
  } finally {
    fs.closeSync(fs.openSync(pipe, 'r+'))
  }
})

test('on Windows, an imported login and a restart wait for the answer about a draft', async () => {
  const workspace = await openWorkspace({ platform: 'win32', binding: BINDING })
  withSampleCore(workspace)
  const file = sampleFile(path.join(workspace.home, 'draft.txt'), 'old').path
  const client = await workspace.start({ args: [ENGLISH, ...OPEN, file] })
  const onDisk = () => fs.readFileSync(file, 'utf8')
  await shownText(client, await client.page(), 'draft.txt')

  const first = await typeDraft(client, 'first ')
  await answerNext(client, CANCEL)
  expect(await importLogin(workspace, client)).toBe(false)
  expect([await draftOf(client), onDisk()]).toEqual([first, 'old'])
  await answerNext(client, SAVE)
  expect([await importLogin(workspace, client), onDisk()]).toEqual([true, first])

  const page = await client.page()
  await workspace.launch(...OPEN, file)
  expect(await shownText(client, page, 'draft.txt')).toBe(first)
  const second = await typeDraft(client, 'second ')
  const restart = await prepareRestart(client)
  await answerNext(client, CANCEL)
  await restart.request()
  await expect.poll(() => client.evaluate(({ user }) => user.dialogs.length)).toBe(3)
  expect([await draftOf(client), onDisk(), restart.isRelaunching()]).toEqual([second, first, false])
  await answerNext(client, SAVE)
  await restart.request()
  expect([await client.ended, onDisk(), restart.isRelaunching()]).toEqual([0, second, true])
})

test('on Windows, documents that come while a login waits for the answer about a draft are shown after the reload', async () => {
  const workspace = await openWorkspace({ platform: 'win32', binding: BINDING })
  withSampleCore(workspace)
  const [draft, own, later] = ['draft.txt', 'own.txt', 'later.txt'].map(
    name => sampleFile(path.join(workspace.home, name), name).path,
  )
  const client = await workspace.start({
    args: [ENGLISH, ...OPEN, draft!],
    hurry: { RELOAD_ANSWER_MS: 100 },
  })
  const page = await client.page()
  await shownText(client, page, 'draft.txt')
  await typeDraft(client, 'new ')
  await client.evaluate(({ user }) => {
    const { promise, resolve } = Promise.withResolvers<{ button: string }>()
    user.answerDialog(promise)
    Object.assign(globalThis, { answer: resolve })
  })

  await workspace.launch('--import-qt', encryptFor(workspace, loginOf(SAMPLE_USER)), ...OPEN, own!)
  await client.written('login_sync=deferred')
  const countFiles = 'orvoDocumentOpen.state().then(({ files }) => files.length)'
  await expect.poll(() => page.run(countFiles)).toBe(2) // what comes at once is delivered together
  await workspace.launch(...OPEN, later!)
  await expect.poll(() => page.run(countFiles)).toBe(3)
  await page.run('window.isOld = true')
  await client.evaluate((_electron, answer) => Reflect.get(globalThis, 'answer')(answer), SAVE)
  await page.waitFor('!window.isOld')
  expect(await shownText(client, page, 'later.txt')).toBe('later.txt')
  const names = 'sample.opened.deliveries.map(({ files }) => files[0].name)'
  expect(await page.run(names)).toEqual(['own.txt', 'later.txt'])
})
