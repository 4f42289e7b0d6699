/** The service over a folder of its own and the sample cloud, with an editor whose draft a test decides. */
import fs from 'node:fs'
import path from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { createArtifactStore, type Reply, SAMPLE_SESSION } from '../../../../sandbox/artifact-store'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import type { CopyOwner } from './copy'
import { createCloudArtifactEditService } from './service'

export const ORIGIN = 'https://device.test'
const TARGET = { sessionId: SAMPLE_SESSION, artifactId: 1 }
export const refuse = (code: string) => (): Reply => ({ ok: false, error: { code } })

export function setUp() {
  const root = scratchFolder()
  const cloud = createArtifactStore()
  cloud.put(1, 'a.md', 'cloud 1')
  const newOwner = () =>
    ({
      contents: { id: 1 },
      frame: { url: ORIGIN, isDestroyed: () => false },
      url: ORIGIN,
      routingId: Math.random(),
      ownerOrigin: ORIGIN,
      accountHash: 'account',
      assertCurrent: async () => true,
      rpc: cloud.call,
    }) as unknown as CopyOwner
  const owner = newOwner()
  let service = createCloudArtifactEditService({ root })
  let resourceId = ''
  const folder = () => path.join(root, fs.readdirSync(root)[0]!)
  const editors = {
    draft: undefined as string | undefined,
    hasUnsavedChanges: async (): Promise<boolean | null> => editors.draft !== undefined,
    closeResource: vi.fn(),
    offerCopy: vi.fn(async () => {}),
    async saveOffice() {
      if (editors.draft !== undefined) copy.write(editors.draft)
      editors.draft = undefined
      return true
    },
    saveInBackground: async () => editors.saveOffice(),
    saveBesideUser: async () => editors.saveOffice(),
  }
  const copy = {
    path: (name = 'a.md') => path.join(folder(), name),
    read: () => fs.readFileSync(copy.path(), 'utf8'),
    write: (text: string, name?: string) => fs.writeFileSync(copy.path(name), text),
    /** Every file under the root, with its content. */
    all: () =>
      fs
        .readdirSync(root, { recursive: true, withFileTypes: true })
        .filter(entry => !entry.isDirectory())
        .map(({ name, parentPath }) => [
          name,
          fs.readFileSync(path.join(parentPath, name), 'utf8'),
        ]),
  }
  async function open(by = owner) {
    const answer = await service.open(TARGET, by, editors)
    resourceId = answer.resourceId
    return answer
  }
  return {
    cloud,
    copy,
    editors,
    newOwner,
    open,
    owner,
    root,
    resourceIds: () => service.resourceIds(),
    cancel: (by = owner) => service.cancel(TARGET, by),
    commits: () => cloud.calls.filter(name => name === 'uploadCommit').length,
    call: (name: 'status' | 'check' | 'useCloud' | 'sync', input = {}, by = owner) =>
      service[name]({ resourceId, ...input }, by, editors),
    restart() {
      service = createCloudArtifactEditService({ root })
      return open()
    },
  }
}

/** The one copy in the folder, on a disk where a name in another case is the same file's. */
export function watchDisk(root: string) {
  const { renameSync, rmSync, openSync } = fs
  let left = Infinity
  const live = () => {
    if (left-- <= 0) throw new Error('killed')
  }
  const removeVariants = (file: string) => {
    const folder = path.dirname(file)
    for (const name of fs.readdirSync(folder))
      if (name.toLowerCase() === path.basename(file).toLowerCase())
        rmSync(path.join(folder, name), { recursive: true })
  }
  vi.spyOn(fs, 'openSync').mockImplementation((...file) => {
    if (file[1] !== 'r') live()
    return openSync(...file)
  })
  vi.spyOn(fs, 'rmSync').mockImplementation(file => {
    live()
    removeVariants(`${file}`)
  })
  vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    live()
    removeVariants(`${to}`)
    renameSync(from, to)
  })
  onTestFinished(() => void vi.restoreAllMocks())
  const find = () => fs.globSync('*/*.md', { cwd: root }).map(name => path.join(root, name))[0]
  return {
    read: () => (find() ? fs.readFileSync(find()!, 'utf8') : undefined),
    write: (text: string) => fs.writeFileSync(find()!, text),
    remove: () => rmSync(find()!),
    isDead: () => left <= 0,
    /** After so many changes of the disk, the client makes none any more. */
    dieAfter: (changes: number) => {
      left = changes
    },
    revive: () => {
      left = Infinity
    },
  }
}
