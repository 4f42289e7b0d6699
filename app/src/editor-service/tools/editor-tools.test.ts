/** The tools on a played sheets page and a played deck. The text tools run on real editors in tests/. */
import { EventEmitter } from 'node:events'
import path from 'node:path'
import vm from 'node:vm'
import { buildSync } from 'esbuild'
import { describe, expect, test, vi } from 'vitest'
import type {
  CellRegion,
  SheetsAgent,
  SlidesAgent,
  SlidesTransaction,
  SlideTexts,
} from '../editor-agents'
import { fingerprint } from './arguments'
import { createEditorTools } from './editor-tools'
import { rangeArg } from './sheet-arguments'
import type { Editors } from './views'

/**
 * The real page code, bundled in memory, so that the tests cover both sides of a page call.
 */
const [bundle] = buildSync({
  entryPoints: [path.join(__dirname, '..', 'page', 'agent-call.page.ts')],
  bundle: true,
  write: false,
}).outputFiles
// Vitest moves this call above the imports. That works because `bundle` is read only when a script
// is asked for, long after it was built.
vi.mock('../../lib/page-script', () => ({
  // `runInPage` passes its call as JSON text. Stringifying that again makes a string literal, so
  // the page code gets the text and not an object.
  pageScript: (_path: string, argument: unknown) =>
    `(scriptArgument => {${bundle!.text}})(${JSON.stringify(argument)})`,
}))

/**
 * Well formed, so it passes the check of a hash argument and lets a case reach the checks behind
 * it.
 */
const HASH = fingerprint('')

/**
 * One view with the id "v" on a played page. `call` fills in its file ID and turns a rejection
 * into its code and message, so that tests look at refusals and results alike.
 */
function setUp(record: object, agent?: Partial<SheetsAgent> | SlidesAgent<SlideTexts[]>) {
  const page = Object.assign(new EventEmitter(), {
    isThrottled: true,
    isDestroyed: () => false,
    getBackgroundThrottling: () => page.isThrottled,
    setBackgroundThrottling: (isOn: boolean) => Object.assign(page, { isThrottled: isOn }),
    // Each call runs in a new context, so nothing that the page code keeps in its globals lasts
    // from one call to the next. Being async, it turns a throwing script into a rejection.
    executeJavaScript: async (script: string) =>
      vm.runInNewContext(script, { window: { orvoOfficeAgentSheets: agent } }),
  })
  // `record` comes last, so a test can replace the mode and the state as well as set the kind.
  const view = { viewId: 'v', fileName: 'a', mode: 'edit', state: 'ready', page, ...record }
  const manager = {
    editorRecord: (viewId: string) => (viewId === 'v' ? view : null),
    editorSlidesAgent: () => agent,
    saveEditor: vi.fn(async () => true),
    markAgentWrite: vi.fn(),
  }
  const tools = createEditorTools({ manager: manager as unknown as Editors })
  // biome-ignore lint/suspicious/noExplicitAny: each tool has a payload of its own
  const call = (name: string, args?: object): Promise<any> =>
    tools
      .find(tool => tool.name === name)!
      .handler({ fileId: 'v', ...args }, { signal: new AbortController().signal })
      .catch(({ code, message }) => ({ code, message }))
  return { call, manager, page }
}

const textEdit = (from: number, to: number, more?: object) => ({
  anchor: { from, to },
  originalHash: HASH,
  text: '',
  ...more,
})
const BOX = { slide: 1, elementId: 'a', originalHash: HASH, text: '' }
const CELL = { range: 'A1', originalHash: HASH }
const COMMAND = { command: 'c', arguments: [], documentHash: HASH }

// Each case breaks one rule, and the text is the part of the message that names it. Lists and
// ranges sit right at the limits: 51 edits where 50 are allowed, and B2:C5, which is 4 rows by 2
// columns. Of the edits 4–9 and 0–5 the first in the request is blamed, since it begins before the
// other one ends. An upper-case hash is refused by `editor_execute`, although `sheet_write` takes
// one.
test.for<[string, string, object, string]>([
  ['docx', 'text_read', { fileId: '' }, 'fileId 必填'],
  ['markdown', 'sheet_read', {}, '该工具只用于表格文件（xlsx、csv），当前文件格式是 markdown'],
  ['text', 'text_read', { anchor: null, offset: -1 }, 'anchor 必须是 { start, end }'],
  ['docx', 'text_read', { offset: null }, 'offset 必须是 0～9007199254740991 的整数'],
  ['docx', 'text_read', { anchor: { from: 1, to: 2, cells: [{}] } }, '替换：anchor'],
  ['docx', 'text_find', { query: 'a', limit: 0 }, 'limit 必须是 1～100 的整数'],
  ['docx', 'text_find', { query: 'a'.repeat(1001) }, 'query 必须是'],
  ['docx', 'text_replace', { save: 'true' }, 'save 只能是 true 或 false'],
  ['docx', 'text_replace', { edits: Array(51).fill(textEdit(0, 0)) }, 'edits 必须是 1～50 项'],
  [
    'docx',
    'text_replace',
    { edits: [textEdit(0, 0), null] },
    'edits[1].anchor 必须是 { from, to }',
  ],
  ['docx', 'text_replace', { edits: [textEdit(0, 0, { text: 1 })] }, 'edits[0].text 必须是字符串'],
  ['docx', 'text_replace', { edits: [textEdit(4, 9), textEdit(0, 5)] }, '提交：第 1 处修改'],
  ['text', 'text_replace', { edits: [textEdit(0, 0, { text: 'a\ud83d' })] }, '半个表情符号'],
  ['docx', 'text_read', {}, '编辑器还在加载'],
  ['xlsx', 'sheet_write', { ...CELL, range: 'B2:C5', values: [[1]] }, '4 行 × 2 列'],
  ['xlsx', 'sheet_write', { ...CELL, values: [[Infinity]] }, '有限值'],
  ['xlsx', 'sheet_write', { ...CELL, values: [[{ formula: '=1' }]] }, '单元格只能是'],
  ['xlsx', 'sheet_write', { ...CELL, values: [['a\v']] }, '控制字符'],
  ['pptx', 'slides_set_text', { edits: [{ ...BOX, slide: undefined }] }, 'edits[0].slide 必填'],
  ['pptx', 'slides_set_text', { edits: [BOX, BOX] }, '位置有重叠'],
  ['docx', 'editor_execute', { ...COMMAND, documentHash: HASH.toUpperCase() }, '命令参数不合法'],
  ['xlsx', 'editor_execute', { ...COMMAND, anchor: {} }, '命令参数不合法'],
  ['docx', 'editor_execute', { ...COMMAND, arguments: [{ text: 'a\0' }] }, '控制字符'],
  ['text', 'editor_capabilities', {}, '纯文本使用 text_read/text_replace'],
  ['pptx', 'editor_capabilities', {}, '编辑器还未就绪'],
])('in %s, %s refuses case %#', async ([kind, tool, args, message]) => {
  const { call, manager } = setUp({ kind })
  expect((await call(tool, args)).message).toContain(message)
  // A refusal has to come before the write is announced to the manager.
  expect(manager.markAgentWrite).not.toHaveBeenCalled()
})

test('a view that is loading refuses reads, and a preview refuses writes even then', async () => {
  // Both reasons to refuse hold at once, which shows the one that each kind of tool reports: a
  // read names the loading, a write the preview.
  const { call } = setUp({ kind: 'docx', mode: 'preview', state: 'loading' })
  expect((await call('list_edits')).code).toBe('EDITOR_NOT_READY')
  expect((await call('save_file')).code).toBe('READ_ONLY_VIEW')
})

test('an editor that does not answer is listed with the others', async () => {
  const { call, manager } = setUp({})
  Object.assign(manager, {
    listEditors: () => ['hung', 'dirty'].map(fileId => ({ fileId, mode: 'edit' })),
    // The rejection for "hung" must not fail the whole list; that file counts as having no unsaved
    // changes.
    editorHasUnsavedChanges: async (id: string) => id === 'dirty' || Promise.reject(new Error()),
  })
  expect((await call('get_pool_status')).files).toMatchObject([
    { unsaved: false },
    { unsaved: true },
  ])
})

test.each(['destroyed', 'render-process-gone'])(
  'a call ends at once when its page reports %s',
  async event => {
    const { call, page } = setUp({ kind: 'xlsx' })
    // Never settles, as with a page that hangs. Without the event, only the time limit of a minute
    // would end the call.
    page.executeJavaScript = () => new Promise(() => {})
    const answer = call('sheet_read', { range: 'A1' })
    // The call attaches its listeners after some waits of its own, and an event emitted earlier
    // would be lost.
    await vi.waitUntil(() => page.listenerCount(event))
    page.emit(event)
    expect((await answer).code).toBe('EDITOR_NOT_READY')
    // The listeners for both events must be gone, or they would pile up with each call.
    expect(page.eventNames()).toEqual([])
  },
)

// The numbers are the first and last row, then the first and last column, from 0 and inclusive. "
// c5:b02 " has its corners swapped: rows 2 to 5 give 1 and 4, columns B to C give 1 and 2. ZZZ is
// column 26 × 676 + 26 × 26 + 26 = 18278, so index 18277. CV is column 100, so A1:CV50 has exactly
// the 5000 cells allowed, and one more row makes 5100.
test.for<[unknown, number[] | string]>([
  [' c5:b02 ', [1, 4, 1, 2]],
  ['ZZZ1', [0, 0, 18277, 18277]],
  ['A1:CV50', [0, 49, 0, 99]],
  ['A1:CV51', '一次最多 5000'],
  [{ startRow: 0, endRow: 2 ** 32 - 1, startColumn: 0, endColumn: 2 ** 32 - 1 }, '一次最多 5000'],
  [{ startRow: 3, endRow: 1, startColumn: 0, endColumn: 0 }, 'range 必须是'],
  [{ startRow: 2 ** 53, endRow: 2 ** 53, startColumn: 0, endColumn: 0 }, 'range 必须是'],
  ['A0', 'range 必须是'],
  ['B2 : C5', 'range 必须是'],
])('the range %j', ([range, expected]) => {
  if (typeof expected === 'string') expect(() => rangeArg(range)).toThrow(expected)
  else expect(Object.values(rangeArg(range))).toEqual(expected)
})

describe('sheets', () => {
  /** One row, of which a region is one cell. */
  function setUpSheet(fileName = 'a.xlsx', more?: Partial<SheetsAgent>) {
    const cells: object[] = [{ value: 'a' }, { value: 'b' }]
    // Looks only at the first column of the range. The address is "A1" for every region, which is
    // why the log further down shows that even for an edit of B1.
    const regionOf = (range: CellRegion) => {
      const text = JSON.stringify([[{ value: null, formula: null, ...cells[range.startColumn] }]])
      return { sheetId: 's', sheetName: '表', a1: 'A1', range, text }
    }
    const agent: Partial<SheetsAgent> = {
      read: ({ range }) => regionOf(range),
      write({ range, expectedText, cells: [row] }) {
        // Compares and writes in one step, as a page must, so that a cell changed since it was
        // read is left alone.
        if (expectedText !== regionOf(range).text) return { error: 'STALE_SELECTION' }
        cells[range.startColumn] = row![0]!
        return regionOf(range)
      },
      ...more,
    }
    const { call, ...rest } = setUp({ kind: 'xlsx', fileName }, agent)
    async function write(range: string, value: unknown) {
      const { hash } = await call('sheet_read', { range })
      // The hash goes back in upper case, which `hashArg` has to accept.
      return call('sheet_write', { range, originalHash: hash.toUpperCase(), values: [[value]] })
    }
    return { call, cells, write, ...rest }
  }

  test('edits are undone in any order, while their inputs are unchanged', async () => {
    const { call, cells, manager, write } = setUpSheet()
    const undo = ({ editId }: { editId: string }) => call('undo_edit', { editId })
    // Written one after the other, so both edits of B1 are in the log and the newer one covers the
    // older.
    const [formula, older, newer] = [
      await write('A1', '=B1'),
      await write('B1', '='),
      await write('B1', 2),
    ]
    expect(formula).toMatchObject({ cells: [[{ formula: '=B1' }]], saved: true })
    // A lone equals sign is text, not a formula.
    expect(older.cells).toEqual([[{ value: '=', formula: null }]])
    expect(manager.markAgentWrite.mock.calls).toEqual([['v'], ['v'], ['v']])

    // Changes the result of the formula but not the formula, as a recalculation does. That must
    // not stand in the way of its undo.
    Object.assign(cells[0]!, { value: 'calculated anew' })
    expect((await undo(formula)).undone).toBe(true)
    expect((await undo(formula)).code).toBe('UNDO_NOT_AVAILABLE')
    // B1 now holds the 2 of the newer edit, so the older one can be undone only after that.
    expect((await undo(older)).code).toBe('CHANGED_AFTER_EDIT')
    await undo(newer)
    // The list runs from newest to oldest, and `latest` marks the newest edit that is not undone
    // yet.
    expect((await call('list_edits')).edits).toMatchObject([
      { editId: newer.editId, undone: true, latest: false },
      { editId: older.editId, undone: false, latest: true, summary: '写入 表!A1' },
      { editId: formula.editId, undone: true, latest: false },
    ])
    // Without an ID the latest edit is taken, here the older one of B1, whose text is back since
    // the newer one was undone.
    await call('undo_edit')
    expect(cells).toMatchObject([{ value: 'a', formula: null }, { value: 'b' }])
  })

  test('a stale hash writes nothing, and the log keeps twenty edits', async () => {
    const { call, cells, write } = setUpSheet()
    expect((await call('sheet_write', { ...CELL, values: [[1]] })).code).toBe('STALE_SELECTION')
    expect(cells[0]).toEqual({ value: 'a' })
    const { editId } = await write('A1', 0)
    // The log keeps 20 edits of a view, so these push out the one before them, which can then no
    // longer be undone.
    for (let count = 0; count < 20; count++) await write('B1', count)
    expect((await call('undo_edit', { editId })).code).toBe('UNDO_NOT_AVAILABLE')
  })

  // "toString" is inherited by every plain object, so it must not pass for a known code when the
  // message is looked up.
  test.for<[string, () => unknown, string, string]>([
    ['a known code', () => ({ error: 'SHEET_NOT_FOUND' }), 'SHEET_NOT_FOUND', '找不到该工作表'],
    ['an unknown code', () => ({ error: 'toString' }), 'WRITE_FAILED', '没有接受'],
    ['an exception', () => Promise.reject(new Error()), 'EDITOR_NOT_READY', '表格页面暂时无法访问'],
  ])("the page's refusal by %s", async ([, read, code, text]) => {
    const answer = await setUpSheet('a.xlsx', { read } as never).call('sheet_read', CELL)
    expect(answer).toEqual({ code, message: expect.stringContaining(text) })
  })

  // The capabilities can be refused, as nothing has happened yet. A write has already changed the
  // sheet when its answer proves too long, and an error would make the agent believe that it had
  // not.
  test('a name without end is not handed to an agent, but a write that returns one was made', async () => {
    const sheetName = 'x'.repeat(20_000_000)
    const { call, write } = setUpSheet('a.xlsx', {
      nativeCommand: () => ({ snapshot: '', commands: [], context: { sheetName } }),
      write: ({ sheetId, range }) => ({ sheetId, sheetName, a1: 'A1', range, text: '[[]]' }),
    })
    expect((await call('editor_capabilities')).message).toContain('太多')
    expect(await write('A1', 1)).toMatchObject({ sheetName, saved: true })
  })

  test.for([
    ['loads', 'ready', true, true],
    ['loads in a page that was not throttled', 'ready', false, true],
    ['goes away', new Error('gone'), true, false],
    ['never finishes loading', 'loading', true, false],
  ] as const)('the save of a delimited sheet that %s', async ([, outcome, isThrottled, saved]) => {
    // `using` restores the real clock when the test ends, also when it fails.
    using clock = vi.spyOn(performance, 'now')
    const cancelCsvSave = vi.fn()
    // The first answer is "loading", whatever the case, so the save has to ask at least twice.
    const prepareCsvSave = vi.fn().mockReturnValueOnce('loading')
    const { manager, page, write } = setUpSheet('A.CSV', { prepareCsvSave, cancelCsvSave })
    page.isThrottled = isThrottled
    prepareCsvSave.mockImplementation(() => {
      // Throws as long as the page is throttled, so a save succeeds only if it has lifted the
      // throttling before it asks again.
      if (outcome instanceof Error || page.isThrottled) throw outcome
      // Each further question takes a minute by the played clock, so that the case that never
      // loads runs into its time limit at once.
      clock.mockReturnValue(performance.now() + 60_000)
      return outcome
    })
    const answer = await write('A1', 1)
    // The write stands even when its save fails: the answer then has `saved: false` and the reason
    // in `saveError`.
    expect([answer.saved, 'saveError' in answer]).toEqual([saved, !saved])
    expect(manager.saveEditor).toHaveBeenCalledTimes(Number(saved))
    // What was prepared is taken back once in every case, also after success.
    expect(cancelCsvSave).toHaveBeenCalledOnce()
    // Throttling returns to what it was, which for the second case means that it stays off.
    expect(page.isThrottled).toBe(isThrottled)
  })

  test('each of two saves at once skips the question about the format', async () => {
    // One flag for the whole page, which a single save uses up. Were the two saves to overlap as
    // prepare, prepare, save, save, the second would find it cleared, so they have to run one
    // after the other.
    let isSkipped = false
    const { call, manager } = setUpSheet('a.csv', {
      prepareCsvSave() {
        isSkipped = true
        return 'ready'
      },
      cancelCsvSave: () => (isSkipped = false),
    })
    manager.saveEditor.mockImplementation(async () => {
      const isSaved = isSkipped
      isSkipped = false
      return isSaved
    })
    const answers = await Promise.all([call('save_file'), call('save_file')])
    expect(answers).toMatchObject([{ saved: true }, { saved: true }])
  })

  test('a native command gets its arguments as data, and the snapshot that was compared', async () => {
    const nativeCommand = vi.fn().mockReturnValue({ applied: true })
    // The first call gets a snapshot that does not match its hash and stops there. The second gets
    // the matching one and goes on to the command, which is rejected.
    nativeCommand.mockReturnValueOnce({ snapshot: 'changed' }).mockReturnValueOnce({ snapshot: '' })
    nativeCommand.mockReturnValueOnce({ error: 'COMMAND_REJECTED', detail: 'why' })
    const { call } = setUpSheet('a.xlsx', { nativeCommand })
    // Parsing makes `__proto__` an own key, while an object literal would set the prototype. It
    // must arrive in the page as a key like any other.
    const input = { ...COMMAND, arguments: JSON.parse('{"__proto__":{"a":1}}') }
    expect((await call('editor_execute', input)).code).toBe('STALE_DOCUMENT')
    expect((await call('editor_execute', input)).message).toBe('编辑器未接受该命令：why')
    // The last call is the command itself; the one before it only asked for the snapshot.
    const [sent] = nativeCommand.mock.lastCall!
    expect([Object.keys(sent.arguments), sent.expectedSnapshot]).toEqual([['__proto__'], ''])
    nativeCommand.mockReturnValueOnce({ snapshot: '' })
    expect(await call('editor_execute', input)).toEqual({ fileId: 'v', applied: true, saved: true })
  })
})

describe('slides', () => {
  /** Two slides with one text box each. */
  function setUpDeck() {
    // The newest step comes last and holds the present deck. The first entry is the untouched
    // deck, so a length of 1 means that everything was undone.
    const history = [{ id: 0, texts: ['one', 'two'] }]
    let steps = 0
    const read = () =>
      history.at(-1)!.texts.map((text, index) => ({
        index,
        elements: [{ id: `box${index}`, type: 'text', placeholder: null, text }],
      }))
    const agent: SlidesAgent<SlideTexts[]> = {
      ready: () => true,
      read,
      applyTxn({ ops }) {
        const texts = [...history.at(-1)!.texts]
        for (const { target, paragraphs } of ops) {
          // Joins paragraphs with a visible sign, so that a new paragraph can be told from a line
          // break within one.
          texts[target.slide] = paragraphs.map(({ runs }) => runs[0]!.text).join('¶')
        }
        history.push({ id: ++steps, texts })
        return { applied: true, slides: read() }
      },
      pushDeck: vi.fn(),
      historyTop: () => history.at(-1)!.id,
      undo: () => history.pop() && read(),
      nativeCommand: () => ({ applied: true }),
    }
    return { agent, history, ...setUp({ kind: 'pptx' }, agent) }
  }
  // Agents count slides from 1, while the boxes are numbered from 0: slide 1 has "box0".
  const edit = (slide: number, old: string, text: string) => ({
    slide,
    elementId: `box${slide - 1}`,
    originalHash: fingerprint(old),
    text,
  })

  test('reading picks slides and boxes', async () => {
    const { call } = setUpDeck()
    expect((await call('slides_read', { elementId: 'box1' })).slides).toMatchObject([
      { slide: 2, elements: [{ elementId: 'box1', hash: fingerprint('two') }] },
    ])
    // A missing slide is an error when it is asked for alone. Together with a box it is just a
    // search that finds nothing.
    expect((await call('slides_read', { slide: 9 })).message).toContain('：没有第 9 页')
    expect((await call('slides_read', { slide: 9, elementId: 'box1' })).slides).toEqual([])
  })

  test('a batch is written whole or not at all, and undone only from the top', async () => {
    const { agent, call, history } = setUpDeck()
    const set = (...edits: object[]) => call('slides_set_text', { edits })
    // Only the second edit is stale, yet the first must not be written either. The next edit
    // proves that, as it still finds "one" on slide 1.
    const stale = await set(edit(1, 'one', 'x'), edit(2, 'three', 'x'))
    expect(stale.message).toContain('第 2 处修改（slides_set_text')
    const older = await set(edit(1, 'one', 'a\v\nb'))
    // The line feed starts a new paragraph, and the vertical tab stays as a line break within the
    // first.
    expect(older.edits).toEqual([
      { slide: 1, elementId: 'box0', text: 'a\v¶b', hash: fingerprint('a\v¶b') },
    ])
    await set(edit(2, 'two', 'c'))
    // The answer to an edit carries its `editId`, so it can serve as the arguments. A newer step
    // lies above this edit, hence the refusal.
    expect((await call('undo_edit', older)).message).toContain('：文字类与幻灯片只能')

    // A step of the user on top. The newest step is no longer the one logged with the edit, so an
    // undo would take back his typing.
    history.push({ id: -1, texts: ['typed', 'c'] })
    expect((await call('undo_edit')).code).toBe('CHANGED_AFTER_EDIT')
    history.pop()
    await call('undo_edit')
    await call('undo_edit')
    expect(history).toHaveLength(1)
    // After an undo the resulting deck must be pushed, as after a write.
    expect(agent.pushDeck).toHaveBeenLastCalledWith(agent.read())
  })
  /** As an agent whose deck lives in another process. `intervene` runs before each of its answers. */
  function setUpLaterDeck() {
    const deck = setUpDeck()
    const { agent, history } = deck
    // Taken out before `Object.assign` replaces them, or the new methods would call themselves.
    const { read, historyTop, applyTxn, undo } = agent
    const intervene = vi.fn()
    const later = async <Answer>(answer: () => Answer) => {
      // Runs between the question and the answer, which is where a change by the user can slip in.
      await intervene()
      return answer()
    }
    const edited = () => ({ texts: read() as SlideTexts[], historyTop: historyTop() as number })
    Object.assign(agent, {
      read: () => later(read),
      historyTop: () => later(historyTop),
      applyTxn: (transaction: SlidesTransaction, expected: string[]) =>
        later(() => {
          // Finds the first operation whose slide no longer has the expected text. Its index is
          // the answer, and nothing of the batch is applied.
          const stale = transaction.ops.findIndex(
            ({ target }, at) => history.at(-1)!.texts[target.slide] !== expected[at],
          )
          if (stale >= 0) return { applied: false, stale }
          applyTxn(transaction, expected)
          return { applied: true, slides: edited() }
        }),
      undo: (top: number) =>
        later(() => (historyTop() === top && undo(top) ? edited() : undefined)),
    })
    // Its ID is negative, as the history is never empty here, so it cannot equal that of an
    // agent's step, which counts up from 1.
    const type = () => history.push({ id: -history.length, texts: ['typed', 'two'] })
    return { ...deck, intervene, type }
  }

  test('what the user types while an agent reads or writes is neither overwritten nor undone', async () => {
    const { call, history, intervene, type } = setUpLaterDeck()
    const set = (...edits: object[]) => call('slides_set_text', { edits })
    // The first answer, to the read, comes undisturbed. The user types just before the second, so
    // the write meets a deck other than the one that was read.
    intervene.mockReturnValueOnce(undefined).mockImplementationOnce(type)
    // The slides are in reverse order, so that the message must count by the place in the request
    // and not by the slide.
    const stale = await set(edit(2, 'two', 'b'), edit(1, 'one', 'a'))
    expect([stale.code, stale.message]).toEqual([
      'STALE_SELECTION',
      expect.stringContaining('第 2 处修改（slides_set_text'),
    ])
    history.pop()

    expect((await set(edit(1, 'one', 'a'))).edits).toMatchObject([{ text: 'a' }])
    // The typing again falls between the first answer and the second, after the undo has begun.
    intervene.mockReturnValueOnce(undefined).mockImplementationOnce(type)
    expect((await call('undo_edit')).code).toBe('CHANGED_AFTER_EDIT')
    expect(history.at(-1)!.texts).toEqual(['typed', 'two'])
    history.pop()
    // The refused attempt must not have marked the edit as undone, so it works once the typed step
    // is gone.
    expect((await call('undo_edit')).undone).toBe(true)
    expect(history).toHaveLength(1)
  })
})
