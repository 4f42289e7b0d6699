/*
 * Runs the ways of ending a process tree against a real `sleep` child, with a shell script in
 * place of the Windows tool. The signal that ended the child tells who did it: SIGKILL comes from
 * the script, SIGTERM from the fallback that ends the child directly.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { killTree, killTreeSync } from './process-tree'

/** On Windows, which has neither shell scripts nor signals, tests/system-calls.windows.test.ts runs the real tool. */
const posixTest = test.skipIf(process.platform === 'win32')

let folder: string
let child: ChildProcess
beforeEach(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'process-tree-'))
  child = spawn('sleep', ['60'])
  await once(child, 'spawn')
  // Vitest runs a function returned from `beforeEach` as the cleanup after each test.
  return () => {
    child.kill('SIGKILL')
    fs.rmSync(folder, { recursive: true })
  }
})

/** Stands in for the Windows tool. */
function tool(script: string): string {
  const file = path.join(folder, 'taskkill')
  fs.writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  return file
}

const calls = () => fs.readFileSync(path.join(folder, 'calls'), 'utf8')
/**
 * The arguments are `/pid <id> /T /F`, so `$2` is the child's id. They are written down before the
 * kill.
 */
const RECORD_AND_KILL = 'echo "$@" >> "$(dirname "$0")/calls"; kill -9 "$2"'

posixTest.each([killTree, killTreeSync])('%o ends the whole tree on Windows', async kill => {
  // Listening starts before the kill, so that the exit cannot be missed.
  const ended = once(child, 'exit')
  kill(child, { platform: 'win32', taskkill: tool(RECORD_AND_KILL) })
  expect(await ended).toEqual([null, 'SIGKILL'])
  expect(calls()).toBe(`/pid ${child.pid} /T /F\n`)
})

posixTest.each([
  ['without the tool', killTree, { platform: 'win32', taskkill: '/missing/taskkill' }],
  ['without the tool, waiting', killTreeSync, { platform: 'win32', taskkill: '/missing/taskkill' }],
  ['elsewhere', killTree, { platform: 'darwin' }],
  ['elsewhere, waiting', killTreeSync, { platform: 'darwin' }],
] as const)('the child itself is ended %s', async (_name, kill, options) => {
  const ended = once(child, 'exit')
  kill(child, options)
  expect(await ended).toEqual([null, 'SIGTERM'])
})

posixTest.each([killTree, killTreeSync])(
  '%o ends the child itself when the tool fails',
  async kill => {
    const ended = once(child, 'exit')
    kill(child, { platform: 'win32', taskkill: tool('exit 1') })
    expect(await ended).toEqual([null, 'SIGTERM'])
  },
)

posixTest('a hanging tool does not hold up the quit', async () => {
  const ended = once(child, 'exit')
  // With `exec` the shell becomes the sleep itself, so the time limit's signal ends it and leaves
  // no process behind.
  const taskkill = tool('exec sleep 60')
  killTreeSync(child, { platform: 'win32', taskkill, timeLimitMs: 100 })
  expect(await ended).toEqual([null, 'SIGTERM'])
})

posixTest('a child that has ended, was killed or never started is left alone', async () => {
  const taskkill = tool(RECORD_AND_KILL)
  const ended = spawn('true')
  await once(ended, 'exit')
  const unstarted = spawn('/missing/program')
  await once(unstarted, 'error')
  // SIGCONT does nothing to a process that isn't stopped, so the child still runs and only
  // `killed` has changed.
  child.kill('SIGCONT') // marks the handle as killed
  for (const handle of [null, undefined, ended, unstarted, child]) {
    killTreeSync(handle, { platform: 'win32', taskkill })
  }
  // The script writes `calls` whenever it runs, so the missing file proves that it was never
  // started.
  expect(calls).toThrow('ENOENT')
})
