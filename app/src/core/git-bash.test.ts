import { expect, test } from 'vitest'
import { buildCoreProcessEnv } from '../foundation/core/core-environment'
import { createFolder, MANAGED_GIT } from './folder.fixture'
import * as gitBash from './git-bash'

const [MANIFEST, MARKER] = ['git/manifest.json', 'git/.archive-ready.json'] as const
const BAD_MARKER = 'deployment_marker_invalid'

test.for([
  [{}, 'ready'],
  [{ [MARKER]: { deploymentId: 'git', archiveMd5: 'a'.repeat(32) } }, 'ready'],
  [{ [MARKER]: { deploymentId: 'git', archiveMd5: 'A'.repeat(32) } }, BAD_MARKER],
  [{ [MARKER]: { ...MANAGED_GIT[MARKER], source: 'online' } }, BAD_MARKER],
  [{ [MARKER]: { ...MANAGED_GIT[MARKER], revision: 1 } }, BAD_MARKER],
  [{ [MARKER]: { ...MANAGED_GIT[MARKER], deploymentId: 'node' } }, BAD_MARKER],
  [{ [MANIFEST]: { ...MANAGED_GIT[MANIFEST], version: '1.02.3' } }, 'manifest_invalid'],
  [{ [MANIFEST]: '{' }, 'manifest_invalid'],
  [{ 'git/bin/bash.exe': '' }, 'required_file_missing'],
] as const)('the managed Git with %j is %s', ([change, expected]) => {
  const { root, write } = createFolder()
  write({ ...MANAGED_GIT, ...change })
  const state = gitBash.resolveManagedGitBashRuntime(root, 'win32')
  expect(state.kind === 'invalid' ? state.reason : state.kind).toBe(expected)
  expect(gitBash.requireGitBashRuntime(root, {}, 'darwin')).toEqual({ kind: 'absent' })
})

test('the core gets the managed Git Bash, else a configured one, else none', () => {
  const { root, at, write } = createFolder()
  write({ 'own/bash.exe': 'x', 'own/sh.exe': 'x' })
  const build = (configured: string) => {
    const env = { claude_code_git_bash_path: ` ${configured} `, ORVO_HARNESS_GIT_BASH_ROOT: 'old' }
    const { PATH, ORVODESKPC_VERSION, ORVODESKPC_VERSION_CODE, ...bash } = buildCoreProcessEnv(
      env,
      root,
      'win32',
      gitBash,
    )
    return { bash, hasManagedPath: PATH!.includes(at('git')) }
  }
  const entries = (file: string) => ({
    CLAUDE_CODE_GIT_BASH_PATH: at(file),
    ORVO_HARNESS_GIT_BASH_PATH: at(file),
    CLAUDE_CODE_USE_POWERSHELL_TOOL: '0',
  })

  expect(build('own/bash.exe').bash).toEqual({})
  write(MANAGED_GIT)
  expect(build(at('own/bash.exe'))).toEqual({
    bash: entries('git/bin/bash.exe'),
    hasManagedPath: true,
  })
  write({ 'git/cmd/git.exe': '' })
  expect(build(at('own/bash.exe'))).toEqual({
    bash: entries('own/bash.exe'),
    hasManagedPath: false,
  })
  for (const unusable of ['git/bin/bash.exe', 'own/sh.exe', 'gone/bash.exe'])
    expect(() => build(at(unusable))).toThrow(
      'managed Git runtime is invalid: required_file_missing',
    )
})
