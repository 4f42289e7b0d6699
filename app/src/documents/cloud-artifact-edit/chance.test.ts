/**
 * Someone writes in a cloud file while everything happens to it, in any order. Each word that he has typed must end up in
 * the cloud, or be offered to him. `CHANCE="7 5000"` sets the number that repeats a run, and its steps.
 */
import { expect, test } from 'vitest'
import { type Fields, fieldsOf } from '../../lib/values'
import { refuse, setUp, watchDisk } from './service.fixture'

const [seed, steps] = (process.env.CHANCE ?? '1 400').split(' ').map(Number) as [number, number]
interface Editor {
  text: string
  /** What it has last read from the file or written to it. */
  file: string
}
const NAMES = ['a.md', 'A.md', 'b.md']

test(`run ${seed}, of ${steps} steps`, async () => {
  const { chance, oneOf } = createChance(seed)
  const { cloud, call, editors: callbacks, open, owner, restart, root } = setUp()
  const disk = watchDisk(root)
  const log: string[] = []
  const typed: string[] = []
  /** Every text that the cloud has ever had. */
  const versions = ['cloud 1']
  /** Texts that were offered to him as files of their own, that he has given up, or that died with the client. */
  const settled: string[] = []
  /** Those in which he has the document open, such as markdown and its source. */
  let editors: Editor[] = []
  /** What an editor has last written to the file. */
  let written = ''
  /** What he gives up when he takes the cloud's version. */
  let agreed = ''
  let givesUpAll = false
  let isHisOwn = false
  let isAway = false

  const { put } = cloud
  cloud.put = (id, name, content) => {
    versions.push(`${content}`)
    isHisOwn = true
    return put(id, name, content)
  }
  const isUnsaved = ({ text, file }: Editor) => text !== file
  const texts = () => editors.map(({ text }) => text).join()
  owner.holdsDraft = async () => editors.some(isUnsaved)
  Object.assign(callbacks, {
    hasUnsavedChanges: async () => editors.some(isUnsaved),
    saveOffice: async () => whileTyping(save()),
    saveInBackground: async () => whileTyping(saveInBackground()),
    saveBesideUser: async () => saveInBackground(),
    offerCopy: async () => void settled.push(disk.read()!),
    closeResource() {
      settled.push(agreed, givesUpAll ? texts() : '')
      editors = []
    },
  })

  /** He doesn't wait for the editors or the gateway. */
  const { rpc } = owner
  owner.rpc = (...call) => {
    if (!isAway && chance() < 0.1) save()
    return whileTyping(rpc!(...call))
  }

  function whileTyping<Answer>(answer: Answer): Answer {
    if (!isAway && chance() < 0.2) type()
    return answer
  }

  /** An editor without changes shows what the file has become. */
  function show() {
    const file = disk.read()!
    if (!editors.length) editors = [{ text: file, file }]
    for (const editor of editors)
      if (!isUnsaved(editor)) Object.assign(editor, { text: file, file })
  }

  function openBeside() {
    const file = disk.read()
    if (editors.length === 1 && file !== undefined) editors.push({ text: file, file })
  }

  function type() {
    if (!editors.length) return
    show()
    typed.push(`w${typed.length}.`)
    oneOf(editors).text += ` ${typed.at(-1)}`
  }

  function save(): boolean {
    if (!editors.length || disk.isDead()) return false
    const unsaved = editors.filter(editor => !write(editor))
    settled.push(...unsaved.map(({ text }) => text)) // each offers its text as another file, and goes on there
    if (disk.read() !== undefined) editors = editors.filter(editor => !unsaved.includes(editor))
    return !unsaved.length
  }

  /** Asks nothing. What can't be saved is then given up, whenever it was typed. */
  function saveInBackground(): boolean {
    const isSaved = !disk.isDead() && editors.map(write).every(Boolean)
    givesUpAll = !isSaved
    return isSaved
  }

  function write(editor: Editor): boolean {
    if (!isUnsaved(editor)) return true
    const file = disk.read()
    if (file === undefined) return false
    expect([editor.file, written], 'the file under a draft').toContain(file)
    if (file !== editor.file) return false // the other editor's text
    disk.write(editor.text)
    editor.file = written = editor.text
    return true
  }

  /** Returns nothing when the page gets an error. */
  async function ask(name: string, work: () => Promise<object>): Promise<Fields | undefined> {
    const answer = await work().catch((error: Error) => error)
    log.push(`${name}: ${answer instanceof Error ? answer.message : JSON.stringify(answer)}`)
    if (fieldsOf(answer).name === 'AssertionError') throw answer
    return answer instanceof Error ? undefined : fieldsOf(answer)
  }

  async function openAgain() {
    if (await ask('open', open)) show()
  }

  async function sync(confirmedVersion?: unknown) {
    const answer = await ask('sync', () => call('sync', { confirmedVersion }))
    if (!answer) return
    if (!answer.dirty) expect(versions).toContain(disk.read())
    const current = `r${cloud.files.get(1)?.revision}`
    expect(current, 'what he has overwritten').not.toBe(`${confirmedVersion}`.split(':')[0])
  }

  async function check() {
    const answer = (await ask('check', () => call('check'))) ?? {}
    if (answer.conflict) expect(isHisOwn, 'a conflict with his own text').toBe(false)
    return answer.conflict ? answer.remoteVersion : undefined
  }

  async function use(remoteVersion?: unknown) {
    agreed = remoteVersion ? `${texts()} ${disk.read()}` : ''
    givesUpAll = false
    await ask('use', () => call('useCloud', { discardLocal: !!remoteVersion, remoteVersion }))
    if (!editors.length && disk.read() !== undefined) show()
  }

  async function checkAndAnswer() {
    const conflict = await check()
    await oneOf([use, sync])(conflict)
  }

  function loseAnswers() {
    const method = oneOf(['uploadBegin', 'uploadCommit', 'uploadCommit', 'inspect', 'prepare'])
    // A sign-out ends a request with the second.
    const fail = refuse(oneOf(['GATEWAY_TIMEOUT', 'FORBIDDEN']))
    cloud.interfere[method] = chance() < 0.5 ? fail : proceed => proceed() && fail()
    if (chance() < 0.7) cloud.interfere.operation = fail
  }

  function reconnect() {
    cloud.interfere = {}
  }

  function saveAnotherVersion() {
    cloud.put(1, oneOf(NAMES), oneOf(['', 'theirs', 'theirs', `theirs ${versions.length}`]))
    isHisOwn = false
  }

  const change = (file: object) => Object.assign(cloud.files.get(1) ?? {}, file)
  const renameInCloud = () => change({ name: oneOf(NAMES) })
  const removeFromCloud = () => change({ content: undefined })
  const deleteDocument = () => cloud.files.delete(1)

  /** Takes only what the cloud has had, since nobody could bring back anything else. */
  function cleanUp() {
    if (!editors.some(isUnsaved) && versions.includes(disk.read()!)) disk.remove()
  }

  function changeAddress() {
    owner.url += '/'
    Object.assign(owner.frame, { url: owner.url })
    return openAgain()
  }

  function signOut() {
    if (save()) editors = []
  }

  async function kill() {
    disk.dieAfter(Math.floor(chance() * 12))
    await oneOf([save, sync, checkAndAnswer, openAgain])()
    disk.revive()
    settled.push(...editors.filter(isUnsaved).map(({ text, file }) => text.replace(file, '')))
    editors = []
    if (await ask('restart', restart)) show()
  }

  function expectSafe(...texts: (string | undefined)[]) {
    const all = [...versions, ...settled, ...texts].join()
    expect(typed.filter(word => !all.includes(word))).toEqual([])
  }

  const often = [type, type, type, save, sync, checkAndAnswer, reconnect, saveAnotherVersion]
  const seldom = [
    openBeside,
    loseAnswers,
    loseAnswers,
    openAgain,
    changeAddress,
    kill,
    kill,
    signOut,
    cleanUp,
  ]
  const happenings = [
    ...[...often, ...often, ...often, ...often, ...seldom, ...seldom],
    ...[renameInCloud, removeFromCloud, deleteDocument],
  ]
  try {
    await openAgain()
    for (let step = 0; step < steps; step++) {
      const happen = oneOf(happenings)
      log.push(`-- ${happen.name}`)
      await happen()
      expectSafe(disk.read(), texts())
    }

    log.push('-- at last')
    isAway = true
    reconnect()
    save()
    editors = []
    await openAgain()
    await sync() // settles an earlier upload
    await sync(await check())
    expectSafe()
    cloud.put(1, 'a.md', 'a sound version')
    await openAgain()
    expect(editors, 'the open document').toHaveLength(1)
  } catch (error) {
    ;(error as Error).message += `\n${log.slice(-40).join('\n')}`
    throw error
  }
})

/** The same random choices for the same seed. */
function createChance(state: number) {
  const chance = () => {
    state = (state * 48_271) % 2_147_483_647
    return state / 2_147_483_647
  }
  return { chance, oneOf: <Item>(items: Item[]) => items[Math.floor(chance() * items.length)]! }
}
