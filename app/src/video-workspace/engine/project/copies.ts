/** Copies projects, also those that can't be opened. */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { publicErrorCode } from '../../../lib/coded-error'
import { isContent } from './files'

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
  await visit('')
  return { files, others, fingerprint: hash.digest('hex') }

  async function visit(below: string): Promise<void> {
    const entries = await fs.promises
      .readdir(path.join(folder, below), { withFileTypes: true })
      .catch(error => {
        if (publicErrorCode(error, '') === 'ENOENT') return []
        throw error
      })
    entries.sort((a, b) => (a.name < b.name ? -1 : 1))
    for (const entry of entries) {
      if (!isContent(entry.name, below === '')) continue
      const name = below + entry.name
      if (entry.isDirectory()) {
        await visit(`${name}/`)
        continue
      }
      ;(entry.isFile() ? files : others).push(name)
      const { size, mtimeMs } = await fs.promises.lstat(path.join(folder, name))
      hash.update(`${name}\0${entry.isFile()}\0${size}\0${mtimeMs}\n`)
    }
  }
}
