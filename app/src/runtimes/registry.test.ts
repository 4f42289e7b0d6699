/*
 * Pins what the registry derives from its rows: package contents, progress ranges, names allowed
 * in update answers, deployment folders and valid manifests. The expected values are written out
 * in full, so a new row or a changed weight shows up here as a failing case. Nothing is deployed;
 * the tests call the derived functions and tables directly.
 */
import { expect, test } from 'vitest'
import {
  APP_ALLOWED_ARTIFACTS,
  COMPONENT_ARTIFACTS,
  createCompletePackageContract,
  createRuntimeResources,
  isResourceManifestSchemaValid,
  onlineRepairableArtifacts,
  resourceDirName,
  resourceProgressRanges,
} from './registry'

// The ends of the ranges match shares of the way from 5 to 99 by `progressWeight`. On win32-x64
// the weights are 3, 4, 3 and 1: node ends at 5 + 94 * 3 / 11, rounded to 31. Without the coder
// runtime the sum is 7, and node ends at 45.
test.each([
  [
    'win32-x64',
    true,
    'node.7z node.zip orvo-harness.zip python.7z python.zip git.7z',
    '5/9/31 31/36/65 65/69/90 90/91/99',
  ],
  [
    'win32-arm64',
    false,
    'node.7z node.zip python.7z python.zip git.7z',
    '5/11/45 45/51/86 86/88/99',
  ],
  ['darwin-arm64', true, 'node.zip orvo-harness.zip python.zip', '5/9/33 33/39/71 71/75/99'],
  ['linux-x64', false, 'node.zip python.zip', '5/12/52 52/59/99'],
])('the package of %s, and its progress bar', (target, supported, archives, progress) => {
  const [platform, arch] = target.split('-')
  const contract = createCompletePackageContract(platform, arch)
  const ranges = Object.values(resourceProgressRanges(contract.runtimeResources))
  expect(contract.supported).toBe(supported)
  expect(contract.runtimeArchiveCandidates.join(' ')).toBe(archives)
  // `Object.values` follows insertion order, so this also fixes the order of the runtimes and of
  // the fields in a range.
  expect(ranges.map(range => Object.values(range).join('/')).join(' ')).toBe(progress)
  expect(onlineRepairableArtifacts(platform, arch)).toEqual(['node', 'python'])
})

test('an update answer can name only what is updated online', () => {
  // `constructor` exists on the prototype of an ordinary object, so a lookup that reached it would
  // yield a function instead of null.
  const names = ['skills', 'builtin_claude_plugins', 'codex', 'git', 'constructor']
  const found = names.map(name => COMPONENT_ARTIFACTS[name] ?? null)
  expect(found).toEqual(['builtin_skills', 'builtin_claude_plugins', null, null, null])
  expect([...APP_ALLOWED_ARTIFACTS.skills!]).toEqual(['builtin_skills', 'builtin_claude_plugins'])
})

test('a runtime is deployed into the folder that its row names, or not at all', () => {
  const folders = createRuntimeResources('win32', 'x64').map(resourceDirName)
  expect(folders).toEqual(['node', 'orvo-harness', 'python', 'git'])
  // In turn: an upper-case letter, a nested folder, a parent reference, an empty name and a path
  // outside `runtime/`.
  for (const destinationPath of ['runtime/Node', 'runtime/a/b', 'runtime/..', 'runtime/', 'node']) {
    expect(() => resourceDirName({ destinationPath })).toThrow(`非法: ${destinationPath}`)
  }
  expect(() => resourceDirName({})).toThrow('未配置')
})

// An entry without `platforms` is accepted, while an empty list, a repeated name and `win32` in
// place of `windows` are refused.
test.each([
  [true, 'builtin_skills', 2, undefined],
  [true, 'builtin_skills', 2, [{}, { platforms: ['windows', 'macos'] }]],
  [false, 'builtin_skills', 1, [{ platforms: ['windows'] }]],
  [false, 'builtin_skills', 2, [{ platforms: ['windows', 'windows'] }]],
  [false, 'builtin_skills', 2, [{ platforms: ['win32'] }]],
  [false, 'builtin_skills', 2, [{ platforms: [] }]],
  [false, 'builtin_skills', 2, [[]]],
  [false, 'node', 2, undefined],
])('manifest valid: %s for %s of schema %i with %j', (valid, artifact, schemaVersion, skills) => {
  expect(isResourceManifestSchemaValid({ schemaVersion, skills }, artifact)).toBe(valid)
})
