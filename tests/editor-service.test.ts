/** An agent with the official MCP client edits what the user has open, and the built page functions do the writing. */
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import { buildSync } from 'esbuild'
import { afterEach, describe, expect, test } from 'vitest'
import { shareClient } from './client.ts'
import { openText, showOwnDevice, typeText } from './documents.ts'
import { connectAgent, type Payload } from './editor-agent.ts'
import { writeArtifact } from './previews.ts'

type ToolsModule = typeof import('../app/src/editor-service/tools/editor-tools.ts')
type Call = (tool: string, args?: object) => Promise<Payload>
/** The start, the end, and the new text. */
type Edit = [number, number, string]

const { workspace, client } = await shareClient({ platform: 'win32', signedIn: true })
const agent = await connectAgent(workspace)

/** Replaces whatever is at these places now. */
async function replaceAt(call: Call, [first, second]: string[], edits: Edit[]) {
  const checked = []
  for (const [from, to, text] of edits) {
    const anchor = { [first!]: from, [second!]: to }
    checked.push({ anchor, text, originalHash: (await call('text_read', { anchor })).hash })
  }
  return call('text_replace', { edits: checked })
}

test('the service listens from the start, and loads its tools when they are asked for', async () => {
  const loaded = await client.evaluate(() =>
    Object.keys(process.getBuiltinModule('node:module').createRequire(process.execPath).cache),
  )
  expect(loaded.filter(file => /editor-service.server/.test(file))).toHaveLength(1)
  expect(loaded.filter(file => /editor-service.tools|manager.stage|vendor/.test(file))).toEqual([])

  expect(agent.mcp.getServerVersion()?.name).toBe('orvodesk-editor-service')
  const { tools } = await agent.mcp.listTools()
  const forDocuments = tools.map(tool => tool.name).filter(name => !/^video_/.test(name))
  expect(forDocuments.join(' ')).toBe(
    'get_pool_status save_file text_read text_find text_replace sheet_read sheet_write slides_read ' +
      'slides_set_text list_edits undo_edit editor_capabilities editor_execute',
  )
  expect(await agent.call('get_pool_status')).toEqual({ files: [] })
})

test.for([{ origin: 'https://evil.example' }, { host: `evil.example:${workspace.ports.editor}` }])(
  'a request with %j gets nothing',
  async headers => {
    const request = http.request(`http://127.0.0.1:${workspace.ports.editor}/mcp`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
    })
    request.end(JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/list' }))
    const [response] = await once(request, 'response')
    expect([response.statusCode, await response.toArray()]).toEqual([403, []])
  },
)

describe('plain text', () => {
  const opened: string[] = []
  let devicePage: ReturnType<typeof showOwnDevice> | undefined

  async function open(content: string | Uint8Array, options = {}) {
    devicePage ??= showOwnDevice(workspace, client)
    await devicePage
    const file = writeArtifact(workspace, `${opened.length}.txt`, content)
    const { viewId: fileId, resourceId, editor, page } = await openText(client, file, options)
    opened.push(resourceId)
    const call: Call = (tool, args) => agent.call(tool, { fileId, ...args })
    return {
      ...{ fileId, file, editor, page, call },
      replace: (...edits: Edit[]) => replaceAt(call, ['start', 'end'], edits),
      onDisk: () => fs.readFileSync(file, 'utf8'),
      shown: () => editor.run('orvoTextEditorState().text'),
    }
  }

  async function closeLast() {
    await (await devicePage)?.run(`orvoDesktopLocalPreview.release('${opened.at(-1)}')`)
    await expect.poll(() => agent.call('get_pool_status')).toEqual({ files: [] })
  }
  afterEach(closeLast)

  test('is read, searched, replaced, undone and saved', async () => {
    const { call, file, fileId, onDisk, page, shown } = await open('你好 aaa\r\n再见 aa')
    const queuedAt = Date.now()
    expect(await call('text_read', { offset: 3, maxChars: 4 })).toEqual({
      ...{ fileId, length: 12, offset: 3 },
      ...{ text: 'aaa\n', truncated: true },
    })
    const { matches } = await call('text_find', { query: 'aa', contextChars: 2 })
    expect(matches).toMatchObject([
      { anchor: { start: 3, end: 5 }, before: '好 ', after: 'a\n' },
      { anchor: { start: 10, end: 12 }, before: '见 ', after: '' },
    ])

    const edits = matches
      .toReversed()
      .map(({ anchor, hash }: Payload) => ({ anchor, originalHash: hash, text: '一\r\n二' }))
    expect(await call('text_replace', { edits })).toMatchObject({
      edits: [{ anchor: { start: 11, end: 14 } }, { anchor: { start: 3, end: 6 } }],
      saved: true,
    })
    expect(onDisk()).toBe('你好 一\r\n二a\r\n再见 一\r\n二')
    const queued = JSON.stringify({ viewId: fileId, since: queuedAt })
    expect(await page.run(`orvoDesktopOfficePreview.checkSelection(${queued})`)).toMatchObject({
      reason: 'changed',
    })

    expect(await call('undo_edit', { save: false })).toMatchObject({ undone: true, saved: false })
    expect(await shown()).toBe('你好 aaa\n再见 aa')
    expect((await agent.call('get_pool_status')).files).toEqual([
      { fileId, fileName: '0.txt', kind: 'text', editable: true, ready: true, unsaved: true },
    ])
    expect(await call('save_file')).toEqual({ fileId, saved: true })
    expect(onDisk()).toBe('你好 aaa\r\n再见 aa')
    fs.rmSync(file)
    expect((await call('save_file')).error.code).toBe('SAVE_FAILED')
  })

  test('a file that could not be read says why, and is not empty', async () => {
    const { call } = await open(Buffer.from([0xc4, 0xe3, 0xba, 0xc3]))
    const edits = [{ anchor: { start: 0, end: 0 }, originalHash: '0'.repeat(64), text: 'a' }]
    const answers = [
      call('text_read'),
      call('text_find', { query: 'a' }),
      call('text_replace', { edits }),
    ]
    for (const { error } of await Promise.all(answers))
      expect(error).toEqual({ code: 'INVALID_ARGUMENT', message: expect.stringContaining('UTF-8') })
  })

  test('a batch across many lines is written at once, character for character', async () => {
    const lines = '\n\t <b>&amp;  \u00a0中😀 \n\n'.repeat(20)
    const { call, editor, onDisk, replace, shown } = await open(`a${lines}b`)
    const end = lines.length + 2
    await editor.run(`inputs = 0; editor.addEventListener('input', () => void inputs++)`)
    await replace([0, 1, '\n'], [end - 1, end, '\n'])
    expect([onDisk(), await editor.run('inputs')]).toEqual([`\n${lines}\n`, 1])
    await call('undo_edit')
    expect(await shown()).toBe(`a${lines}b`)
  })

  test('the user can undo and redo a new text for the whole file', async () => {
    const { editor, replace, shown } = await open('one\n')
    await replace([0, 4, 'two\n'])
    await replace([0, 4, 'three'])
    const texts = []
    for (const command of ['undo', 'undo', 'redo', 'redo']) {
      await editor.run(`document.execCommand('${command}')`)
      texts.push(await shown())
    }
    expect(texts).toEqual(['two\n', 'one\n', 'two\n', 'three'])
  })

  test("the user's typing goes on at the caret, and is neither overwritten nor undone", async () => {
    const { call, editor, replace, shown } = await open('one two')
    const [{ anchor, hash }] = (await call('text_find', { query: 'two' })).matches
    const replaceFound = (at: object) =>
      call('text_replace', { edits: [{ anchor: at, originalHash: hash, text: '2' }] })
    await typeText(client, '0')
    expect((await replaceFound(anchor)).error.code).toBe('STALE_SELECTION')
    expect((await replaceFound({ start: 8, end: 9 })).error.code).toBe('ANCHOR_OUT_OF_RANGE')

    for (const edit of [
      [1, 1, 'at the caret'],
      [1, 4, 'one'],
      [5, 8, 'elsewhere'],
    ] as Edit[]) {
      await replace(edit)
      expect((await call('undo_edit')).undone).toBe(true)
      expect(await shown()).toBe('0one two')
    }

    await typeText(client, '1')
    await replace([0, 1, ''], [2, 5, 'three'], [6, 9, ''])
    await typeText(client, '2')
    expect((await call('undo_edit')).error.code).toBe('CHANGED_AFTER_EDIT')
    await editor.run(`editor.dispatchEvent(new Event('compositionstart'))`)
    expect((await replace([0, 0, 'x'])).error.code).toBe('EDITOR_BUSY')
    expect(await shown()).toBe('12three ')
  })

  test('a write that comes out wrong is taken back, and a failed save keeps the draft', async () => {
    const { call, editor, file, onDisk, replace, shown } = await open('abc')
    expect((await replace([1, 1, ''])).error.code).toBe('WRITE_FAILED')
    await editor.run('editor.maxLength = 5')
    expect((await replace([1, 1, 'too long'])).error.code).toBe('WRITE_FAILED')
    expect(await shown()).toBe('abc')

    // An editor without changes would show the new text.
    await typeText(client, '0')
    fs.writeFileSync(file, 'changed outside')
    expect(await replace([1, 1, 'x'])).toMatchObject({
      saved: false,
      saveError: expect.any(String),
    })
    expect((await call('save_file')).error.code).toBe('SAVE_FAILED')
    expect([await shown(), onDisk()]).toEqual(['0xabc', 'changed outside'])
  })

  test('an edit that would cut an emoji in half is refused', async () => {
    const { replace, onDisk } = await open('😀b')
    for (const edit of [
      [0, 1, ''],
      [1, 1, 'a'],
    ] satisfies Edit[])
      expect((await replace(edit)).error.code).toBe('INVALID_ARGUMENT')
    await replace([0, 2, 'a'], [2, 2, '😀'])
    expect(onDisk()).toBe('a😀b')
  })

  test('all matches are found, a few at a time', async () => {
    const { call } = await open('a1 a2 a3')
    const find = (from?: number) => call('text_find', { query: 'a', limit: 2, from })
    const first = await find()
    expect(first).toMatchObject({
      truncated: true,
      matches: [{}, { anchor: { start: 3, end: 4 } }],
    })
    const rest = await find(4)
    expect(rest.matches).toMatchObject([{ anchor: { start: 6 } }])
    expect(rest).not.toHaveProperty('truncated')
  })

  test('a renaming goes on where it was, although the user has typed above and over its last place', async () => {
    const { call, editor, shown } = await open('1 ACME\n2 ACME\n3 ACME\n4 ACME')
    const rename = async (from?: number) => {
      const { matches } = await call('text_find', { query: 'ACME', limit: 2, from })
      const edits = matches.map(({ anchor, hash }: Payload) => {
        return { anchor, originalHash: hash, text: 'ACME AG' }
      })
      return (await call('text_replace', { edits })).edits.at(-1).anchor.end
    }
    const end = await rename()
    await typeText(client, 'The new name is used below.\n')
    await editor.run(
      `editor.setSelectionRange(40, 47), document.execCommand('insertText', false, '?')`,
    )
    await rename(end)
    expect(await shown()).toMatch(/below.\n1 ACME AG\n2 \?\n3 ACME AG\n4 ACME AG$/)
  })

  test('a text meant for an empty line never lands in another', async () => {
    const { call, shown } = await open('a\n\n\nb')
    const edits: Payload[] = []
    for (const at of [2, 3]) {
      const anchor = { start: at, end: at }
      const { hash } = await call('text_read', { anchor })
      edits.push({ anchor, originalHash: hash, text: 'new' })
    }
    await call('text_replace', { edits: [edits[0]] })
    for (const edit of edits)
      expect((await call('text_replace', { edits: [edit] })).error.code).toBe('STALE_SELECTION')
    expect(await shown()).toBe('a\nnew\n\nb')
  })

  test('an empty place is known by the letters near it, since a whole file can be one line', async () => {
    const { call, replace, shown } = await open('a'.repeat(300))
    const anchor = { start: 9, end: 9 }
    const { hash } = await call('text_read', { anchor })
    const edits = [{ anchor, originalHash: hash, text: 'new' }]
    await replace([299, 300, 'far'])
    expect(await call('text_replace', { edits })).toHaveProperty('editId')
    await call('undo_edit')
    await replace([20, 21, 'b'])
    expect((await call('text_replace', { edits })).error.code).toBe('STALE_SELECTION')
    expect(await shown()).toMatch(/^a{20}ba+far$/)
  })

  test('a text meant for a line lands there, and not in an equal one that has come to its place', async () => {
    const { call, editor, replace, shown } = await open('- todo\n- todo\n- todo\n- todo\nend')
    const { matches } = await call('text_find', { query: 'todo' })
    const write = (index: number) => {
      const { anchor, hash } = matches[index]
      return call('text_replace', { edits: [{ anchor, originalHash: hash, text: 'done' }] })
    }
    await typeText(client, '- todo\n')
    expect((await write(1)).error.code).toBe('STALE_SELECTION')
    await editor.run(`document.execCommand('undo')`)
    expect(await shown()).toMatch(/^(- todo\n){4}end$/)

    const around: Parameters<typeof replace> = [
      [2, 6, 'DONE'],
      [23, 27, 'DONE'],
    ]
    await replace(...around)
    await editor.run(`document.execCommand('undo')`) // in one step, also of what lies between
    await replace(...around)
    for (const index of [2, 1]) expect(await write(index)).toHaveProperty('editId')
    expect(await shown()).toBe('- DONE\n- done\n- done\n- DONE\nend')
  })

  test('a preview can only be read, and a closed document not at all', async () => {
    const { call, replace } = await open('abc', { mode: 'preview' })
    expect((await call('text_read')).text).toBe('abc')
    expect((await replace([0, 1, 'x'])).error.code).toBe('READ_ONLY_VIEW')
    await closeLast()
    expect((await call('text_read')).error.code).toBe('FILE_NOT_OPEN')
  })
})

describe('rich text', () => {
  /**
   * A word processor with one attribute that a split must not copy. It refuses the word "unsaveable", and adds a rule
   * above the word "ruled".
   */
  const EDITOR = `
    import { Editor, Extension } from '@tiptap/core'
    import { Plugin } from '@tiptap/pm/state'
    import StarterKit from '@tiptap/starter-kit'
    const Rules = Extension.create({
      addGlobalAttributes: () => [{ types: ['heading'], attributes: { id: { keepOnSplit: false } } }],
      addProseMirrorPlugins: () => [
        new Plugin({
          filterTransaction: tr => !tr.doc.textContent.includes('unsaveable'),
          appendTransaction: (_changes, _before, { doc, schema, tr }) =>
            doc.firstChild.textContent === 'ruled' ? tr.insert(0, schema.node('horizontalRule')) : null,
        }),
      ],
    })
    window.show = content => {
      window.editor?.destroy()
      const extensions = [StarterKit.configure({ trailingNode: false }), Rules]
      window.editor = new Editor({ element: document.body, extensions, content })
      const actions = {
        bold: { nativeDefinition: () => 'no arguments', nativeExecute: () => editor.commands.setBold() },
        broken: { nativeDefinition: () => 'throws', nativeExecute: () => Promise.reject(Error('why')) },
        hidden: { nativeExecute() {} },
        asking: {
          nativeDefinition: () => 'waits for the user',
          nativeExecute: () =>
            new Promise(answer => (window.answer = answer)).then(text => editor.commands.insertContent(text)),
        },
      }
      window.__aidocs = { editor, getNativeActions: () => actions }
    }`
  let editorPage: ReturnType<typeof openEditorPage> | undefined

  async function openEditorPage() {
    const file = path.join(workspace.home, 'rich-text.html')
    const stdin = { contents: EDITOR, resolveDir: import.meta.dirname }
    buildSync({ stdin, bundle: true, outfile: path.join(workspace.home, 'editor.js') })
    const policy = `default-src 'none'; script-src 'self'; style-src 'unsafe-inline'`
    const head = `<meta http-equiv="Content-Security-Policy" content="${policy}">`
    fs.writeFileSync(file, `${head}<body><script src="editor.js"></script>`)
    await client.evaluate(async ({ BrowserWindow, load }, file) => {
      const window = new BrowserWindow({ show: false, webPreferences: { partition: 'rich-text' } })
      await window.loadFile(file)
      const view = {
        viewId: 'v',
        fileName: 'a.docx',
        kind: 'docx',
        mode: 'edit',
        state: 'ready',
        page: window.webContents,
      }
      const manager = { editorRecord: () => view, saveEditor: () => true, markAgentWrite() {} }
      const { createEditorTools } = load<ToolsModule>('src/editor-service/tools/editor-tools')
      Object.assign(globalThis, { richTextTools: createEditorTools({ manager } as never) })
    }, file)
    return client.page(/rich-text\.html/)
  }

  const call: Call = (name, args) =>
    client.evaluate(
      (_electron, { name, args }) =>
        Reflect.get(globalThis, 'richTextTools')
          .find((tool: Payload) => tool.name === name)
          .handler({ fileId: 'v', ...args })
          .then((payload: Payload) => (typeof payload === 'string' ? JSON.parse(payload) : payload))
          .catch(({ code, message }: Payload) => ({ error: { code, message } })),
      { name, args },
    )
  const replace = (...edits: Edit[]) => replaceAt(call, ['from', 'to'], edits)

  async function show(content: string) {
    editorPage ??= openEditorPage()
    const page = await editorPage
    await page.run(`show(${JSON.stringify(content)})`)
    return { page, html: () => page.run<string>('editor.getHTML()') }
  }

  const THREE = '<h1>ab</h1><p>cd</p><ul><li><p>ef</p></li></ul>'

  // biome-ignore format: a case a line
  test.for<[string, string, Edit[], string, string[]?]>([
    ['a line for each block keeps its type', THREE, [[1, 13, '一\n\n三']], '<h1>一</h1><p></p><ul><li><p>三</p></li></ul>'],
    ['also around a line break', '<h1>ab</h1><p>c<br>d</p><ul><li><p>ef</p></li></ul>', [[1, 15, '1\nc\nx\n3']], '<h1>1</h1><p>c<br>x</p><ul><li><p>3</p></li></ul>'],
    ['an unchanged block keeps its formats', '<p>a<b>b</b></p><p>cd</p>', [[1, 7, 'ab\nx']], '<p>a<strong>b</strong></p><p>x</p>'],
    ['the same text changes nothing', '<p>a<b>b</b></p>', [[1, 3, 'ab']], '<p>a<strong>b</strong></p>'],
    ['other lines take the type of the first block', THREE, [[1, 13, '1\r\n2']], '<h1>1</h1><h1>2</h1>', ['1\n2']],
    ['what stays at the edges keeps its type', THREE, [[1, 13, 'ab\nef']], '<h1>ab</h1><ul><li><p>ef</p></li></ul>'],
    ['also in front of a new line', '<h1>ab</h1><p>cd</p>', [[1, 7, 'ab\ncd\nx']], '<h1>ab</h1><p>cd</p><p>x</p>'],
    ['a block touched only at its start stays', '<p>ab</p><h1>cd</h1>', [[1, 5, 'x']], '<p>x</p><h1>cd</h1>'],
    ['also when the new text repeats the separator', '<p>ab</p><h1>cd</h1>', [[1, 5, 'x\n']], '<p>x</p><h1>cd</h1>', ['x']],
    ['a block touched only at its end stays', '<p>ab</p><h1>cd</h1>', [[3, 7, '\nx']], '<p>ab</p><h1>x</h1>', ['x']],
    ['an empty paragraph at the edge takes its line', '<h1>ab</h1><p></p>', [[1, 5, 'x\ny']], '<h1>x</h1><p>y</p>'],
    ['the whole document', '<h1>ab</h1><p>cd</p>', [[0, 8, 'x']], '<h1>x</h1>'],
    ['a split keeps marks and level, but not the id', '<h2 id="a"><em>ab</em>c</h2>', [[1, 3, 'x\ny']], '<h2 id="a"><em>x</em></h2><h2><em>y</em>c</h2>'],
    ['splits after other edits fall in their place', '<p>abc</p>', [[1, 2, '1\n2'], [3, 4, '3\n4']], '<p>1</p><p>2b3</p><p>4</p>'],
    ['more lines than steps would fit in memory', '<p>ab</p>', [[2, 2, '\n'.repeat(40_000)]], `<p>a</p>${'<p></p>'.repeat(39_999)}<p>b</p>`],
    ['a code block stays one block', '<pre><code>ab</code></pre>', [[1, 3, 'x\ny']], '<pre><code>x\ny</code></pre>'],
    ['insertions at one point keep their order', '<p>ab</p>', [[2, 2, '1'], [2, 2, '22']], '<p>a122b</p>'],
    ['an insertion after a replacement', '<p>ab</p>', [[1, 2, '11'], [2, 2, '2']], '<p>112b</p>'],
    ['what the editor adds moves the new text', '<p>ab</p>', [[1, 3, 'ruled']], '<hr><p>ruled</p>'],
    ['an insertion before a replacement', '<p>ab</p>', [[1, 1, '1'], [1, 2, '22'], [2, 3, '']], '<p>122</p>'],
  ])('%s', async ([, content, edits, expected, texts = edits.map(([, , text]) => text)]) => {
    const { html } = await show(content)
    const before = await html()
    const written = await replace(...edits)
    expect(await html()).toBe(expected)
    for (const [index, { anchor, hash }] of written.edits.entries()) {
      expect(await call('text_read', { anchor })).toMatchObject({ hash, text: texts[index] })
    }
    expect((await call('undo_edit')).undone).toBe(true)
    expect(await html()).toBe(before)
  })

  test('a match spans marks, but no blocks, and its position counts other nodes', async () => {
    await show('<p>a<br>x<b>y</b></p><hr><blockquote><p>x</p><p>y xy xy</p></blockquote>')
    expect(
      (await call('text_find', { query: 'xy', limit: 2, contextChars: 3 })).matches,
    ).toMatchObject([
      { anchor: { from: 3, to: 5 }, before: 'a\n', after: '\n\n\n' },
      { anchor: { from: 14, to: 16 }, before: '\ny ', after: ' xy' },
    ])
    expect((await call('text_find', { query: 'x\ny' })).matches).toEqual([])
  })

  test.for<[string, string, Edit, string]>([
    ['nothing to write', '', [1, 1, ''], 'WRITE_FAILED'],
    ['a change that the editor filters out', '', [1, 1, 'unsaveable'], 'WRITE_FAILED'],
    ['lines outside any paragraph', '', [0, 0, 'a\nb'], 'WRITE_FAILED'],
    ['an editor that is not editable', 'editor.setEditable(false)', [1, 1, 'x'], 'READ_ONLY_VIEW'],
  ])('%s is refused', async ([, script, edit, code]) => {
    const { html, page } = await show('<p>ab</p>')
    await page.run(script)
    expect((await replace(edit)).error.code).toBe(code)
    expect(await html()).toBe('<p>ab</p>')
  })

  test('matches go on from a position, which may be within a paragraph', async () => {
    await show('<p>a a a</p><p>a</p>')
    const { matches } = await call('text_find', { query: 'a', from: 2 })
    expect(matches.map(({ anchor }: Payload) => anchor.from)).toEqual([3, 5, 8])
  })

  test("a search goes on behind the last place, also when the user's changes have moved or replaced it", async () => {
    const { page } = await show('<p>a a</p><p>a</p>')
    const findNext = async (from?: number) =>
      (await call('text_find', { query: 'a', limit: 1, from })).matches[0]?.anchor.from
    expect(await findNext()).toBe(1)
    await page.run(`editor.commands.insertContentAt(1, 'a a ')`)
    expect(await findNext(2)).toBe(7)
    await page.run(`editor.commands.insertContentAt({ from: 5, to: 8 }, 'b')`)
    expect(await findNext(8)).toBe(8)
    await page.run('editor.commands.undo()') // of both
    expect(await findNext(8)).toBe(6)
  })

  test('a document with countless copies of a long address is too long to hand over', async () => {
    const { page } = await show('')
    await page.run(`{
      const marks = [{ type: 'link', attrs: { href: 'https://a.example/' + 'x'.repeat(1_000_000) } }]
      const link = { type: 'paragraph', content: [{ type: 'text', text: 'a', marks }] }
      show({ type: 'doc', content: Array(21).fill(link) })
    }`)
    const { error } = await call('editor_capabilities', { includeDocument: true })
    expect(error.message).toContain('太多')
  })

  test('an edit that the file could not hold is named among the others', async () => {
    const { html } = await show('<p>ab</p>')
    const { error } = await replace([1, 2, 'x'], [2, 3, 'unsaveable'])
    expect(error.message).toMatch(/^(?!.*第 1 处).*第 2 处修改/)
    expect(await html()).toBe('<p>ab</p>')
  })

  test.for<[string, string, number[], string[]]>([
    [
      'paragraphs',
      '<p>a</p><p></p><p></p>',
      [4, 6],
      ['<p>a</p><p>one</p><p></p>', '<p>a</p><p>one</p><p>two</p>'],
    ],
    ['cursor places', '<p>ab</p>', [1, 2], ['<p>oneab</p>', '<p>oneatwob</p>']],
  ])(
    'a text meant for an empty place never lands in another: %s',
    async ([, content, places, [first, both]]) => {
      const { html } = await show(content)
      const texts = ['one', 'two']
      const edits: Payload[] = []
      for (const [index, at] of places.entries()) {
        const anchor = { from: at, to: at }
        const { hash } = await call('text_read', { anchor })
        edits.push({ anchor, originalHash: hash, text: texts[index] })
      }
      expect((await call('text_replace', { edits: [edits[0]] })).saved).toBe(true)
      for (const edit of edits)
        expect((await call('text_replace', { edits: [edit] })).error.code).toBe('STALE_SELECTION')
      expect(await html()).toBe(first)
      await call('undo_edit')
      await call('text_replace', { edits })
      expect(await html()).toBe(both)
    },
  )

  test("an edit is an undo step of its own, and leaves the user's caret and format alone", async () => {
    const { html, page } = await show('<p>ab</p>')
    const type = (text: string) => page.run(`editor.commands.insertContent('${text}')`)
    await page.run('editor.commands.setTextSelection(3)')
    await type('c')
    await page.run('editor.commands.setBold()')
    await replace([3, 4, 'xyz'])
    await type('d')
    expect(await html()).toBe('<p>abxyzd</p>')
    expect((await call('undo_edit')).error.code).toBe('CHANGED_AFTER_EDIT')
    await page.run('editor.commands.undo()')
    expect(await html()).toBe('<p>abxyz</p>')

    await type('e')
    await replace([7, 7, '!'])
    await call('undo_edit')
    expect(await html()).toBe('<p>abxyze</p>')
  })

  test("an undo that takes the user's typing along is redone", async () => {
    const { html, page } = await show('<p>a</p>')
    await page.run(`{
      const { dispatch } = editor.view
      editor.view.dispatch = tr => tr.getMeta('closeHistory$') || dispatch(tr.setTime(1))
      editor.commands.insertContentAt(2, 'b')
    }`)
    await replace([3, 3, 'c'])
    expect((await call('undo_edit')).error.code).toBe('UNDO_NOT_AVAILABLE')
    expect(await html()).toBe('<p>abc</p>')
  })

  test("the user's caret stays where he has it while an agent's commands change the text", async () => {
    const { html, page } = await show('<p>ab</p><p>cd</p>')
    const type = (text: string) => page.run(`editor.commands.insertContent('${text}')`)
    const moveTo = (place: number) => page.run(`editor.commands.setTextSelection(${place})`)
    const execute = async (command: string, args: unknown[], anchor?: object) => {
      const { documentHash } = await call('editor_capabilities')
      return call('editor_execute', { command, arguments: args, documentHash, anchor })
    }
    await moveTo(6)
    await execute('ribbon.bold', [], { from: 1, to: 2 })
    await execute('setBold', [], { from: 1, to: 3 })
    await execute('insertContentAt', [1, 'new '])
    await type('1')
    expect(await html()).toBe('<p><strong>new ab</strong></p><p>c1d</p>')

    await replace([1, 4, 'old'])
    await moveTo(11)
    await call('undo_edit')
    await type('2')
    expect(await html()).toBe('<p><strong>new ab</strong></p><p>c12d</p>')

    for (const movesOn of [false, true]) {
      const asking = execute('ribbon.asking', [], { from: 1, to: 4 })
      await page.waitFor('!!window.answer')
      expect(await page.run('editor.state.selection.to')).toBe(4)
      if (movesOn) await moveTo(5)
      await page.run(`answer('${movesOn ? '!' : 'a'}'), void (window.answer = null)`)
      await asking
      await type('3')
    }
    expect(await html()).toBe('<p><strong>a ab!3</strong></p><p>c123d</p>')
  })

  test.each<[string, unknown[], object?]>([
    ['ribbon.broken', [], { from: 1, to: 3 }],
    ['ribbon.bold', [], { from: 1, to: 3 }],
    ['setBold', [], { from: 1, to: 3 }],
    ['selectAll', []],
    ['setNodeSelection', [0]],
  ])(
    'after %s, which changes nothing, the user types on where he was',
    async (command, args, anchor) => {
      const { html, page } = await show('<p><strong>ab</strong></p><p>cd</p>')
      await page.run('editor.chain().setTextSelection(6).setItalic().run()')
      const { documentHash } = await call('editor_capabilities')
      const input = { command, arguments: args, documentHash, anchor }
      const { error } = await call('editor_execute', input)
      expect(!!error?.message.includes('anchor')).toBe(!anchor)
      await page.run(`editor.view.dispatch(editor.state.tr.insertText('1'))`)
      expect(await html()).toBe('<p><strong>ab</strong></p><p>c<em>1</em>d</p>')
    },
  )

  test('native commands are listed, described and run', async () => {
    const { html, page } = await show('<p>ab</p>')
    const found = await call('editor_capabilities', {
      command: 'setHeading',
      includeDocument: true,
    })
    expect(found.commands.slice(-3)).toEqual(['ribbon.bold', 'ribbon.broken', 'ribbon.asking'])
    expect(found).toMatchObject({
      command: { argumentsType: 'array', definition: expect.stringContaining('level') },
      document: { type: 'doc' },
      schema: { nodes: { heading: { content: 'inline*' } } },
    })
    await page.run('editor.commands.setTextSelection(2)')
    const execute = async (command: string, args: object, more?: object) => {
      const { documentHash } = await call('editor_capabilities')
      const input = { command, arguments: args, documentHash, ...more }
      const { error, applied } = await call('editor_execute', input)
      return error?.code ?? applied
    }

    expect([
      await execute('setBold', [], { documentHash: found.documentHash }),
      await execute('setBold', {}),
      await execute('setBold', [], { anchor: { from: 1, to: 5 } }),
      await execute('ribbon.hidden', []),
      await execute('constructor', []),
      await execute('ribbon.broken', []),
      await execute('setHeading', [{ level: 9 }]),
    ]).toEqual([
      'STALE_DOCUMENT',
      ...['INVALID_ARGUMENT', 'INVALID_ARGUMENT', 'UNKNOWN_COMMAND', 'UNKNOWN_COMMAND'],
      ...['COMMAND_REJECTED', 'COMMAND_REJECTED'],
    ])
    expect(await html()).toBe('<p>ab</p>')

    expect(await execute('ribbon.bold', [], { anchor: { from: 1, to: 2 } })).toBe(true)
    expect(await execute('setItalic', [], { anchor: { from: 2, to: 3 } })).toBe(true)
    expect(await html()).toBe('<p><strong>a</strong><em>b</em></p>')
    await execute('undo', [])
    expect(await html()).toBe('<p><strong>a</strong>b</p>')

    // Tiptap turns the heading into a paragraph before it finds that there is no such list.
    await show('<h1>ab</h1>')
    expect(await execute('toggleList', ['horizontalRule', 'listItem'])).toBe('COMMAND_REJECTED')
    expect(await html()).toBe('<h1>ab</h1>')
  })
})
