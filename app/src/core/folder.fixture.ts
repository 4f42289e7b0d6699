/** For tests: a folder that goes when the test ends. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'

export function createFolder() {
  const root = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'core-')))
  onTestFinished(() => fs.rmSync(root, { recursive: true }))
  const at = (name: string) => path.join(root, name)

  /** Objects are written as JSON. */
  function write(files: Record<string, string | object>) {
    for (const [name, content] of Object.entries(files)) {
      fs.mkdirSync(path.dirname(at(name)), { recursive: true })
      fs.writeFileSync(at(name), typeof content === 'string' ? content : JSON.stringify(content))
    }
  }
  return { root, at, write, read: (name: string) => fs.readFileSync(at(name), 'utf8') }
}

const GIT = { artifact: 'git', version: '2.50.1', revision: 2 }

export const MANAGED_GIT = {
  'git/manifest.json': { schemaVersion: 1, ...GIT },
  'git/.archive-ready.json': { ...GIT, source: 'bundled', deploymentId: 'git' },
  'git/bin/bash.exe': 'x',
  'git/cmd/git.exe': 'x',
  'git/usr/bin/sh.exe': 'x',
}
