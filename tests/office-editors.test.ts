/** What every office editor promises about the user's file, in an installed client. */
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, test } from 'vitest'
import { partsOf, zipOf } from '../office-runtime/package/archives.fixture.ts'
import { shareClient } from './client.ts'
import { withOfficeRuntime } from './documents.ts'
import { connectAgent, type Payload } from './editor-agent.ts'
import { showOffice } from './office.ts'
import { CHANGES, type Extension, sample, savedElsewhere } from './office-samples.ts'

const { workspace, client } = await shareClient({
  platform: 'win32',
  packaged: true,
  signedIn: true,
  args: ['--lang=en-US'],
  prepare: withOfficeRuntime,
})
const office = await showOffice(workspace, client)
const agent = await connectAgent(workspace)

const TEXT_PLACES = {
  docx: '.ProseMirror p:not(:empty)',
  md: '.doc-editor h1',
  pptx: '.stage-rel .shape[data-shape="2"] span',
  pdf: '.textWidgetAnnotation input',
}

/** A document that the last test has left without changes, and without any question about it. */
let left: Awaited<ReturnType<typeof open>> | undefined

/** In the document that is left, since to open one takes longer than most tests do. */
async function goOn(extension: Extension) {
  const document = left?.extension === extension ? left : await open(extension)
  left = undefined
  return document
}

async function open(extension: Extension, options?: Parameters<typeof office.open>[1]) {
  const document = await office.open(office.write(`a.${extension}`, sample(extension)), options)
  left = undefined
  return {
    ...document,
    extension,
    isUntouched: () => document.read().equals(sample(extension)),
    status: () => document.editor.text('.status'),
    async change(text = '改') {
      await CHANGES[extension](agent, document, text)
      await expect.poll(document.isDirty).toBe(true)
    },
    async requestClose(button?: string): Promise<boolean> {
      if (button) await client.evaluate(({ user }, button) => user.answerDialog({ button }), button)
      return (await office.call('requestClose', document.viewId)).proceed
    },
  }
}

/** Lets the next save's temporary file fail, or wait until `resume` is called. */
const interfere = (how: 'fail' | 'hold') =>
  client.evaluate((_, how) => {
    const { promises } = process.getBuiltinModule('node:fs')
    const { open } = promises
    promises.open = async (...request) => {
      if (!String(request[0]).includes('.orvo-txt-')) return open(...request)
      promises.open = open
      if (how === 'fail') throw Object.assign(new Error('disk full'), { code: 'ENOSPC' })
      process.stdout.write('save held\n')
      await new Promise(resume => Object.assign(globalThis, { resume }))
      return open(...request)
    }
  }, how)

const countQuestions = () => client.evaluate(({ user }) => user.dialogs.length)

/** The next question stays open until `answer` is called. */
async function holdQuestion() {
  await client.evaluate(({ user }) => {
    const { promise, resolve } = Promise.withResolvers<{ button: string }>()
    user.answerDialog(promise)
    Object.assign(globalThis, { answer: (button: string) => resolve({ button }) })
  })
  const questions = await countQuestions()
  return {
    isOpen: () => expect.poll(countQuestions).toBe(questions + 1),
    answer: (button: string) =>
      client.evaluate((_, button) => Reflect.get(globalThis, 'answer')(button), button),
  }
}

test('the folder from which the client was started can be renamed', async () => {
  const [folder, home] = await client.evaluate(({ app }) => [process.cwd(), app.getPath('home')])
  expect(folder).toBe(home)
})

describe.each(['docx', 'md', 'xlsx', 'pptx', 'pdf'] as const)('a %s document', extension => {
  test('shows what others write while it has no changes, and its next save succeeds', async () => {
    const document = await open(extension)
    const { editor, file, change, save, read } = document
    // What the editor itself has saved, so that it is seen to open that too.
    await change('甲')
    expect(await save()).toBe(true)
    const theirs = savedElsewhere(read())
    await editor.run('void (window.isOutdated = true)')
    await editor.run('document.activeElement.blur()') // a filled field would keep the page as it is
    // PDFs and workbooks wait until the user is elsewhere.
    if (['pdf', 'xlsx'].includes(extension))
      await client.evaluate(({ mainWindow }) => mainWindow().webContents.focus())
    fs.writeFileSync(file, theirs)
    await editor.waitFor(`!window.isOutdated && !!document.querySelector('.status')`)
    await change('乙')
    expect([await save(), read().equals(theirs)]).toEqual([true, false])
    left = document
  })

  if (extension !== 'xlsx')
    test('has each word that the user types while it takes up what others write', async () => {
      const document = await goOn(extension)
      const { editor, file, read, save, typeDuringReload } = document
      await editor.run('document.activeElement.blur()') // as above
      await client.evaluate(({ mainWindow }) => mainWindow().webContents.focus())
      const typing = typeDuringReload(TEXT_PLACES[extension], 'quick words')
      fs.writeFileSync(file, savedElsewhere(read()))
      await typing
      await editor.waitFor(`[document.querySelector('main')?.textContent,
        ...Array.from(document.querySelectorAll('input'), field => field.value)
      ].join().split('quick words').length > 1`)
      expect([await save(), await editor.text('.notice')]).toEqual([true, null])
      left = document
    })

  test('is written only with changes, never over a changed file, and keeps its draft', async () => {
    const document = await goOn(extension)
    const { file, change, requestClose, read, save, status } = document
    const before = read()
    const isUntouched = () => read().equals(before)
    const questions = await countQuestions()
    const { mtimeMs } = fs.statSync(file)
    expect([await save(), await requestClose(), fs.statSync(file).mtimeMs]).toEqual([
      ...[true, true, mtimeMs],
    ])
    expect(await countQuestions()).toBe(questions)

    await change()
    fs.appendFileSync(file, 'x')
    expect([await save(), read().at(-1)]).toEqual([false, 'x'.charCodeAt(0)])
    expect(await status()).toMatch(/changed outside/)
    fs.truncateSync(file, before.length)

    await interfere('fail')
    expect([await requestClose('Save'), await requestClose('Cancel')]).toEqual([false, false])
    expect([isUntouched(), await document.isDirty()]).toEqual([true, true])
    expect([await requestClose('Save'), isUntouched(), await status()]).toEqual([
      ...[true, false, 'Saved'],
    ])
    expect(fs.globSync(path.join(path.dirname(file), '.orvo-*'))).toEqual([])
  })

  if (['docx', 'md', 'xlsx'].includes(extension))
    test('gives the keyboard back from its toolbar to the text, unless the user came by Tab', async () => {
      const document = await open(extension)
      const { click, editor, press } = document
      const isInText = () => editor.waitFor(`!!document.activeElement.closest('main')`)
      await isInText()
      await click('.switch')
      await isInText()
      await click('select')
      await editor.waitFor(`document.activeElement.matches('select:open')`)
      await press('Escape')
      await isInText()

      await editor.run(`document.querySelector('.switch input').focus()`)
      await press('Space')
      await editor.waitFor(`document.activeElement.matches('.switch :not(:checked)')`)
      await press('Tab')
      await editor.waitFor(`!document.activeElement.closest('.switch, main, body:focus')`)
      left = document
    })

  if (extension !== 'pdf')
    test('takes the keys of a search, which it lacks, until Escape', async () => {
      const document = await goOn(extension)
      const { click, editor, isDirty, press, type } = document
      if (extension !== 'xlsx') await click(TEXT_PLACES[extension])
      await press('F', ['control'])
      await editor.waitFor(`!!document.querySelector('.notice:focus')`)
      await type('word')
      for (const key of ['Enter', 'Backspace', 'Escape']) await press(key)
      await editor.waitFor(`!document.querySelector('.notice')`)
      expect(await isDirty()).toBe(false)
      left = document
    })

  test('keeps what is typed during a save unsaved, and a task switch saves it', async () => {
    const { viewId, change, isDirty, read, save } = await goOn(extension)
    const held = client.output().split('save held').length
    await change('一')
    await interfere('hold')
    const saving = save()
    await client.written('save held', held)
    await change('二')
    await client.evaluate(() => (globalThis as unknown as { resume(): void }).resume())
    expect([await saving, await isDirty()]).toEqual([false, true])

    const first = read()
    expect(await office.call('releaseForTaskSwitch', viewId)).toMatchObject({ succ: true })
    expect(read().equals(first)).toBe(false)
  })

  if (extension !== 'pdf')
    test('is neither changed nor saved by agents while the user is asked about it', async () => {
      const { change, read, requestClose, viewId: fileId } = await open(extension)
      await change('一')
      const before = read()
      const question = await holdQuestion()
      const closing = requestClose()
      await question.isOpen()
      await expect(change('二')).rejects.toThrow('EDITOR_BUSY')
      expect((await agent.call('save_file', { fileId })).error.code).toBe('EDITOR_BUSY')
      await question.answer('Discard')
      expect(await closing).toBe(true)
      expect(read().equals(before)).toBe(true)
    })
})

describe('what agents have read, once others have moved it', () => {
  type Row = [name: string, note: string]

  /** A file with a row, paragraph or slide for each name. */
  const LISTS = {
    csv: (rows: Row[]) => rows.map(row => `${row}\n`).join(''),
    md: (rows: Row[]) => rows.map(row => `- ${row.join(': ')}\n`).join(''),
    async pptx(rows: Row[]) {
      const parts = await partsOf(sample('pptx'))
      for (const [index, [name, note]] of rows.entries()) {
        const part = `ppt/slides/slide${index + 1}.xml`
        const texts = [note, name]
        const xml = String(parts[part]).replace(/<a:t>[^<]*/g, () => `<a:t>${texts.shift() ?? ''}`)
        parts[part] = Buffer.from(xml)
      }
      return zipOf(parts)
    },
  }

  /** How the second note is read, and how it is written with what was read. */
  const SHEETS = {
    read: ['sheet_read', { range: 'B2' }],
    write: ({ hash: originalHash }: Payload) => [
      'sheet_write',
      { range: 'B2', originalHash, values: [['paid']] },
    ],
  }
  const TEXTS = {
    read: ['text_find', { query: 'open' }],
    write({ matches }: Payload) {
      const { anchor, hash: originalHash } = matches[1]
      return ['text_replace', { edits: [{ anchor, originalHash, text: 'paid' }] }]
    },
  }
  const SLIDES = {
    read: ['slides_read', { slide: 2 }],
    write({ slides: [{ elements }] }: Payload) {
      const { elementId, hash: originalHash } = elements[0]
      return ['slides_set_text', { edits: [{ slide: 2, elementId, originalHash, text: 'paid' }] }]
    },
  }

  test.each([
    ['csv', SHEETS],
    ['md', TEXTS],
    ['pptx', SLIDES],
  ] as const)('is written to in a %s file only when read again', async (extension, how) => {
    const list = LISTS[extension]
    const names = ['Ann', 'Bob', 'Cid']
    const content = await list(names.map(name => [name, 'open']))
    const { editor, file, viewId } = await office.open(office.write(`due.${extension}`, content))
    const call = ([tool, input]: unknown[]): Promise<Payload> =>
      agent.call(tool as string, { fileId: viewId, ...(input as object) })
    async function showRows(rows: Row[]) {
      await editor.run('void (window.isOutdated = true)')
      await client.evaluate(({ mainWindow }) => mainWindow().webContents.focus())
      fs.writeFileSync(file, await list(rows))
      await editor.waitFor(`!window.isOutdated && !!document.querySelector('.status')`)
    }

    const read = await call(how.read)
    await showRows(['Abe', ...names].map(name => [name, 'open']))
    expect((await call(how.write(read))).error?.code).toBe('STALE_SELECTION')
    expect(await call(how.write(await call(how.read)))).toMatchObject({ saved: true })

    await showRows(['Abe', ...names].map(name => [name, 'paid']))
    await call(how.read)
    expect((await call(['undo_edit', {}])).error?.code).toMatch(/CHANGED_AFTER|NOT_AVAILABLE/)
  })
})

test('an editor whose file others have broken lets its tab be closed, and shows the file once it is mended', async () => {
  const { editor, file, viewId, requestClose } = await open('docx')
  const state = async () => (await office.call('status', { viewId })).status.state
  fs.writeFileSync(file, await zipOf({ 'word/document.xml': 'broken' }))
  await expect.poll(state).toBe('error')
  const questions = await countQuestions()
  expect([await requestClose(), await countQuestions()]).toEqual([true, questions])
  fs.writeFileSync(file, sample('docx'))
  await expect.poll(state).toBe('ready')
  expect(await editor.run(`!!document.querySelector('.doc-page')`)).toBe(true)
})

test("an agent's change waits while a presentation takes up what others write", async () => {
  const { editor, file, read, viewId: fileId } = await open('pptx')
  const setTitle = async (text: string) => {
    const { slides } = await agent.call('slides_read', { fileId, slide: 1 })
    const { elementId, hash: originalHash } = slides[0].elements[0]
    const edits = [{ slide: 1, elementId, originalHash, text }]
    return agent.call('slides_set_text', { fileId, edits, save: true })
  }
  await setTitle('THEIRS')
  await editor.run('void (window.isOutdated = true)')
  const reload = client.evaluate(({ webContents }) => {
    const page = webContents.getAllWebContents().find(one => /slides/.test(one.getURL()))!
    return new Promise<void>(resolve => page.once('did-start-loading', () => resolve()))
  })
  fs.writeFileSync(file, sample('pptx'))
  await reload
  expect(await setTitle('OURS')).toMatchObject({ saved: true })
  await editor.waitFor('!window.isOutdated')
  expect(String((await partsOf(read()))['ppt/slides/slide1.xml'])).toContain('OURS')
})

test('a read-only file stays as it is, and so does one whose changes are discarded', async () => {
  const { file, change, isUntouched, requestClose, save, status } = await open('md')
  await change()
  fs.chmodSync(file, 0o444)
  expect([await save(), await status()]).toEqual([false, expect.stringMatching(/read-only/)])
  await client.evaluate(({ user }) => {
    user.answerDialog({ button: 'Save a copy' })
    user.answerDialog(new Promise(() => {})) // the user leaves the next message open
  })
  expect([await save(), await status(), isUntouched()]).toEqual([true, 'Saved', true])
  expect(await client.evaluate(({ user }) => user.dialogs.at(-1))).toMatchObject({
    message: expect.stringMatching(/saved as a copy/),
    detail: path.basename(file).replace('.', ' (2).'),
  })
  const { files } = await agent.call('get_pool_status')
  expect(files[0].fileName).toBe(path.basename(file).replace('.', ' (2).'))
  await change()
  expect(await save()).toBe(true)
  await change()
  expect(await requestClose('Discard')).toBe(true)
  await office.close()
  expect(isUntouched()).toBe(true)
})

test('an agent hears at once that the user is being asked how to save', async () => {
  const { change, file, press, viewId: fileId } = await open('docx')
  await change()
  fs.chmodSync(file, 0o444)
  const question = await holdQuestion()
  await press('s', ['control'])
  await question.isOpen()
  await expect(change('二')).rejects.toThrow('EDITOR_BUSY')
  expect((await agent.call('save_file', { fileId })).error.code).toBe('EDITOR_BUSY')
  await question.answer('Cancel')
  await expect
    .poll(async () => (await agent.call('save_file', { fileId })).error.code)
    .toBe('SAVE_FAILED')
})

test("an agent's save of an unchanged document fails once its file has gone", async () => {
  const { viewId: fileId, file } = await open('docx')
  expect(await agent.call('save_file', { fileId })).toEqual({ fileId, saved: true })
  fs.rmSync(file)
  expect((await agent.call('save_file', { fileId })).error.code).toBe('SAVE_FAILED')
})

test('Tab leads through the fields of a form', async () => {
  const { editor, press } = await open('pdf')
  const fields = `[...document.querySelectorAll('main :is(input, select, textarea)')]`
  await editor.waitFor(`${fields}.length > 1`)
  await editor.run(`${fields}[0].focus()`)
  await press('Tab')
  await editor.waitFor(`${fields}.indexOf(document.activeElement) > 0`)
})

test('with auto-save on, losing the focus and closing save without a question', async () => {
  const { change, click, editor, isDirty, read, requestClose } = await open('md')
  await click('.switch input')
  await change('甲')
  await editor.run(`dispatchEvent(new Event('blur'))`)
  await expect.poll(isDirty).toBe(false)
  await change('乙')
  const questions = await countQuestions()
  expect([await requestClose(), await countQuestions()]).toEqual([true, questions])
  expect(String(read())).toContain('甲乙')
  await click('.switch input')
})

test.each([
  ['docx', true],
  ['md', true],
  ['pdf', false],
] as const)("a %s preview can't save; Escape reaches its owner: %s", async (extension, passes) => {
  const { editor, isUntouched, press } = await open(extension, { mode: 'preview', theme: 'dark' })
  expect(await editor.run('document.documentElement.dataset.theme')).toBe('dark')
  expect(await editor.run('orvoOfficeHost.save(new Uint8Array(1))')).toHaveProperty('error')
  expect(isUntouched()).toBe(true)

  await office.page.run(`window.keys = []; void (onkeydown = ({ key }) => keys.push(key))`)
  await editor.run(`window.keys = []; addEventListener('keyup', ({ key }) => keys.push(key), true)`)
  await press('Escape')
  if (!passes) await editor.waitFor('keys.length')
  await expect.poll(() => office.page.run('keys')).toEqual(passes ? ['Escape'] : [])
})

describe.each([
  ['docx', 'word/document.xml'],
  ['xlsx', 'xl/worksheets/sheet1.xml'],
  ['pptx', 'ppt/slides/slide1.xml'],
] as const)('a %s file', (extension, part) => {
  test.each([
    ['CORRUPTED', async () => sample(extension).subarray(0, -200)],
    ['ENCRYPTED', async () => Buffer.from('d0cf11e0a1b11ae1'.padEnd(1024, '0'), 'hex')],
    [
      'TOO_LARGE',
      async () => zipOf({ ...(await partsOf(sample(extension))), [part]: Buffer.alloc(2e7, ' ') }),
    ],
  ])('fails as %s', async (reason, damage) => {
    const { error } = await office.tryOpen(office.write(`a.${extension}`, await damage()))
    expect(error).toBe(`DOCUMENT_${reason}`)
  })
})
