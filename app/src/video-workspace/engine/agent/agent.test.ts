import fs from 'node:fs'
import path from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { createVideoAgentEditService } from '../../agent/edit-service'
import { type BundleWorker, IMPORTS_FILE } from '../bundle-worker-host'
import { hashOf } from '../project/files'
import { createProject, headingTarget, serve } from '../project.fixture'
import { withVideoProject } from '../project-lock'
import { createVideoRequests } from '../requests'
import { VideoRuntime } from '../VideoRuntime'
import { VideoAgentEdit } from './VideoAgentEdit'
import { VideoGeneration } from './VideoGeneration'
import { VideoRepair } from './VideoRepair'

/** The bundles and films are made up; all else is real. */
function open(files = {}) {
  const project = createProject({
    'exports/old.mp4': 'film',
    'public/.hidden': 'x',
    'public/a.txt': 'a',
    ...files,
  })
  const { workspace } = project
  const folder = scratchFolder()
  for (const name of ['runtime', 'shared']) fs.mkdirSync(path.join(folder, name))
  fs.writeFileSync(path.join(folder, 'font.ttf'), '')
  const state = {
    isAllowed: true,
    drawn: [] as number[],
    onRender: async () => {},
    onCheck: () => {},
    onDraw: (): unknown => undefined,
    isAgentBusy: undefined as boolean | undefined,
  }
  const worker: BundleWorker = {
    async compilePreview({ project, output }) {
      const text = fs.readFileSync(path.join(project, 'src', 'Intro.tsx'), 'utf8')
      if (text.includes('BROKEN')) throw new Error('src/Intro.tsx: BROKEN')
      const names = text.match(/lost \d/g) ?? []
      const lost = encodeURIComponent(
        JSON.stringify(names.map(text => ({ sceneId: 'intro', instance: text, text }))),
      )
      fs.writeFileSync(path.join(output, 'index.html'), `<div data-missing-edits="${lost}">`)
      const imports = { 'src/Intro.tsx': ['src/title.ts'], 'src/title.ts': ['src/words.json'] }
      fs.writeFileSync(path.join(output, IMPORTS_FILE), JSON.stringify(imports))
    },
    async render({ revision, output }) {
      await state.onRender()
      fs.writeFileSync(output, revision)
      return { width: 320, height: 180, fps: 30, frames: 12, sha256: hashOf(revision) }
    },
    async dispose() {},
  }
  const service = serve(workspace)
  const runtime = VideoRuntime(service, {
    modules: path.join(__dirname, '..', '..', '..', '..', '..'),
    resources: path.join(folder, 'runtime'),
    font: path.join(folder, 'font.ttf'),
    cache: path.join(folder, 'cache'),
    createWorker: () => worker,
    prepareExport: async () => ({ modules: folder }),
    async capture({ frame }) {
      state.drawn.push(frame)
      await state.onDraw()
      return Buffer.from('picture')
    },
  })
  const options = {
    sessionId: 'task',
    workspace,
    entryName: '流光视频编辑器.workbench',
    // The client's check takes the project's lock too.
    allowed: () =>
      withVideoProject(workspace, () => {
        state.onCheck()
        return state.isAllowed
      }),
  }
  const agent = VideoAgentEdit(service, runtime, options)
  const startGeneration = () =>
    VideoGeneration(service, runtime, agent, {
      ...options,
      isAgentBusy: async () => state.isAgentBusy,
    })
  const generation = startGeneration()
  const repair = VideoRepair(service, runtime, options)
  onTestFinished(async () => {
    await repair.dispose()
    agent.dispose()
    await generation.dispose()
    await runtime.dispose()
  })
  return { ...project, service, runtime, agent, generation, startGeneration, repair, state }
}

it('publishes a checked copy and keeps the old project and its finished films', async () => {
  const { workspace, project, read, write, service, agent, state } = open()
  const { revision } = await service.open('task')
  const edit = await agent.prepare(revision, [2, 11])
  const copy = path.join(workspace, edit.projectPath)
  expect(fs.existsSync(path.join(copy, 'exports'))).toBe(false)
  fs.writeFileSync(path.join(copy, 'src', 'Intro.tsx'), 'export default () => <h1>BROKEN</h1>')
  await expect(agent.commit(edit.editingId)).rejects.toThrow(/BROKEN/)
  fs.rmSync(path.join(copy, '流光视频编辑器.workbench'))
  fs.writeFileSync(path.join(copy, 'src', 'Intro.tsx'), 'export default () => <h1>new</h1>')
  const shorter = read('project.json').replace('"durationFrames":6', '"durationFrames":4')
  fs.writeFileSync(path.join(copy, 'project.json'), shorter)
  await expect(agent.commit(edit.editingId)).rejects.toMatchObject({ code: 'PROJECT_FILE_INVALID' })
  fs.copyFileSync(
    path.join(project, '流光视频编辑器.workbench'),
    path.join(copy, '流光视频编辑器.workbench'),
  )
  state.isAllowed = false
  await expect(agent.commit(edit.editingId)).rejects.toThrow(/授权/)
  expect((await service.open('task')).revision).toBe(revision)

  state.isAllowed = true
  const [first, again] = await Promise.all([
    agent.commit(edit.editingId),
    agent.commit(edit.editingId),
  ])
  expect(first).toBe(again)
  expect(state.drawn.sort((a, b) => a - b)).toEqual([2, 2, 9]) // one for the scene that was changed
  expect(await service.open('task')).toMatchObject({ revision: first.revision, canUndo: false })
  expect(read('src/Intro.tsx')).toContain('new')
  expect(read('exports/old.mp4') + read('public/.hidden')).toBe('filmx')
  const [kept] = fs.readdirSync(path.join(workspace, '.video-workspace', 'previous'))
  expect(
    fs.existsSync(path.join(workspace, '.video-workspace', 'previous', kept!, 'src', 'Intro.tsx')),
  ).toBe(true)

  const stale = await agent.prepare(first.revision, [0])
  write('public/a.txt', 'changed')
  await expect(agent.commit(stale.editingId)).rejects.toMatchObject({ code: 'BASE_CHANGED' })
  await expect(agent.prepare(first.revision, [0])).rejects.toThrow(/已变化/)
  await expect(agent.prepare(first.revision, [])).rejects.toThrow()
  await expect(agent.commit('../x')).rejects.toThrow()
  const aborted = { signal: AbortSignal.abort() }
  await expect(agent.prepare(first.revision, [0], aborted)).rejects.toThrow(/取消/)
})

it('refuses a clip or sound of the agent that is empty or a text', async () => {
  const { workspace, service, agent } = open({
    'src/Intro.tsx': `export default () => [asset('old.mp4'), asset('a.txt'), asset('waves.mp4')]`,
    'public/old.mp4': 'broken before',
    'public/waves.mp4': 'to be changed',
  })
  const { revision } = await service.open('task')
  const { editingId, projectPath } = await agent.prepare(revision, [0])
  const write = (name: string, content: string) =>
    fs.writeFileSync(path.join(workspace, projectPath, 'public', name), content)
  write('a.txt', 'new words')
  write('unused.mp3', '')
  for (const content of ['', '<h1>404 Not Found</h1>']) {
    write('waves.mp4', content)
    const refusal = '视频使用的文件不是视频或声音：public/waves.mp4'
    await expect(agent.commit(editingId)).rejects.toThrow(refusal)
  }
  write('waves.mp4', '\0\0\0\x20ftypisom')
  await agent.commit(editingId)
})

it('refuses an edit that can not be meant, and says why', async () => {
  const { workspace, service, agent, state, read } = open({
    'src/Intro.tsx': `export default () => <Clip src={asset('gone.mp4')} />`,
  })
  const { revision } = await service.open('task')
  const begin = async (frames: number[]) => {
    const { editingId, projectPath } = await agent.prepare(revision, frames)
    const write = (text: string) =>
      fs.writeFileSync(path.join(workspace, projectPath, 'src', 'Intro.tsx'), text)
    return {
      commit: () => agent.commit(editingId),
      write,
      folder: path.join(workspace, projectPath),
    }
  }
  await expect((await begin([3, 99])).commit()).rejects.toThrow('检查帧 99 不存在，视频共 12 帧')

  const { commit, write, folder } = await begin([0])
  const clips = (...names: string[]) =>
    `export default () => <>${names.map(name => `<Clip src={asset("${name}")} />`)}</>`
  write(clips('gone.mp4', 'new.mp4', 'a.txt'))
  await expect(commit()).rejects.toThrow('视频使用的文件不存在：public/new.mp4')
  const known = [`'./a.txt'`, `'steps/' + i + '.png'`, `'steps/'`, `\`steps/\${i}\``].map(
    name => `asset(${name})`,
  )
  const own = `const own = asset => asset('other.txt')`
  write(`${clips('gone.mp4', 'a.txt')} // asset('old.png')\n${own}\nconst i = [${known}]`)

  // A file that is written during the check has not been checked itself.
  state.onDraw = () => write(clips('a.txt'))
  await expect(commit()).rejects.toMatchObject({ code: 'CANDIDATE_CHANGED' })
  expect((await service.open('task')).revision).toBe(revision)
  state.onDraw = () => {}
  await commit()
  expect(read('src/Intro.tsx')).toBe(clips('a.txt'))
  expect(fs.existsSync(folder)).toBe(false)
})

it('publishes a generation only with the film that was looked at', async () => {
  const { workspace, service, runtime, generation } = open()
  const { revision } = await service.open('task')
  const requestId = crypto.randomUUID()
  const preserve = [{ sceneId: 'end', elementId: 'bye', patch: { text: 'kept' } }]
  const input = { requestId, revision, preserve }
  expect(await generation.begin(input)).toMatchObject({
    status: 'submitting',
    instruction: expect.stringContaining('kept'),
  })
  expect(await generation.begin(input)).toMatchObject({ status: 'submitting' })
  await expect(generation.begin({ ...input, requestId: crypto.randomUUID() })).rejects.toThrow(
    /正在/,
  )
  expect(await generation.accepted(requestId)).toEqual({ requestId, status: 'submitted' })

  const { editingId, projectPath } = await generation.prepare(requestId)
  expect((await generation.prepare(requestId)).editingId).toBe(editingId)
  expect([...generation.requests.values()].map(request => request.editingId)).toEqual([editingId])
  const source = path.join(workspace, projectPath, 'src', 'Intro.tsx')
  fs.writeFileSync(source, 'export default () => <h1>one</h1>')
  const film = await generation.render(requestId, editingId)
  expect(await generation.status()).toEqual({ requestId, status: 'reviewing' })
  const review = { sha256: film.sha256, summary: 'fine', frames: [0] }
  const complete = (change = {}) =>
    generation.complete(requestId, editingId, { ...review, ...change })
  await expect(complete({ sha256: '0'.repeat(64) })).rejects.toThrow(/不一致/)
  await expect(complete({ frames: [] })).rejects.toThrow()
  fs.writeFileSync(source, 'export default () => <h1>two</h1>')
  await expect(complete()).rejects.toMatchObject({ code: 'CANDIDATE_CHANGED' })
  expect((await service.open('task')).revision).toBe(revision)

  const second = await generation.render(requestId, editingId)
  const done = await complete({ sha256: second.sha256 })
  expect(done).toMatchObject({ status: 'done', progress: 1, requestId })
  expect(await service.open('task')).toMatchObject({ revision: done.revision })
  expect(await runtime.exportStatus('task')).toEqual({
    status: 'done',
    progress: 1,
    revision: done.revision,
    outputId: done.outputId,
  })
  expect(await generation.status(requestId)).toEqual(done)
  await expect(generation.prepare(requestId)).rejects.toThrow(/已结束/)
})

it('tells the agent which changes of the user its copy has lost, and publishes it all the same', async () => {
  const { workspace, service, generation, agent } = open({ 'src/Intro.tsx': '// lost 1' })
  const rewrite = ({ projectPath }: { projectPath: string }, text: string) =>
    fs.writeFileSync(path.join(workspace, projectPath, 'src', 'Intro.tsx'), text)
  const warning = (text: string) => [expect.stringMatching(`^用户对“${text}”的直接修改`)]
  const { revision } = await service.open('task')
  const requestId = crypto.randomUUID()
  await generation.begin({ requestId, revision })
  const copy = await generation.prepare(requestId)
  rewrite(copy, '// lost 1, lost 2')
  await expect(generation.render(requestId, crypto.randomUUID())).rejects.toThrow('editingId')
  const film = await generation.render(requestId, copy.editingId)
  expect(film.warnings).toEqual(warning('lost 2'))
  const review = { sha256: film.sha256, summary: 'fine', frames: [0] }
  const done = await generation.complete(requestId, copy.editingId, review)
  expect(done).toMatchObject({ status: 'done', warnings: film.warnings })

  // This film has been compiled before.
  const commit = async (text: string) => {
    const edit = await agent.prepare((await service.open('task')).revision, [0])
    rewrite(edit, text)
    return (await agent.commit(edit.editingId)).warnings
  }
  expect(await commit('// lost 1')).toBeUndefined()
  expect(await commit('// lost 1, lost 2')).toEqual(warning('lost 2'))
})

it('publishes a file that has the words again which the user has replaced only once the agent knows', async () => {
  const sourceOf = (title: string, more = '') =>
    `const title = '${title}'\nexport default () => <><h1>{title}</h1><b>你好</b></>${more}`
  const { workspace, service, agent } = open({ 'src/Intro.tsx': sourceOf('你好') })
  const target = await headingTarget(service)
  const prepare = async (text: string) => {
    const edit = await agent.prepare((await service.open('task')).revision, [0])
    fs.writeFileSync(path.join(workspace, edit.projectPath, 'src', 'Intro.tsx'), text)
    return edit.editingId
  }
  const write = async (text: string) =>
    service.applyDesigns('task', (await service.open('task')).revision, [
      { ...target, patch: { text } },
    ])
  await write('再见')
  const old = await prepare(sourceOf('你好', ' // bigger'))
  const told = /^用户对“你好”的修改在副本中又变回了原文/
  await expect(agent.commit(old)).rejects.toThrow(told)
  expect((await agent.commit(old)).warnings).toEqual([expect.stringMatching(told)]) // on purpose
  await write('再见')
  const own = await prepare(sourceOf('再见', ' // bigger'))
  expect((await agent.commit(own)).warnings).toBeUndefined()
})

it('tells the agent when nobody can say any more whether a change of the user fits', async () => {
  const sourceOf = (title: string) =>
    `const title = '你好'\nexport default ({ frame }) => <h1 lang={title}>{${title}}</h1>`
  const { workspace, service, agent } = open({ 'src/Intro.tsx': sourceOf('title') })
  const design = { patch: { text: '再见' }, original: { text: '你好' } }
  const { revision } = await service.applyDesigns('task', (await service.open('task')).revision, [
    { ...(await headingTarget(service)), ...design },
  ])
  const edit = await agent.prepare(revision, [0])
  const source = path.join(workspace, edit.projectPath, 'src', 'Intro.tsx')
  fs.writeFileSync(source, sourceOf('frame + title'))
  expect((await agent.commit(edit.editingId)).warnings).toEqual([
    expect.stringMatching('^用户对“你好”的直接修改可能已失效'),
  ])
})

it('tells the agent why a scene that it has changed can not be drawn', async () => {
  const { workspace, service, agent, state } = open()
  const commit = async (text: string, failure: Error, file = 'Intro.tsx') => {
    const edit = await agent.prepare((await service.open('task')).revision, [0])
    fs.writeFileSync(path.join(workspace, edit.projectPath, 'src', file), text)
    state.onDraw = () => {
      if (state.drawn.at(-1) !== 0) throw failure
    }
    return (await agent.commit(edit.editingId)).warnings
  }
  const cause = 'Uncaught TypeError: title is undefined'
  expect(await commit('// 1', new Error('timed out', { cause }))).toEqual([
    expect.stringMatching(`^场景“开场”.*${cause}$`),
  ])
  expect(await commit('// 2', new Error('timed out'))).toBeUndefined()
  expect(await commit('{}', new Error('timed out', { cause }), 'words.json')).toHaveLength(1)
  expect(await commit('{}', new Error('timed out', { cause }), 'unused.json')).toBeUndefined()
})

it('loses no film and no publication whose caller has stopped waiting', async () => {
  const { workspace, service, generation, repair, state, write } = open()
  const { revision } = await service.open('task')
  const requestId = crypto.randomUUID()
  await generation.begin({ requestId, revision })
  const { editingId, projectPath } = await generation.prepare(requestId)
  const source = path.join(workspace, projectPath, 'src', 'Intro.tsx')
  let renders = 0
  state.onRender = async () => void renders++
  const render = () => generation.render(requestId, editingId)

  fs.writeFileSync(source, 'export default () => <h1>one</h1>')
  const [first, joined] = await Promise.all([render(), render()])
  expect([joined, await render(), renders]).toEqual([first, first, 1])
  // If the agent has changed the copy since, or damaged the film, the film is rendered again.
  fs.writeFileSync(source, 'export default () => <h1>two</h1>')
  const second = await render()
  expect(second.sha256).not.toBe(first.sha256)
  fs.writeFileSync(second.path, 'spoilt')
  const { sha256 } = await render()
  expect([sha256, renders]).toEqual([second.sha256, 3])
  expect(fs.readdirSync(path.join(workspace, '.video-workspace', 'outputs'))).toHaveLength(1)

  const review = { sha256, summary: 'fine', frames: [0] }
  const complete = (signal?: AbortSignal) =>
    generation.complete(requestId, editingId, review, { signal })
  const cutOff = new AbortController()
  state.onCheck = () => cutOff.abort()
  const lost = complete(cutOff.signal)
  const done = complete()
  await expect(lost).rejects.toThrow(/取消/)
  expect(await done).toMatchObject({ status: 'done' })
  expect(await complete()).toEqual(await done)
  state.onCheck = () => {}

  const film = fs.readFileSync(path.join(workspace, 'video-project', 'project.json'), 'utf8')
  write('project.json', '{')
  const copy = await repair.prepare((await repair.diagnose()).baseFingerprint)
  fs.writeFileSync(path.join(workspace, copy.projectPath, 'project.json'), film)
  renders = 0
  const validate = () => repair.validate(copy.editingId)
  const [checked, same] = await Promise.all([validate(), validate()])
  expect(checked).toHaveProperty('sha256')
  expect([same, await validate(), renders]).toEqual([checked, checked, 1])
})

it('ends a generation whose message failed or that the user has cancelled', async () => {
  const { workspace, service, generation, state } = open()
  const { revision } = await service.open('task')
  const requestId = crypto.randomUUID()
  await generation.begin({ requestId, revision })
  expect(await generation.deliveryFailed(requestId, 'offline')).toEqual({
    requestId,
    status: 'error',
    error: 'offline',
  })
  expect(await generation.begin({ requestId, revision })).toMatchObject({ status: 'submitting' })
  await generation.deliveryFailed(requestId, 'no answer')
  // The agent has got the message, whatever its page says.
  const { editingId } = await generation.prepare(requestId)
  expect(await generation.status()).toMatchObject({ status: 'editing' })
  state.onRender = async () => {
    expect(await generation.cancel(requestId)).toMatchObject({ status: 'cancel_requested' })
  }
  await expect(generation.render(requestId, editingId)).rejects.toThrow(/已结束/)
  expect(await generation.status()).toMatchObject({ status: 'cancel_requested' })
  const store = path.join(workspace, '.video-workspace')
  expect(fs.readdirSync(path.join(store, 'publishing'))).toEqual([])
  expect(fs.readdirSync(path.join(store, 'outputs'))).toEqual([])
  await generation.begin({ requestId, revision })
  await generation.deliveryFailed(requestId, 'no answer')
  await generation.begin({ requestId: crypto.randomUUID(), revision })
  await expect(generation.prepare(requestId)).rejects.toThrow(/已结束/)
  for (const bad of [{ requestId: '../x', revision }, { requestId, revision: 'x' }, null])
    await expect(generation.begin(bad)).rejects.toThrow()
})

it('unlocks the editor when the agent gives up, and lets it finish all the same', async () => {
  const { service, generation, state } = open()
  const { revision } = await service.open('task')
  const requestId = crypto.randomUUID()
  const statusWhile = async (isBusy: boolean | undefined) => {
    state.isAgentBusy = isBusy
    return (await generation.status())?.status
  }
  await generation.begin({ requestId, revision })
  await generation.accepted(requestId)
  // It has not begun yet, and then the core may be out of reach for a moment.
  expect(await statusWhile(false)).toBe('submitted')
  expect(await statusWhile(true)).toBe('submitted')
  expect(await statusWhile(undefined)).toBe('submitted')
  expect(await statusWhile(false)).toBe('error')
  expect(await statusWhile(true)).toBe('submitted')

  const { editingId } = await generation.prepare(requestId)
  state.onRender = async () => expect(await statusWhile(false)).toBe('rendering')
  const { sha256 } = await generation.render(requestId, editingId)
  expect(await statusWhile(false)).toBe('error')
  await generation.complete(requestId, editingId, { sha256, summary: 'fine', frames: [0] })
  expect(await statusWhile(false)).toBe('done')
})

it('notices an agent that was at work and gave up while no editor was open', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { service, generation, state } = open()
  const { revision } = await service.open('task')
  const requestId = crypto.randomUUID()
  await generation.begin({ requestId, revision })
  await generation.accepted(requestId)
  state.isAgentBusy = true
  await vi.advanceTimersByTimeAsync(2500)
  state.isAgentBusy = false
  expect(await generation.status()).toMatchObject({ status: 'error' })
})

it('tells the editor of a publication that its next notes came too late for', async () => {
  const { workspace, project, service, generation, state } = open()
  const { revision } = await service.open('task')
  const requestId = crypto.randomUUID()
  await generation.begin({ requestId, revision })
  const { editingId, projectPath } = await generation.prepare(requestId)
  fs.writeFileSync(path.join(workspace, projectPath, 'public', 'a.txt'), 'changed')
  const { sha256 } = await generation.render(requestId, editingId)
  // The agent seemed to have given up, so that its user may send other notes.
  for (const isBusy of [true, false]) {
    state.isAgentBusy = isBusy
    await generation.status()
  }
  const publication = Promise.withResolvers<void>()
  const { rename } = fs.promises
  const spy = vi.spyOn(fs.promises, 'rename').mockImplementation((from, to) => {
    if (from === project) publication.resolve()
    return rename(from, to)
  })
  onTestFinished(() => spy.mockRestore())
  const review = { sha256, summary: 'fine', frames: [0] }
  const completion = generation.complete(requestId, editingId, review)
  await publication.promise
  const next = generation.begin({ requestId: crypto.randomUUID(), revision })
  await expect(next).rejects.toThrow('视频工程已变化')
  await completion
  expect(await generation.status()).toMatchObject({ requestId, status: 'done' })
})

it('unlocks the editor when the project has changed under a generation', async () => {
  const { workspace, service, generation, write } = open()
  const { revision } = await service.open('task')
  const requestId = crypto.randomUUID()
  await generation.begin({ requestId, revision })
  const { editingId } = await generation.prepare(requestId)
  const { sha256 } = await generation.render(requestId, editingId)
  write('public/a.txt', 'changed')
  const review = { sha256, summary: 'fine', frames: [0] }
  await expect(generation.complete(requestId, editingId, review)).rejects.toThrow(/已变化/)
  expect(await generation.status()).toMatchObject({ status: 'error' })
  expect(fs.readdirSync(path.join(workspace, '.video-workspace', 'outputs'))).toEqual([])
})

it('takes the notes of the editor to the agent, again after a failure', async () => {
  const { service, runtime, generation } = open()
  const sent: unknown[] = []
  const requests = createVideoRequests({
    service,
    runtime,
    taskId: 'task',
    generation,
    async transfer(_taskId, _items, _batchId, task) {
      if (!sent.push(task) || sent.length === 1) throw new Error('offline')
      return { status: 'submitted' }
    },
  })
  const { revision } = await requests.open()
  const note = await requests.request('annotate', {
    revision,
    sceneId: 'end',
    frame: 7,
    note: 'red',
  })
  const batchId = crypto.randomUUID()
  const preserve = [{ sceneId: 'end', elementId: 'bye', patch: { text: 'kept' } }]
  const batch = { batchId, revision, items: [note], preserve }
  await expect(requests.request('transfer', batch)).rejects.toThrow('offline')
  expect(await requests.request('generationStatus', {})).toMatchObject({ status: 'error' })
  const submitted = { requestId: batchId, status: 'submitted' }
  expect(await requests.request('transfer', batch)).toEqual(submitted)
  expect(await requests.request('generationStatus', {})).toEqual(submitted)
  const task = { requestId: batchId, revision, instruction: expect.stringContaining('kept') }
  expect(sent).toEqual([task, task])
  await requests.request('cancelGeneration', { requestId: batchId })
  expect(await requests.request('generationStatus', {})).toMatchObject({ status: 'cancelled' })
})

it('repairs a project that does not open, without touching it before', async () => {
  const { workspace, project, read, write, service, repair } = open()
  expect(await repair.diagnose()).not.toHaveProperty('diagnostic')
  const film = read('project.json')
  write('project.json', '{')
  fs.symlinkSync('/etc/hosts', path.join(project, 'public', 'link'))
  const found = await repair.diagnose()
  expect(found).toMatchObject({ diagnostic: { code: 'PROJECT_LINK', repairable: true } })
  const { editingId, projectPath } = await repair.prepare(found.baseFingerprint)
  await expect(repair.validate(editingId)).rejects.toMatchObject({ code: 'PROJECT_FILE_INVALID' })
  await expect(repair.commit(editingId, {})).rejects.toMatchObject({ code: 'NOT_VALIDATED' })
  fs.writeFileSync(path.join(workspace, projectPath, 'project.json'), film)
  const checked = await repair.validate(editingId)
  expect(checked.frames).toEqual([0, 3, 5, 6, 9, 11])
  const review = { sha256: checked.sha256, summary: 'fine', frames: checked.frames }
  await expect(repair.commit(editingId, { ...review, frames: [0] })).rejects.toMatchObject({
    code: 'REVIEW_MISMATCH',
  })
  expect(await repair.status(editingId)).toEqual({ editingId, published: false })
  const published = { editingId, published: true, publishedRevision: checked.revision }
  const commit = () => repair.commit(editingId, review)
  expect(await Promise.all([commit(), commit()])).toEqual([published, published])
  expect(await commit()).toEqual(published)
  expect((await service.open('task')).revision).toBe(checked.revision)

  const { revision } = await service.open('task')
  await service.edit('task', revision, 'bye', { x: 1 })
  fs.writeFileSync(path.join(workspace, '.video-workspace', 'history.json'), '{')
  const damaged = await repair.diagnose()
  expect(damaged).toMatchObject({ diagnostic: { code: 'HISTORY_INVALID' } })
  const second = await repair.prepare(damaged.baseFingerprint)
  const same = await repair.validate(second.editingId)
  expect(same).not.toHaveProperty('sha256')
  await repair.commit(second.editingId, { summary: 'fine', frames: same.frames })
  expect(await service.open('task')).not.toHaveProperty('readOnlyReason')
  await expect(repair.prepare(damaged.baseFingerprint)).rejects.toMatchObject({
    code: 'BASE_CHANGED',
  })
})

it('names the file without which a film does not open', async () => {
  const naming = (...names: string[]) =>
    `import { asset } from 'lattice'\nexport const pictures = [${names.map(name => `asset('${name}')`)}]`
  const { repair, state } = open({
    'src/Intro.tsx': `export { pictures as default } from './pictures'`,
    'src/pictures.ts': naming('a.txt', 'gone.png'),
    'src/unused.ts': naming('old.png'),
  })
  const found = await repair.diagnose()
  const message = '视频使用的文件不存在：public/gone.png'
  expect(found).toMatchObject({ diagnostic: { code: 'ASSET_MISSING' }, detail: message })
  state.onDraw = () => Promise.reject(new Error('timed out'))
  const { editingId } = await repair.prepare(found.baseFingerprint)
  await expect(repair.validate(editingId)).rejects.toThrow(message)
})

it('publishes nothing of a repair that is cancelled on the way', async () => {
  const { workspace, read, write, repair, state } = open()
  const film = read('project.json')
  write('project.json', '{')
  const { baseFingerprint } = await repair.diagnose()
  const { editingId, projectPath } = await repair.prepare(baseFingerprint)
  fs.writeFileSync(path.join(workspace, projectPath, 'project.json'), film)
  const { sha256, frames } = await repair.validate(editingId)
  const cancelled = new Promise(resolve => {
    state.onCheck = () => resolve(repair.cancel(editingId))
  })
  const review = { sha256, summary: 'fine', frames }
  await expect(repair.commit(editingId, review)).rejects.toThrow(/取消/)
  state.onCheck = () => {}
  expect(await cancelled).toEqual({ editingId, published: false })
  expect(read('project.json')).toBe('{')
  const store = path.join(workspace, '.video-workspace')
  for (const area of ['publishing', 'outputs'])
    expect(fs.readdirSync(path.join(store, area))).toEqual([])
})

it('never reports a change as published that came after the publication', async () => {
  const { workspace, project, read, service, agent, repair } = open()
  const title = (text: string) => `export default () => <h1>${text}</h1>`
  const { revision } = await service.open('task')
  const edit = await agent.prepare(revision, [0])
  const copy = path.join(workspace, edit.projectPath, 'src')
  const commit = () => agent.commit(edit.editingId)
  fs.writeFileSync(path.join(copy, 'Intro.tsx'), title('one'))
  const first = await commit()
  expect(await commit()).toEqual(first)
  fs.mkdirSync(copy, { recursive: true })
  fs.writeFileSync(path.join(copy, 'Intro.tsx'), title('two'))
  await expect(commit()).rejects.toThrow(/重新准备/)
  expect(read('src/Intro.tsx')).toBe(title('one'))

  const { editingId, projectPath } = await repair.prepare((await repair.diagnose()).baseFingerprint)
  const source = path.join(workspace, projectPath, 'src', 'Intro.tsx')
  fs.writeFileSync(source, title('three'))
  const { sha256, frames } = await repair.validate(editingId)
  const publish = () => repair.commit(editingId, { sha256, frames, summary: 'fine' })
  const repaired = await publish()
  expect(await publish()).toEqual(repaired)
  fs.cpSync(project, path.join(workspace, projectPath), { recursive: true })
  fs.writeFileSync(source, title('four'))
  await expect(publish()).rejects.toThrow(/重新准备/)
  await expect(repair.validate(editingId)).rejects.toThrow(/重新准备/)
  expect(read('src/Intro.tsx')).toBe(title('three'))
})

it('keeps what the agent writes into its copy while that is being removed', async () => {
  const { workspace, service, agent } = open()
  const { revision } = await service.open('task')
  const { editingId, projectPath } = await agent.prepare(revision, [0])
  const copy = path.join(workspace, projectPath)
  const { rename } = fs.promises
  const spy = vi.spyOn(fs.promises, 'rename').mockImplementation(async (from, to) => {
    if (from === copy) fs.writeFileSync(path.join(copy, 'public', 'late.txt'), 'late')
    return rename(from, to)
  })
  onTestFinished(() => spy.mockRestore())
  expect(await agent.commit(editingId)).toMatchObject({ editingId })
  expect(fs.readFileSync(path.join(copy, 'public', 'late.txt'), 'utf8')).toBe('late')
  await expect(agent.commit(editingId)).rejects.toThrow(/重新准备/)
})

it('publishes no edit under notes that the user hands over meanwhile', async () => {
  const { workspace, project, read, state, ...engine } = open()
  const edits = createVideoAgentEditService({
    createEngine: () => ({ ...engine, dispose: async () => {} }) as never,
    getAuthorizationScope: async () => 'account',
  })
  const filePath = path.join(project, '流光视频编辑器.workbench')
  await edits.bind({ sessionId: 'task', filePath, origin: 'https://device.example' })
  // biome-ignore lint/suspicious/noExplicitAny: each action has an answer of its own
  const call = (action: string, input: object): Promise<any> =>
    edits.invoke(action, { sessionId: 'task', ...input })
  const { revision } = await engine.service.open('task')
  const { editingId, projectPath } = await call('prepare', { revision, frames: [0] })
  const title = 'export default () => <h1>edited</h1>'
  fs.writeFileSync(path.join(workspace, projectPath, 'src', 'Intro.tsx'), title)
  const commit = () => call('commit', { editingId })

  const requestId = crypto.randomUUID()
  state.onDraw = () => call('generation-begin', { requestId, revision })
  await expect(commit()).rejects.toThrow(/generation_complete/)
  expect(await call('generation-prepare', { requestId })).toMatchObject({ revision })
  await call('generation-cancel', { requestId })
  state.onDraw = () => {}

  const first = await commit()
  expect(read('src/Intro.tsx')).toBe(title)
  // Notes on the old film stay in the editor, and those on the new one don't take back what was published.
  const begin = (revision: string) =>
    call('generation-begin', { requestId: crypto.randomUUID(), revision })
  await expect(begin(revision)).rejects.toThrow('视频工程已变化，请刷新后重试')
  await begin(first.publishedRevision)
  expect(await commit()).toEqual(first)
})

it('tells the agent what is wrong and what to do', async () => {
  const { workspace, project, service, agent, generation, startGeneration, write } = open()
  const { revision } = await service.open('task')
  const requestId = crypto.randomUUID()
  await generation.begin({ requestId, revision })
  const { editingId, projectPath } = await generation.prepare(requestId)
  const complete = (sha256: string, frame: number) =>
    generation.complete(requestId, editingId, { sha256, summary: 'fine', frames: [frame] })
  const render = () => generation.render(requestId, editingId)
  const copy = (name: string, text: string) =>
    fs.writeFileSync(path.join(workspace, projectPath, name), text)
  const film = fs.readFileSync(path.join(project, 'project.json'), 'utf8')

  await expect(complete(revision, 0)).rejects.toThrow('请先合成')
  copy('src/Intro.tsx', `export default () => <Clip src={asset('gone.mp4')} />`)
  await expect(render()).rejects.toThrow('视频使用的文件不存在：public/gone.mp4')
  copy('src/Intro.tsx', 'export default () => <h1>new</h1>')
  copy('project.json', '{')
  await expect(render()).rejects.toThrow('project.json is no valid JSON')
  copy('project.json', JSON.stringify({ ...JSON.parse(film), scenes: [] }))
  await expect(render()).rejects.toThrow('at least one scene')
  copy('project.json', film)
  const { sha256, path: output } = await render()
  fs.rmSync(output)
  await expect(complete(sha256, 0)).rejects.toThrow('请重新合成并检查')
  await render()
  await expect(complete(sha256, 12)).rejects.toThrow('检查帧 12 不存在，视频共 12 帧')

  await expect(startGeneration().complete(requestId, editingId, {})).rejects.toThrow('已结束')
  const { revision: published } = await complete(sha256, 11)
  await expect(startGeneration().complete(requestId, editingId, {})).rejects.toThrow(
    '先查看当前视频',
  )

  const edit = await agent.prepare(published, [0])
  write('public/a.txt', 'changed')
  await expect(agent.commit(edit.editingId)).rejects.toThrow('重新准备修改副本')
  fs.rmSync(project, { recursive: true })
  await expect(agent.commit(edit.editingId)).rejects.toThrow('视频工程文件夹不存在')
})
