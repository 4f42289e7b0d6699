/** Copies projects, also those that can't be opened. */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { publicErrorCode } from '../../../lib/coded-error'
import { videoOpenError } from '../open-failure'
import { isContent, MAX_BYTES, MAX_FILES } from './files'

/** A project that is too large can be repaired, but one without end would fill the disk. */
const MAX_OVERSIZE = 10

/** Never links: whoever changes the copy must not change the original. */
export async function copyFiles(from: string, to: string, names: Iterable<string>) {
  const folders = new Set<string>([to])
  await fs.promises.mkdir(to, { recursive: true })
  for (const name of names) {
    const target = path.join(to, name)
    const parent = path.dirname(target)
    if (!folders.has(parent)) await fs.promises.mkdir(parent, { recursive: true })
    folders.add(parent)
    await fs.promises.copyFile(path.join(from, name), target, fs.constants.COPYFILE_FICLONE)
  }
}

/** What lies in a folder that may hold anything, or may be missing. Only regular files can be copied. */
export async function surveyFolder(folder: string) {
  const files: string[] = []
  const others: string[] = []
  const hash = createHash('sha256')
  let count = 0
  let bytes = 0
  await visit('')
  return { files, others, fingerprint: hash.digest('hex') }

  async function visit(below: string): Promise<void> {
    const entries: fs.Dirent[] = []
    const listing = await fs.promises.opendir(path.join(folder, below)).catch(error => {
      if (publicErrorCode(error, '') === 'ENOENT') return []
      throw error
    })
    for await (const entry of listing) {
      if (!isContent(entry.name, below === '')) continue
      if (++count > MAX_FILES * MAX_OVERSIZE) throw videoOpenError('PROJECT_TOO_MANY_FILES')
      entries.push(entry)
    }
    entries.sort((a, b) => (a.name < b.name ? -1 : 1))
    for (const entry of entries) {
      const name = below + entry.name
      if (entry.isDirectory()) {
        await visit(`${name}/`)
        continue
      }
      ;(entry.isFile() ? files : others).push(name)
      const { size, mtimeMs } = await fs.promises.lstat(path.join(folder, name))
      bytes += size
      if (bytes > MAX_BYTES * MAX_OVERSIZE) throw videoOpenError('PROJECT_TOO_LARGE')
      hash.update(`${name}\0${entry.isFile()}\0${size}\0${mtimeMs}\n`)
    }
  }
}
