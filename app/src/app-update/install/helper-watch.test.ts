/*
 * Checks when an unfinished install keeps the client from starting, and which chains are on for an
 * installation. Each case of the first table puts a pending record, and where given a heartbeat
 * and a result, into a scratch chain, calls `shouldBlockStartup` once, and compares its answer,
 * the reported statistic and the state left in the record. The second table needs no files and
 * only calls `describeChains`.
 */
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { placeFile, placePending, placeResult, scratchChain } from '../chain.fixture'
import { describeChains } from '../chains'
import { getPending } from '../pending'
import { shouldBlockStartup } from './helper-watch'

const ago = (ms: number) => new Date(Date.now() - ms).toISOString()

/**
 * Numbers are ages in milliseconds, so a negative one lies in the future. A string `beat` becomes
 * the file's raw text.
 */
interface Case {
  beat?: number | string
  beatOf?: object
  started?: number
  helper?: object
  result?: object
}

test.each<[Case, string | undefined]>([
  [{ beat: 15_000 }, 'blocked'],
  [{ beat: -15_000 }, 'blocked'],
  [{ beat: 15_001 }, 'restored'],
  [{ started: 15_000 }, 'blocked'],
  [{ started: -1 }, 'restored'],
  [{ beat: 0, beatOf: { operationId: 'other' } }, 'restored'],
  [{ beat: 0, beatOf: { helperPid: 1 } }, 'restored'],
  [{ beat: '{ damaged' }, 'restored'],
  [{ started: 0, helper: { pid: 2 ** 30 } }, 'restored'],
  [{ started: 0, helper: { pid: 0, heartbeatPath: 0 } }, 'restored'],
  [{ beat: 0, result: { operationId: 'other' } }, 'blocked'],
  [{ beat: 0, result: { state: 'failed' } }, undefined],
])('an install with %j is %s', ({ beat, beatOf, started = 60_000, helper, result }, expected) => {
  // The clock stands still, so that 15_000 is exactly at the limit and 15_001 just past it.
  vi.setSystemTime(Date.now())
  onTestFinished(() => void vi.useRealTimers())
  const { chain, reports, counted } = scratchChain()
  const heartbeatPath = path.join(chain.updateRoot, 'heartbeat.json')
  // The default start, 60 seconds ago, is too old to block by itself, so the heartbeat alone
  // decides.
  const record = { pid: process.pid, startedAt: ago(started), heartbeatPath, ...helper }
  placePending(chain, { state: 'installing', helper: record as never })
  const own = { schemaVersion: 1, operationId: 'op-1', helperPid: process.pid }
  if (typeof beat === 'number')
    placeFile(heartbeatPath, { ...own, updatedAt: ago(beat), ...beatOf })
  else if (beat) placeFile(heartbeatPath, beat)
  if (result) placeResult(chain, { ...result })

  expect(shouldBlockStartup(chain, reports)).toBe(expected === 'blocked')
  // `undefined` means no statistic at all: a matching result ends the check early, and the record
  // stays `installing`.
  expect(counted[0]?.result).toBe(expected)
  expect(getPending(chain)?.state).toBe(expected === 'restored' ? 'ready' : 'installing')
})

test.each([
  [{ platform: 'win32' }, [true, true]],
  [{ platform: 'win32', isPackaged: false }, [false, false]],
  [{ platform: 'win32', isSupportedTarget: false }, [false, false]],
  [{ platform: 'darwin', appPath: '/Applications/X.APP/Contents/MacOS/X' }, [true, false]],
  [{ platform: 'darwin', appPath: '/opt/orvodesk/Orvodesk' }, [false, false]],
])('with %j the full and the shell chain are on: %j', (installation, expected) => {
  const { full, shell } = describeChains({
    isPackaged: true,
    isSupportedTarget: true,
    ...installation,
  })
  expect([full.enabled, shell.enabled]).toEqual(expected)
})
