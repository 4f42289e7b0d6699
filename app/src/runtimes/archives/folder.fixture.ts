/** Scratch folders for the tests of archives and deployments. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { onTestFinished, vi } from 'vitest'

/** Removed when the test ends, which also restores every mocked function and environment variable. */
export function scratchFolder() {
  const folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'archives-')))
  onTestFinished(() => {
    vi.restoreAllMocks()
    vi.unstubAllEnvs()
    fs.rmSync(folder, { recursive: true, force: true })
  })
  const at = (...parts: string[]) => path.join(folder, ...parts)

  return {
    at,

    write(name: string, content: string | Buffer, mode?: number): string {
      fs.mkdirSync(path.dirname(at(name)), { recursive: true })
      fs.writeFileSync(at(name), content, { mode })
      return at(name)
    },

    read: (name: string) => fs.readFileSync(at(name), 'utf8'),
    list: (name = '.') => fs.readdirSync(at(name)).sort(),
  }
}

export const systemError = (code: string) => Object.assign(new Error(code), { code })
