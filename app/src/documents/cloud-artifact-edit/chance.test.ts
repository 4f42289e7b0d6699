/**
 * Someone writes in a cloud file while everything happens to it, in any order. Each word that he has typed must end up in
 * the cloud, or be offered to him. `CHANCE="7 5000"` sets the number that repeats a run, and its steps.
 */
import { expect, test } from 'vitest'
import { type Fields, fieldsOf } from '../../lib/values'
import { refuse, setUp, watchDisk } from './service.fixture'

const [seed, steps] = (process.env.CHANCE ?? '1 400').split(' ').map(Number) as [number, number]
const NAMES = ['a.md', 'A.md', 'b.md']

test(`run ${seed}, of ${steps} steps`, async () => {
  const { chance, oneOf } = createChance(seed)
  const { cloud, call, editors, open, owner, restart, root } = setUp()
  const disk = watchDisk(root)
  const log: string[] = []
  const typed: string[] = []
  /** Every text that the cloud has ever had. */
  const versions = ['cloud 1']
  /** Texts that were offered to him as files of their own, that he has given up, or that died with the client. */
  const settled: string[] = []
  /** The text in the editor, and what the editor has last read from the file or written to it. */
  let editor: { text: string; file: string } | undefined
  /** What he gives up when he takes the cloud's version. */
  let agreed = ''
  let isHisOwn = false

  const { put } = cloud
  cloud.put = (id, name, content) => {
    versions.push(`${content}`)
    isHisOwn = true
    return put(id, name, content)
  }
  const isUnsaved = () => !!editor && editor.text !== editor.file
  owner.holdsDraft = async () => isUnsaved()
  Object.assign(editors, {
    hasUnsavedChanges: async () => isUnsaved(),
    saveOffice: async () => save(),
    offerCopy: async () => void settled.push(disk.read()!),
    closeResource() {
      if (isUnsaved()) settled.push(agreed)
      editor = undefined
    },
  })

  /** An editor without changes shows what the file has become. */
  function show() {
    const file = disk.read()!
    if (!isUnsaved()) editor = { text: file, file }
  }

  function type() {
    if (!editor) return
    show()
    typed.push(`w${typed.length}.`)
    editor.text += ` ${typed.at(-1)}`
  }

  function save(): boolean {
    if (!editor || disk.isDead()) return false
    if (!isUnsaved()) return true
    const file = disk.read()
    if (file === undefined) {
      settled.push(editor.text) // the editor offers it as another file
      return false
    }
    expect(file, 'the file under a draft').toBe(editor.file)
    disk.write(editor.text)
    editor.file = editor.text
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
    const file = disk.read()
    agreed = remoteVersion ? `${editor?.text} ${file}` : ''
    await ask('use', () => call('useCloud', { discardLocal: !!remoteVersion, remoteVersion }))
    if (disk.read() === file) return
    settled.push(agreed)
    show()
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
    if (!isUnsaved() && versions.includes(disk.read()!)) disk.remove()
  }

  function changeAddress() {
    owner.url += '/'
    Object.assign(owner.frame, { url: owner.url })
    return openAgain()
  }

  function signOut() {
    if (save()) editor = undefined
  }

  async function kill() {
    disk.dieAfter(Math.floor(chance() * 12))
    await oneOf([save, sync, checkAndAnswer, openAgain])()
    disk.revive()
    if (isUnsaved()) settled.push(editor!.text.replace(editor!.file, ''))
    editor = undefined
    if (await ask('restart', restart)) show()
  }

  function expectSafe(...texts: (string | undefined)[]) {
    const all = [...versions, ...settled, ...texts].join()
    expect(typed.filter(word => !all.includes(word))).toEqual([])
  }

  const often = [type, type, type, save, sync, checkAndAnswer, reconnect, saveAnotherVersion]
  const seldom = [loseAnswers, loseAnswers, openAgain, changeAddress, kill, kill, signOut, cleanUp]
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
      expectSafe(disk.read(), editor?.text)
    }

    log.push('-- at last')
    reconnect()
    save()
    editor = undefined
    await openAgain()
    await sync() // settles an earlier upload
    await sync(await check())
    expectSafe()
    cloud.put(1, 'a.md', 'a sound version')
    await openAgain()
    expect(editor, 'the open document').toBeDefined()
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
