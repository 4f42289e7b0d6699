/*
 * Simulates a hanging server with a named pipe and checks that a look-up in another folder still
 * gets its answer.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { foreignFiles } from './foreign-files'
import { scratchFolder } from './scratch-folder.fixture'

test.skipIf(process.platform === 'win32')(
  'a server that hangs leaves file threads to the rest (needs a named pipe)',
  async () => {
    const [server, folder] = [scratchFolder(), scratchFolder()]
    const pipe = path.join(folder, 'pipe')
    execFileSync('mkfifo', [pipe])
    const { open, stat } = fs.promises
    // Opening the pipe holds a thread until somebody writes to it.
    vi.spyOn(fs.promises, 'stat').mockImplementation(async file => {
      if (path.dirname(String(file)) === server) await (await open(pipe)).close()
      return stat(folder)
    })
    // Ten would fill the four file threads Node.js has by default; the queue of this folder lets
    // only two open the pipe.
    const hung = Array.from({ length: 10 }, (_, at) =>
      foreignFiles.stat(path.join(server, `${at}.txt`)),
    )
    try {
      expect((await foreignFiles.stat(path.join(folder, 'a.txt'))).isDirectory()).toBe(true)
    } finally {
      // Opened for reading and writing, the pipe doesn't wait for another side. It stays open
      // until all ten are done, since the queued ones open it only after the first two.
      const writer = fs.openSync(pipe, 'r+')
      await Promise.all(hung)
      fs.closeSync(writer)
    }
  },
)
