/*
 * Checks which copy of a runtime is chosen, the deployed, the downloaded or the shipped one, and
 * when a deployed folder counts as complete. The first table writes its cases in a short notation
 * that identityOf parses, and folds the selection back into a phrase to compare. The second puts
 * real files on disk and varies only the marker.
 */
import { expect, test } from 'vitest'
import { scratchFolder } from '../archives/folder.fixture'
import { createRuntimeResources } from '../registry'
import {
  type ActiveCandidate,
  archiveCandidate,
  type PendingRecord,
  readActiveCandidate,
  selectCandidate,
} from './candidates'

/** "2.0.0+1", with "!" after an incomplete folder and "?" after one from a source not allowed. */
function identityOf(text: string) {
  const [version = '', revision = '0'] = text.replace(/[!?]/, '').split('+')
  return { artifact: 'node', version, revision: Number(revision) }
}

const archive = (text: string, pending?: PendingRecord) =>
  archiveCandidate({
    archivePath: '',
    identity: identityOf(text),
    identitySource: 'manifest',
    pending,
  })

// Versions compare by number, so 1.10.0 is above 1.9.0, unlike in text order. One version with
// differing revisions is a conflict, which an archive wins even with the lower revision: 1.0.0+1
// replaces a deployed 1.0.0+2.
test.each([
  // active, pending, bundled, outcome
  ['', '', '', 'missing'],
  ['', '', '1.0.0', 'bundled'],
  ['1.0.0', '', '', 'keep'],
  ['1.0.0', '', '1.0.0', 'keep'],
  ['1.10.0', '', '1.9.0', 'keep'],
  ['2.0.0', '1.5.0', '1.0.0', 'keep'],
  ['2.0.0', '2.0.0', '1.0.0', 'keep and finalize'],
  ['1.0.0', '2.0.0', '2.0.0', 'pending'],
  ['1.0.0', '2.0.0', '3.0.0', 'bundled'],
  ['1.0.0+2', '', '1.0.0+1', 'bundled in conflict'],
  ['1.0.0', '1.0.0', '1.0.0+1', 'bundled in conflict'],
  ['1.0.0', '1.0.0+2', '1.0.0+1', 'pending in conflict'],
  ['3.0.0!', '', '3.0.0+1', 'bundled'],
  ['3.0.0!', '2.0.0', '2.0.0', 'pending'],
  ['3.0.0!', '', '2.0.0', 'bundled'],
  ['3.0.0!', '', '', 'local-invalid'],
  ['3.0.0?', '', '2.0.0', 'bundled'],
  ['3.0.0?', '', '', 'missing'],
])('deployed %j, downloaded %j, shipped %j: %s', (active, pending, bundled, outcome) => {
  // Both signs make the folder incomplete, but only '?' also forbids its source. With no archive
  // at hand, '!' ends as local-invalid and '?' as missing.
  const state = { complete: !/[!?]/.test(active), installSourceAllowed: !active.endsWith('?') }
  const deployed = { ...identityOf(active), identity: identityOf(active), ...state }
  const selection = selectCandidate({
    active: active ? (deployed as unknown as ActiveCandidate) : null,
    pending: pending ? archive(pending, {} as PendingRecord) : null,
    bundled: bundled ? archive(bundled) : null,
  })
  const finalize = selection.outcome === 'keep' && selection.pending ? ' and finalize' : ''
  expect(
    selection.outcome === 'extract'
      ? `${selection.selected.source}${selection.conflict ? ' in conflict' : ''}`
      : `${selection.outcome}${finalize}`,
  ).toBe(outcome)
})

test.each([
  [true, { artifact: 'node', version: '1.0.0' }],
  [true, { deploymentId: 'node', archiveMd5: 'of an older release' }],
  [false, { artifact: 'node', version: '1.0.0', revision: 1 }],
  [false, { artifact: 'node', deploymentId: 'python' }],
  [false, {}],
])('a folder is complete: %s with the marker %j', (complete, marker) => {
  const { at, write } = scratchFolder()
  // The manifest names no revision, so a marker without one matches it, while a marker with
  // revision 1 does not.
  write('manifest.json', JSON.stringify({ schemaVersion: 1, artifact: 'node', version: '1.0.0' }))
  write('node', 'program')
  write('.archive-ready.json', JSON.stringify(marker))
  expect(readActiveCandidate(at(), createRuntimeResources('darwin')[0]!)?.complete).toBe(complete)
})
