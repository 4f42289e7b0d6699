import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { buildSync } from 'esbuild'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { isVideoEntry, videoPath } from './entry'
import { hashOf } from './project/files'
import {
  createProject,
  ELEMENT_TARGET,
  ENDLESS,
  endlessTarget,
  HEADING,
  headingTarget,
  serve,
  sourceWorkerScript,
} from './project.fixture'
import { withVideoEntry, withVideoProject } from './project-lock'
import { readSource } from './source/sources'

const OLD = '{"version":2}'

/** Every file below the folder with its content. */
function contentOf(folder: string): Record<string, string> {
  const entries = fs.readdirSync(folder, { recursive: true, withFileTypes: true })
  return Object.fromEntries(
    entries
      .filter(entry => entry.isFile())
      .map(({ parentPath, name }) => path.join(parentPath, name))
      .map(file => [path.relative(folder, file), fs.readFileSync(file, 'utf8')]),
  )
}

describe('editing', () => {
  it('changes only the heading, again by the same name, and comes back after a restart', async () => {
    const { workspace, read } = createProject()
    const service = serve(workspace)
    const first = await service.open('task')
    expect(first).toMatchObject({ canUndo: false, canRedo: false })
    const target = await headingTarget(service)
    const second = await service.applyDesigns('task', first.revision, [
      { ...target, patch: { text: '早安' } },
    ])
    expect(read('src/Intro.tsx')).toBe('export default () => <h1>{"早安"}</h1>\n')
    const third = await service.applyDesigns('task', second.revision, [
      { ...target, patch: { text: '晚安' } },
      { ...ELEMENT_TARGET, patch: { text: 'bye' } },
    ])
    expect(read('src/Intro.tsx')).toContain('晚安')

    const restarted = serve(workspace)
    expect(await restarted.open('task')).toEqual(third)
    await restarted.history('task', third.revision, 'undo')
    const undone = await restarted.history('task', second.revision, 'undo')
    expect(undone).toEqual({ ...first, canRedo: true })
    expect(read('src/Intro.tsx')).toBe(HEADING)
    await restarted.history('task', first.revision, 'redo')
    expect(await restarted.history('task', second.revision, 'redo')).toEqual(third)
  })

  it('tells which changes of an earlier revision it has, until others change the project', async () => {
    const file = 'src/Intro.tsx'
    const code =
      "const a = '一'\nexport default () => <div><h1>{a}</h1><h2>{a}</h2><p>二</p><b>{a}</b></div>\n"
    const { workspace, read, write } = createProject({ [file]: code })
    const service = serve(workspace)
    const { target } = ELEMENT_TARGET
    const places = readSource(code, file).places.filter(({ tag }) => tag !== 'div')
    const designs = places.map(({ id: sourceId }) => ({
      ...{ sceneId: 'intro', frame: 0, sourceId, target },
      instance: { path: [{ sourceId }] },
      original: { color: '#000000', text: '一' },
      patch: { text: '三', color: '#ff0000' },
    }))
    const unwritten = designs.pop()!
    const all = [...designs, { ...ELEMENT_TARGET, patch: { text: '三' } }]
    const { revision: since } = await service.open('task')
    const { revision } = await service.applyDesigns('task', since, all)
    const ask = async (design: { patch: object }, now = revision) => {
      const question = { ...design, original: { color: '#000000' }, since }
      return (await service.inspect('task', now, question)).isWritten
    }
    expect(await Promise.all(all.map(design => ask(design)))).toEqual([true, true, true, true])
    const other = all.map(design => ({ ...design, patch: { text: '四' } }))
    const answers = await Promise.all([...other, unwritten].map(design => ask(design)))
    expect(answers).toEqual(Array(5).fill(false))

    write(file, `${read(file)}\n`)
    expect(await ask(all[0]!, (await service.open('task')).revision)).toBeUndefined()
  })

  it('tells whether the picture shows a change of a single text, until others move that', async () => {
    const file = 'src/Intro.tsx'
    const film = (cards: string) => `const Card = ({ name }) => <b lang={name}>{name}</b>
      export default () => <main>${cards}</main>`
    const cards = '<Card name="一" /><Card name="二" />'
    const { workspace, write } = createProject({ [file]: film(cards) })
    const service = serve(workspace)
    const [text, main, , card] = readSource(film(cards), file).places.map(({ id }) => id)
    const { target } = ELEMENT_TARGET
    const instance = { path: [main, card, text].map(sourceId => ({ sourceId })) }
    const known = { sceneId: 'intro', frame: 0, sourceId: text, instance, target }
    const edit = { ...known, original: { text: '二' }, patch: { text: '新' } }
    const { revision: before } = await service.open('task')
    const { revision: since } = await service.applyDesigns('task', before, [edit])
    const isShownIn = async (cards: string) => {
      write(file, film(cards))
      const { revision } = await service.open('task')
      return (await service.inspect('task', revision, { ...edit, since })).isShown
    }
    expect(await isShownIn(`${cards}<p>三</p>`)).toBe(true)
    expect(await isShownIn(cards.replace('"二"', '"三"'))).toBe(false)
  })

  it.each([
    ['have moved it', "const price = '35 元'", '<b>新品</b><p>特价</p><p>{price}</p>', false],
    ['have gone on with it', "const price = '25 元'", '<p>{price}</p>', false],
    ['have put the old one back', "const price = '30 元'", '<b>新品</b><p>{price}</p>', true],
    ['have added to the old one', "const price = '30 元，仅限三天'", '<p>{price}</p>', true],
  ])("tells whether the user's price was taken back, after others %s", async (...row) => {
    const [, head, content, isTakenBack] = row
    const file = 'src/Intro.tsx'
    const film = (head: string, content: string) =>
      `${head}\nexport default () => <main>${content}</main>`
    const before = film("const price = '30 元'", '<p>{price}</p>')
    const { workspace, write, read } = createProject({
      [file]: before,
      'src/End.tsx': film('', '<p>30 元</p>'),
      'orvo-video.json': JSON.stringify({
        format: 'lattice',
        scenes: { intro: file, end: 'src/End.tsx' },
      }),
    })
    const service = serve(workspace)
    const [main, text] = readSource(before, file).places.map(({ id }) => ({ sourceId: id }))
    const { target } = ELEMENT_TARGET
    const known = { sceneId: 'intro', frame: 0, ...text, instance: { path: [main, text] }, target }
    const edit = { ...known, patch: { text: '35 元' } }
    const first = await service.open('task')
    const { revision: since } = await service.applyDesigns('task', first.revision, [edit])
    expect(read(file)).toContain('const price = "35 元"')
    write(file, film(head, content))
    const { revision } = await service.open('task')
    const answer = await service.inspect('task', revision, { ...edit, words: '30 元', since })
    expect(answer.isTakenBack).toBe(isTakenBack)
  })

  it('records the states of one text, each counted from the source', async () => {
    const { workspace, read } = createProject()
    const service = serve(workspace)
    const target = await headingTarget(service)
    const { revision } = await service.open('task')
    const patches = [{ color: '#ff0000' }, { color: '#ff0000' }, {}, { text: 'a' }]
    const designs = patches.map(patch => ({ ...target, patch }))
    let state = await service.applyDesigns('task', revision, designs, true)
    expect(read('src/Intro.tsx')).toBe('export default () => <h1>{"a"}</h1>\n')
    const seen: string[] = []
    while (state.canUndo) {
      state = await service.history('task', state.revision, 'undo')
      seen.push(read('src/Intro.tsx'))
    }
    expect(seen).toEqual([HEADING, expect.stringContaining('#ff0000'), HEADING])
  })

  it('removes the overrides of the older form, and brings them back', async () => {
    const { workspace, read, write } = createProject()
    const film = JSON.parse(read('project.json'))
    film.scenes[0].transforms = [{ target: ELEMENT_TARGET.target, x: 1, y: 2 }]
    const text = `\uFEFF${JSON.stringify({ ...film, author: 'me' })}` // as some editors write it
    write('project.json', text)
    const service = serve(workspace)
    const before = await service.open('task')
    expect(before.legacyTransforms).toBe(1)
    const after = await service.discardLegacy('task', before.revision)
    expect(after).not.toHaveProperty('legacyTransforms')
    expect(JSON.parse(read('project.json')).author).toBe('me')
    expect(await service.history('task', after.revision, 'undo')).toEqual({
      ...before,
      canRedo: true,
    })
    expect(read('project.json')).toBe(text)
  })

  it('moves by the translation that the picture showed', async () => {
    const { workspace, read } = createProject()
    const service = serve(workspace)
    const { revision } = await service.open('task')
    const move = {
      ...(await headingTarget(service)),
      dx: 1.5,
      dy: -2,
      renderedTranslate: { x: 10, y: 0 },
    }
    await service.move('task', revision, move)
    expect(read('src/Intro.tsx')).toContain('translate: "11.5px -2px"')
  })
})

it('goes on after sources that would be traced for ever', async () => {
  const { workspace } = createProject(ENDLESS)
  const service = serve(workspace, undefined, 3000)
  const { revision } = await service.open('task')
  await expect(service.inspect('task', revision, endlessTarget())).rejects.toThrow(/过于复杂/)
  const heading = await headingTarget(service)
  expect((await service.inspect('task', revision, heading)).fields.text).toBe(true)
})

it('writes nothing when anything speaks against it', async () => {
  const { workspace } = createProject()
  let canWrite = true
  const service = serve(workspace, async () => canWrite)
  const { revision } = await service.open('task')
  const good = { ...(await headingTarget(service)), patch: { text: 'a' } }
  const before = contentOf(workspace)
  const designs: [string, unknown[], RegExp][] = [
    [revision, [good, { ...good, patch: { opacity: 2 } }], /不透明度/],
    [
      revision,
      [good, { ...good, sourceId: `n${'0'.repeat(24)}`, instance: undefined }],
      /重新选择/,
    ],
    [revision, [good, { ...ELEMENT_TARGET, elementId: 'other', patch: { text: 'a' } }], /重新选择/],
    ['0'.repeat(64), [good], /已变化/],
    [revision, [], /无效/],
    [revision, [{ ...good, patch: {} }], /无效/],
  ]
  for (const [at, list, message] of designs)
    await expect(service.applyDesigns('task', at, list)).rejects.toThrow(message)
  canWrite = false
  await expect(service.applyDesigns('task', revision, [good])).rejects.toThrow(/任务/)
  await expect(service.open('other')).rejects.toThrow(/无法访问/)
  expect(contentOf(workspace)).toEqual(before)
})

it('keeps what somebody else writes at the last moment', async () => {
  const { workspace, read, write } = createProject()
  const other = `${read('project.json')}\n`
  let questions = 0
  const service = serve(workspace, async () => {
    if (++questions === 2) write('project.json', other)
    return true
  })
  const { revision } = await service.open('task')
  await expect(service.edit('task', revision, 'bye', { x: 5 })).rejects.toThrow(/已变化/)
  expect(read('project.json')).toBe(other)
  const left = fs.readdirSync(path.join(workspace, '.video-workspace'))
  expect(left).toEqual(['blobs'])

  questions = 0
  const { revision: now } = await service.open('task')
  const held = Object.assign(new Error('held by a virus scanner'), { code: 'EPERM' })
  const remove = vi.spyOn(fs.promises, 'rm').mockRejectedValue(held)
  onTestFinished(() => remove.mockRestore())
  await expect(service.edit('task', now, 'bye', { x: 5 })).rejects.toThrow(/已变化/)
})

it('still plays a project whose history is damaged, and writes nothing to it', async () => {
  const { workspace } = createProject()
  const service = serve(workspace)
  const { revision } = await service.open('task')
  await service.edit('task', revision, 'bye', { x: 5 })
  const history = path.join(workspace, '.video-workspace', 'history.json')
  for (const text of [
    '{',
    '[]',
    fs.readFileSync(history, 'utf8').replace('"cursor":1', '"cursor":9'),
  ]) {
    fs.writeFileSync(history, text)
    const state = await service.open('task')
    expect(state).toMatchObject({ canUndo: false, readOnlyReason: expect.stringContaining('历史') })
    await expect(service.edit('task', state.revision, 'bye', { x: 6 })).rejects.toThrow(/历史/)
  }
})

it('opens whatever somebody has put into its store', async () => {
  const { workspace } = createProject()
  const service = serve(workspace)
  const { revision } = await service.open('task')
  await service.edit('task', revision, 'bye', { x: 5 })
  const store = path.join(workspace, '.video-workspace')
  const outside = path.join(workspace, 'outside.txt')
  fs.writeFileSync(outside, 'after')
  fs.writeFileSync(path.join(store, 'blobs', hashOf('before')), 'before')
  const files = ['../outside.txt', 'project.json', 'gone'].map(path => ({
    path,
    before: hashOf('before'),
    after: hashOf('after'),
  }))
  const journals = [
    { kind: 'files', id: crypto.randomUUID(), files },
    { kind: 'publication', id: crypto.randomUUID() },
    { kind: 'publication', id: '../..' },
    'text',
  ]
  for (const journal of journals) {
    fs.writeFileSync(path.join(store, 'journal.999999999.json'), JSON.stringify(journal))
    expect(await service.open('task')).toHaveProperty('revision')
    expect(fs.readFileSync(outside, 'utf8')).toBe('after')
  }
  fs.rmSync(store, { recursive: true })
  fs.symlinkSync(scratchFolder(), store)
  const state = await service.open('task')
  await expect(service.edit('task', state.revision, 'bye', { x: 6 })).rejects.toThrow(/范围/)
})

it('opens at once after a journal that names a folder, or one file again and again', async () => {
  const { workspace, read } = createProject()
  const blobs = path.join(workspace, '.video-workspace', 'blobs')
  const before = '0'.repeat(64)
  fs.mkdirSync(blobs, { recursive: true })
  fs.writeFileSync(path.join(blobs, before), '')
  fs.truncateSync(path.join(blobs, before), 2 ** 25)
  const change = { path: 'src/Intro.tsx', before, after: hashOf(HEADING) }
  for (const files of [[{ ...change, path: 'src' }], Array(1000).fill(change)]) {
    const journal = JSON.stringify({ kind: 'files', id: crypto.randomUUID(), files })
    fs.writeFileSync(path.join(blobs, '..', 'journal.999999999.json'), journal)
    await serve(workspace).open('task')
  }
  expect(read('src/Intro.tsx')).toBe(HEADING)
})

it('undoes no step that names more than a project can hold', async () => {
  const { workspace } = createProject()
  const service = serve(workspace)
  const { revision } = await service.open('task')
  const store = path.join(workspace, '.video-workspace')
  const large = Buffer.alloc(2 ** 25)
  const change = { path: 'src/Intro.tsx', before: hashOf(large), after: hashOf(HEADING) }
  fs.mkdirSync(path.join(store, 'blobs'), { recursive: true })
  fs.writeFileSync(path.join(store, 'blobs', change.before), large)
  const step = { before: '0'.repeat(64), after: revision, files: Array(5).fill(change) }
  const history = { version: 1, writtenBy: crypto.randomUUID(), revision, cursor: 1, steps: [step] }
  fs.writeFileSync(path.join(store, 'history.json'), JSON.stringify(history))
  await expect(service.history('task', revision, 'undo')).rejects.toThrow(/损坏/)
})

const KNOWN = '00000000-0000-4000-8000-000000000000'
it.each([...['', 'blobs', 'edits', 'previous', 'publishing', 'outputs'], `previous/${KNOWN}`])(
  'touches nothing to which a project links by its store/%s',
  async place => {
    const { workspace } = createProject()
    const store = path.join(workspace, '.video-workspace')
    const documents = path.join(workspace, 'documents')
    for (const name of [
      '.key',
      'letter.txt',
      'blobs/letter.txt',
      `${KNOWN}/.key`,
      'edits/a/b.txt',
    ]) {
      const file = path.join(documents, name)
      fs.mkdirSync(path.dirname(file), { recursive: true })
      fs.writeFileSync(file, name)
    }
    const before = contentOf(documents)
    const link = path.join(store, place)
    fs.mkdirSync(path.dirname(link), { recursive: true })
    fs.symlinkSync(documents, link)
    const journal = JSON.stringify({ kind: 'publication', id: KNOWN })
    fs.writeFileSync(path.join(store, 'journal.999999999.json'), journal)
    if (!place) before['journal.999999999.json'] = journal

    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 50 * 86_400_000 })
    onTestFinished(() => void vi.useRealTimers())
    const service = serve(workspace)
    await service.tidy('task')
    const { revision } = await service.open('task')
    await service.edit('task', revision, 'bye', { x: 5 }).catch(() => {})
    await service.tidy('task')
    expect(contentOf(documents)).toEqual(before)
  },
)

it('edits a project whose work folder is reached through a link', async () => {
  const { workspace } = createProject()
  const link = path.join(scratchFolder(), 'link')
  fs.symlinkSync(workspace, link)
  const service = serve(link)
  const { revision } = await service.open('task')
  const edited = await service.edit('task', revision, 'bye', { x: 5 })
  expect(await service.history('task', edited.revision, 'undo')).toMatchObject({ revision })
})

it('removes the copies that agents have left, in their time', async () => {
  const { workspace } = createProject()
  const store = path.join(workspace, '.video-workspace')
  const left = [
    'edits/copy/a.txt',
    'publishing/copy/a.txt',
    'outputs/a.mp4',
    'outputs/b.mp4.partial/a',
  ]
  const kept = ['outputs/c.mp4', 'outputs/c.json', 'previous/copy/a.txt', 'notes/a.json']
  for (const name of [...left, ...kept]) {
    fs.mkdirSync(path.dirname(path.join(store, name)), { recursive: true })
    fs.writeFileSync(path.join(store, name), '')
  }
  const service = serve(workspace)
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  for (const [days, files] of [
    [0, [...left, ...kept]],
    [2, ['edits/copy/a.txt', ...kept]],
    [31, kept],
  ] as const) {
    vi.setSystemTime(Date.now() + days * 86_400_000)
    await service.tidy('task')
    expect(Object.keys(contentOf(store)).sort()).toEqual([...files].sort())
  }
})

it('starts a new history when somebody else has changed the project', async () => {
  const { workspace, write } = createProject()
  const service = serve(workspace)
  const { revision } = await service.open('task')
  await service.edit('task', revision, 'bye', { x: 5 })
  write('src/Intro.tsx', `${HEADING}// changed`)
  const changed = await service.open('task')
  expect(changed.canUndo).toBe(false)
  const edited = await service.edit('task', changed.revision, 'bye', { x: 6 })
  const undone = await service.history('task', edited.revision, 'undo')
  expect(undone).toMatchObject({ revision: changed.revision, canUndo: false })
})

it.each([
  ['just written', 0],
  ['long known', 10_000],
])('notices every change of files that are %s', async (_, age) => {
  const { workspace, project, write } = createProject({ 'public/a/b.txt': '1' })
  const service = serve(workspace)
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + age })
  onTestFinished(() => void vi.useRealTimers())
  const a = path.join(project, 'public', 'a')
  const changes = [
    () => write('public/a/b.txt', '2'),
    () => write('public/a/c.txt', '2'),
    () => fs.rmSync(path.join(a, 'b.txt')),
    () => fs.renameSync(a, path.join(project, 'public', 'd')),
    () => fs.writeFileSync(a, '3'),
    () => fs.rmSync(a),
    () => fs.mkdirSync(a),
    () => write('public/a/b.txt', '1'),
  ]
  const seen = [(await service.open('task')).revision]
  for (const change of changes) {
    nextTickOfDisk(workspace)
    change()
    seen.push((await service.open('task')).revision)
  }
  // An empty folder is no content, and removing the file leaves what was there before it.
  expect(new Set(seen).size).toBe(changes.length - 1)
})

/** The disk's clock moves in steps of some milliseconds. */
function nextTickOfDisk(folder: string) {
  const file = path.join(folder, 'clock')
  const write = () => {
    fs.writeFileSync(file, '')
    return fs.statSync(file).ctimeMs
  }
  for (const now = write(); write() === now; );
}

it('lets everybody work on a project in the order of the calls', async () => {
  const { workspace } = createProject()
  const calls = Array.from({ length: 300 }, (_, call) => call)
  const done: number[] = []
  await Promise.all(calls.map(call => withVideoProject(workspace, () => done.push(call))))
  expect(done).toEqual(calls)
})

it('opens a project with thousands of journals, and leaves them alone', async () => {
  const { workspace } = createProject()
  const store = path.join(workspace, '.video-workspace')
  fs.mkdirSync(store, { recursive: true })
  const names = Array.from({ length: 9900 }, (_, i) => `journal.${5_000_000 + i}.json`)
  for (const name of names) fs.writeFileSync(path.join(store, name), '')
  await serve(workspace).open('task')
  expect(fs.readdirSync(store)).toEqual(expect.arrayContaining([names[0], names.at(-1)]))
})

describe('a project that can not be opened', () => {
  const scenes = (...list: object[]) =>
    JSON.stringify({ version: 2, width: 320, height: 180, fps: 30, scenes: list })
  const scene = { id: 'intro', name: '', durationFrames: 6, elements: [] }
  const deep = JSON.parse('['.repeat(2000) + ']'.repeat(2000))
  it.each<[string, Record<string, string>]>([
    ['PROJECT_FILE_INVALID', { 'project.json': '{' }],
    ['PROJECT_FILE_INVALID', { 'project.json': OLD.replace('2', '3') }],
    ['PROJECT_FILE_INVALID', { 'project.json': scenes(scene).replace('180', '{}') }],
    ['PROJECT_FILE_INVALID', { 'orvo-video.json': '{"format":"other"}' }],
    ['PROJECT_SCENES_INVALID', { 'project.json': scenes() }],
    ['PROJECT_SCENES_INVALID', { 'project.json': scenes(scene, scene) }],
    ['PROJECT_SIZE_INVALID', { 'project.json': scenes({ ...scene, durationFrames: 36_001 }) }],
    ['PROJECT_SIZE_INVALID', { 'project.json': scenes(scene).replace('180', '181') }],
    ['PROJECT_SIZE_INVALID', { 'project.json': scenes(scene).replace('30', '0.0005') }],
    ['PROJECT_FILE_INVALID', { 'project.json': scenes({ ...scene, deep }) }],
    ['PROJECT_FILE_INVALID', { 'project.json': scenes({ ...scene, many: Array(3e5).fill([]) }) }],
    ['PROJECT_TOO_LARGE', { 'project.json': scenes(scene) + ' '.repeat(2 ** 22) }],
    [
      'PROJECT_MODULE_MISSING',
      { 'orvo-video.json': '{"format":"lattice","scenes":{"intro":"../x.tsx"}}' },
    ],
  ])('%s', async (code, files) => {
    const { workspace } = createProject(files)
    await expect(serve(workspace).open('task')).rejects.toMatchObject({ code })
  })

  it('PROJECT_TOO_MANY_FILES, also for folders', async () => {
    const { workspace, project } = createProject()
    for (let i = 0; i < 5001; i++) fs.mkdirSync(path.join(project, `part${i}`))
    await expect(serve(workspace).open('task')).rejects.toMatchObject({
      code: 'PROJECT_TOO_MANY_FILES',
    })
  })

  it('PROJECT_LINK and PROJECT_MISSING', async () => {
    const { workspace, project } = createProject()
    fs.mkdirSync(path.join(project, 'public'))
    fs.symlinkSync('/etc/hosts', path.join(project, 'public', 'a.txt'))
    await expect(serve(workspace).open('task')).rejects.toMatchObject({ code: 'PROJECT_LINK' })
    fs.rmSync(project, { recursive: true })
    await expect(serve(workspace).open('task')).rejects.toMatchObject({ code: 'PROJECT_MISSING' })
  })
})

it('opens a project whose optional fields are wrong, as if they were absent', async () => {
  const elements = [
    { id: 'bye', text: '再见', x: 20, y: 20, fontSize: 24, color: '#ff0000', fontFamily: {} },
  ]
  const wrong = { name: 5, background: {}, transforms: 5, instanceEdits: {} }
  const scene = { id: 'end', durationFrames: 6, elements, ...wrong }
  const film = { version: 2, width: 320, height: 180, fps: 30, title: {}, scenes: [scene] }
  const { workspace } = createProject({ 'project.json': JSON.stringify(film) })
  const service = serve(workspace)
  const { revision, project } = await service.open('task')
  expect(project).not.toHaveProperty('title')
  expect(Object.keys(project.scenes[0]!).sort()).toEqual([
    'durationFrames',
    'elements',
    'id',
    'name',
  ])
  expect(project.scenes[0]).toMatchObject({ name: 'end' })
  const target = { ...ELEMENT_TARGET, frame: 0, patch: { text: 'a' } }
  const edited = await service.applyDesigns('task', revision, [target])
  expect(edited.project.scenes[0]!.elements[0]!.text).toBe('a')
})

it('keeps paths inside the folder', async () => {
  const folder = scratchFolder()
  fs.mkdirSync(path.join(folder, 'in'))
  fs.symlinkSync('/etc', path.join(folder, 'out'))
  fs.symlinkSync('/etc/nowhere', path.join(folder, 'in', 'dangling'))
  fs.symlinkSync('in', path.join(folder, 'alias'))
  expect(await videoPath(folder, 'in/new/file')).toBe(path.join(folder, 'in', 'new', 'file'))
  expect(await videoPath(folder, 'alias/file')).toBe(path.join(folder, 'in', 'file'))
  for (const name of [
    '',
    '.',
    '..',
    '../a',
    'in/../../a',
    '/etc/hosts',
    'out/hosts',
    'in/dangling',
    'in/dangling/a',
    'a\0',
  ])
    await expect(videoPath(folder, name), name).rejects.toThrow()
  await expect(videoPath(folder, undefined as never)).rejects.toThrow()
})

it('knows the entry of a project', () => {
  const { project, write } = createProject()
  const entry = path.join(project, '流光视频编辑器.workbench')
  expect(isVideoEntry(entry)).toBe(true)
  expect(isVideoEntry(path.join(project, 'project.json'))).toBe(false)
  expect(isVideoEntry(path.join(project, 'other.workbench'))).toBe(false)
  write('流光视频编辑器.workbench', '{"type":"orvo-video-workbench","version":2}')
  expect(isVideoEntry(entry)).toBe(false)
})

it('lets the holder of the lock in again while it is unfinished, and everybody else one by one', async () => {
  const { workspace, project } = createProject()
  const steps: string[] = []
  const { promise: mayEnd, resolve: end } = Promise.withResolvers<void>()
  let started: Promise<unknown> = Promise.resolve()
  const first = withVideoProject(workspace, async () => {
    await withVideoEntry(path.join(project, 'a.workbench'), () => steps.push('inside'))
    // Like an editor that is opened in here and goes on initialising afterwards.
    await new Promise<void>(resolve => {
      started = withVideoProject(workspace, async () => {
        resolve()
        await mayEnd
        await withVideoProject(workspace, () => steps.push('started'))
      }).then(() => withVideoProject(workspace, () => steps.push('late')))
    })
    return 'result'
  })
  const second = withVideoProject(workspace, () => steps.push('second'))
  expect(await first).toBe('result')
  end()
  await Promise.all([second, started])
  expect(steps).toEqual(['inside', 'started', 'second', 'late'])
  const failing = withVideoProject(workspace, () => Promise.reject(new Error('a')))
  await expect(failing).rejects.toThrow('a')
  expect(await withVideoEntry(undefined, () => 1)).toBe(1)
})

describe('a process that ends in the middle of a write', () => {
  /** It kills itself before the given step on the disk. */
  const SCRIPT = `
    import fs from 'node:fs'
    import path from 'node:path'
    import { VideoService } from './VideoService'
    import { copyFiles, surveyFolder } from './project/copies'
    import { publishCopy } from './project/publication'
    import { createSourceWorker } from './source-worker-host'
    const [, , workspace, action, revision, input] = process.argv
    const service = VideoService({
      resolveWorkspace: async () => workspace,
      canWrite: async () => true,
      sources: createSourceWorker({ script: process.env.SOURCES }),
    })
    if (action === 'poll') {
      const known = revision.split(',')
      for (let polls = 0; ; polls++) {
        const state = await service.open('task')
        if (!known.includes(state.revision)) throw new Error('neither old nor new: ' + state.revision)
        if (polls === 0) console.log('polling')
      }
    }
    let steps = Number(process.env.STEPS)
    for (const name of ['rename', 'rm']) {
      const original = fs.promises[name]
      fs.promises[name] = (...args) => {
        if (steps-- === 0) process.kill(process.pid, 'SIGKILL')
        return original(...args)
      }
    }
    if (action !== 'publish') await service[action]('task', revision, JSON.parse(input))
    else {
      const id = crypto.randomUUID()
      const copy = path.join(workspace, '.video-workspace', 'publishing', id)
      await copyFiles(input, copy, (await surveyFolder(input)).files)
      await service.exclusive('task', () => publishCopy(workspace, id, async () => true, async () => true))
    }`

  function build() {
    const outfile = path.join(scratchFolder(), 'writer.mjs')
    buildSync({
      stdin: { contents: SCRIPT, resolveDir: __dirname, loader: 'ts' },
      outfile,
      bundle: true,
      platform: 'node',
      format: 'esm',
      banner: {
        js: `import { createRequire } from 'node:module'; const require = createRequire(import.meta.url); const __dirname = '';`,
      },
    })
    const sources = sourceWorkerScript()
    return (args: string[], steps = Number.MAX_SAFE_INTEGER): ChildProcess =>
      spawn(process.execPath, [outfile, ...args], {
        stdio: ['ignore', 'pipe', 'inherit'],
        env: { ...process.env, STEPS: String(steps), SOURCES: sources },
      })
  }

  it('leaves the old project or the new one, for whoever looks meanwhile too', async () => {
    const { workspace, project, read } = createProject({ 'exports/film.mp4': 'film' })
    const service = serve(workspace)
    const { revision: old } = await service.open('task')
    const designs = [
      { ...(await headingTarget(service)), patch: { text: 'a' } },
      { ...ELEMENT_TARGET, patch: { text: 'b' } },
    ]
    const versions = {
      old: path.join(scratchFolder(), 'old'),
      fresh: path.join(scratchFolder(), 'fresh'),
    }
    fs.cpSync(project, versions.old, { recursive: true })
    const { revision: fresh } = await service.applyDesigns('task', old, designs)
    fs.cpSync(project, versions.fresh, { recursive: true })

    const run = build()
    const poller = run([workspace, 'poll', `${old},${fresh}`])
    onTestFinished(() => void poller.kill('SIGKILL'))
    await once(poller.stdout!, 'data')
    const finish = async (args: string[], steps?: number) =>
      (await once(run([workspace, ...args], steps), 'exit'))[0] === 0

    const undo = ['history', fresh, '"undo"']
    const apply = ['applyDesigns', old, JSON.stringify(designs)]
    const publish = ['publish', '', versions.fresh]
    const writes = [
      { from: fresh, write: undo, back: ['history', old, '"redo"'] },
      { from: old, write: apply, back: undo },
      { from: fresh, write: ['publish', '', versions.old], back: publish },
    ]
    for (const { from, write, back } of writes) {
      for (let steps = 0; !(await finish(write, steps)); steps++) {
        const { revision } = await service.open('task')
        expect([old, fresh]).toContain(revision)
        if (revision !== from) expect(await finish(back)).toBe(true)
      }
      expect((await service.open('task')).revision).toBe(from === old ? fresh : old)
      expect(read('exports/film.mp4')).toBe('film')
    }
    expect(poller.exitCode).toBe(null)
    await service.tidy('task')
    const left = fs.readdirSync(path.join(workspace, '.video-workspace'))
    expect(left.filter(name => /journal|tmp/.test(name))).toEqual([])
  }, 300_000)
})
