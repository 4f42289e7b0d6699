import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { CLIENT_VERSION, PACKAGE_VERSION } from '../version'
import {
  buildCoreProcessEnv,
  type CoreRuntimeRecord,
  type GitBashOperations,
  type GitBashState,
  prependToPath,
  resolveCodexBinDir,
  resolveCodexRuntime,
  resolveManagedRuntimePathDirs,
  resolvePortableGitRuntime,
  resolvePortableRuntime,
} from './core-environment'

let managed: string
beforeEach(() => {
  managed = fs.mkdtempSync(path.join(os.tmpdir(), 'managed-'))
  return () => fs.rmSync(managed, { recursive: true })
})

/** Makes the files, and the folders whose names end in a slash. */
function deploy(...names: string[]) {
  for (const name of names) {
    const target = path.join(managed, name)
    fs.mkdirSync(name.endsWith('/') ? target : path.dirname(target), { recursive: true })
    if (!name.endsWith('/')) fs.writeFileSync(target, '')
  }
}

const inside = (...names: string[]) => names.map(name => path.join(managed, name))

const TOOLS = {
  win32: ['node/node.exe', 'python/python.exe', 'python/Scripts/pip.exe'],
  darwin: ['node/node', 'python/bin/python3', 'python/bin/pip'],
}

/** A Git Bash of the system, which takes the place of the managed one. */
const SYSTEM_BASH: GitBashState = {
  kind: 'ready',
  source: 'system',
  runtime: { bashBinary: 'D:\\Git\\bin\\bash.exe' },
}
const systemGitBash: GitBashOperations = {
  requireGitBashRuntime: (_dir, _env, platform) =>
    platform === 'win32' ? SYSTEM_BASH : { kind: 'absent' },
  filterManagedGitRuntimePathDirs: (dirs, _dir, state) =>
    state === SYSTEM_BASH ? dirs.filter(dir => !dir.startsWith(path.join(managed, 'git'))) : dirs,
  projectManagedGitBashEnvironment: (env, state) => {
    env.CLAUDE_CODE_GIT_BASH_PATH = state === SYSTEM_BASH ? SYSTEM_BASH.runtime.bashBinary : 'none'
  },
}

function preparedRecord(): CoreRuntimeRecord {
  return {
    portableDir: managed,
    runtimeDir: '/not/read',
    platformDir: path.join(managed, 'git'),
    runtimeHome: '/state/runtime',
    codexDir: '/coder/orvo-harness',
    sharedPythonDir: '/shared/python',
    sharedPythonBinDir: '/shared/python/bin',
    nodePrefixDir: '/shared/node',
    nodeGlobalBinDir: '/shared/node/bin',
    nodeGlobalModulesDir: '/shared/node/lib',
    pipCacheDir: '/cache/pip',
    npmCacheDir: '/cache/npm',
  }
}

const VERSIONS = { ORVODESKPC_VERSION: CLIENT_VERSION, ORVODESKPC_VERSION_CODE: PACKAGE_VERSION }
const SHARED_ENTRIES = {
  ORVODESK_RUNTIME_HOME: '/state/runtime',
  VIRTUAL_ENV: '/shared/python',
  NPM_CONFIG_PREFIX: '/shared/node',
  NPM_CONFIG_CACHE: '/cache/npm',
  NODE_PATH: '/shared/node/lib',
  PIP_CACHE_DIR: '/cache/pip',
}

test('the whole environment on Windows', () => {
  deploy(...TOOLS.win32, 'claude/claude.cmd', 'git/bin/bash.exe', 'git/browser-use-wheelhouse/')
  const base = { Path: 'C:\\Windows;;C:\\Tools', HOME: 'C:\\Users\\ada' }
  expect(buildCoreProcessEnv(base, preparedRecord(), 'win32', systemGitBash)).toEqual({
    ...VERSIONS,
    ...SHARED_ENTRIES,
    HOME: 'C:\\Users\\ada',
    Path: [
      '/shared/python/bin',
      '/shared/node/bin',
      ...inside('node', 'claude', 'python', 'python/Scripts'),
      path.normalize('/coder/orvo-harness/bin'),
      'C:\\Windows',
      'C:\\Tools',
    ].join(';'),
    CLAUDE_CODE_GIT_BASH_PATH: SYSTEM_BASH.runtime.bashBinary,
    ORVO_BROWSER_WHEELHOUSE_DIR: path.join(managed, 'git/browser-use-wheelhouse'),
    CLAUDE_BIN: path.join(managed, 'claude/claude.cmd'),
    ORVODESK_BUNDLED_PYTHON_BIN: path.join(managed, 'python/python.exe'),
  })
  expect(base).toEqual({ Path: 'C:\\Windows;;C:\\Tools', HOME: 'C:\\Users\\ada' })
})

test('the whole environment on macOS', () => {
  deploy(...TOOLS.darwin, 'git/bin/', 'git/browser-use-wheelhouse/')
  const base = { PATH: '/usr/bin:/bin', CLAUDE_CODE_GIT_BASH_PATH: 'own', CLAUDE_BIN: 'own' }
  expect(buildCoreProcessEnv(base, preparedRecord(), 'darwin', systemGitBash)).toEqual({
    ...VERSIONS,
    ...SHARED_ENTRIES,
    PATH: [
      '/shared/python/bin',
      '/shared/node/bin',
      ...inside('node', 'python', 'python/bin', 'git', 'git/bin'),
      path.normalize('/coder/orvo-harness/bin'),
      '/usr/bin',
      '/bin',
    ].join(':'),
    CLAUDE_CODE_GIT_BASH_PATH: 'own',
    CLAUDE_BIN: 'own',
    ORVODESK_BUNDLED_PYTHON_BIN: path.join(managed, 'python/bin/python3'),
  })
})

test('without pip only the folders, versions and Git Bash are set', () => {
  deploy('node/node.exe', 'python/python.exe')
  const record = { ...preparedRecord(), codexDir: undefined }
  expect(buildCoreProcessEnv({}, record, 'win32', systemGitBash)).toEqual({
    ...VERSIONS,
    PATH: [
      '/shared/python/bin',
      '/shared/node/bin',
      ...inside('node', 'python', 'orvo-harness/bin'),
    ].join(';'),
    CLAUDE_CODE_GIT_BASH_PATH: SYSTEM_BASH.runtime.bashBinary,
  })
})

test('the environment can be built from a folder alone, or from nothing', () => {
  const build = (input: string | null) => buildCoreProcessEnv({}, input, 'darwin', systemGitBash)
  expect(build(managed)).toEqual({ ...VERSIONS, PATH: inside('orvo-harness/bin')[0] })
  expect(build(null)).toEqual(VERSIONS)
})

test('a broken managed Git stops the start and leaves the client’s environment alone', () => {
  const requireGitBashRuntime = () => {
    throw new Error('managed Git runtime is invalid')
  }
  const base = { Path: 'C:\\Windows' }
  const gitBash = { ...systemGitBash, requireGitBashRuntime }
  expect(() => buildCoreProcessEnv(base, managed, 'win32', gitBash)).toThrow('managed Git')
  expect(() => resolvePortableGitRuntime(managed, 'win32', base, gitBash)).toThrow('managed Git')
  expect(base).toEqual({ Path: 'C:\\Windows' })
})

test('only Windows has a Git Bash in its tool chain', () => {
  const resolve = (platform: NodeJS.Platform) =>
    resolvePortableGitRuntime(managed, platform, {}, systemGitBash)
  expect(resolve('win32')).toBe(SYSTEM_BASH.runtime)
  expect(resolve('darwin')).toBeNull()
})

test('PATH keeps its spelling and gains each folder once', () => {
  const env = { Path: 'C:\\Windows;;C:\\Tools;' }
  expect(prependToPath(env, ['c:\\TOOLS', '', null], 'win32')).toEqual([])
  expect(env).toEqual({ Path: 'C:\\Windows;;C:\\Tools;' })
  expect(prependToPath(env, ['D:\\A', 'c:\\tools', 'd:\\a', 'D:\\B'], 'win32')).toEqual([
    'D:\\A',
    'D:\\B',
  ])
  expect(env).toEqual({ Path: 'D:\\A;D:\\B;C:\\Windows;C:\\Tools' })
})

test('managed runtimes come in their order, each before its command folders', () => {
  deploy('Zeta/bin/', 'python/Scripts/', 'python/bin/', 'codex/bin/', 'ORVO_harness/', 'Node/')
  deploy('alpha/', 'constructor/', 'git/usr/bin/', 'git/bin/', 'git/cmd', 'file', 'orvo-harness/')
  fs.symlinkSync(path.join(managed, 'alpha'), path.join(managed, 'link'))
  const known = ['Node', 'python', 'python/Scripts', 'git', 'git/bin', 'git/usr/bin']
  const others = ['orvo-harness', 'alpha', 'constructor', 'Zeta']
  expect(resolveManagedRuntimePathDirs(managed, 'win32')).toEqual(inside(...known, ...others))
  expect(resolveManagedRuntimePathDirs(managed, 'darwin')).toEqual(
    inside('Node', 'python', 'python/bin', 'git', 'git/bin', ...others),
  )
  expect(resolveManagedRuntimePathDirs(path.join(managed, 'file'))).toEqual([])
})

test.each(['win32', 'darwin'] as const)('the native Claude program comes first on %s', platform => {
  const native = 'claude/node_modules/@anthropic-ai/claude-code/bin/claude'
  const program = platform === 'win32' ? `${native}.exe` : native
  deploy(...TOOLS[platform])
  expect(resolvePortableRuntime(managed, platform)?.claudeBinary).toBeNull()
  deploy('claude/claude', 'claude/claude.cmd', program)
  expect(resolvePortableRuntime(managed, platform)?.claudeBinary).toBe(path.join(managed, program))
})

test('the coder runtime: its PATH folder at once, its program only when installed', () => {
  const [deployed, bundled, retired] = inside('orvo-harness', 'app/orvo-harness', 'codex')
  const record = { codexDir: deployed, bundledCodexDir: bundled }
  expect(resolveCodexBinDir(record)).toBe(path.join(deployed!, 'bin'))
  expect(resolveCodexBinDir({ bundledCodexDir: bundled })).toBe(path.join(bundled!, 'bin'))
  expect(resolveCodexBinDir({ ...record, codexDir: retired })).toBeNull()
  expect(resolveCodexBinDir(undefined)).toBeNull()

  expect(resolveCodexRuntime(record, 'darwin')).toBeNull()
  deploy('app/orvo-harness/bin/orvo-harness', 'orvo-harness/bin/orvo-harness.exe')
  const installed = (codexDir: string, name: string) => {
    const binDir = path.join(codexDir, 'bin')
    return { codexDir, binDir, binary: path.join(binDir, name) }
  }
  expect(resolveCodexRuntime(record, 'darwin')).toEqual(installed(bundled!, 'orvo-harness'))
  expect(resolveCodexRuntime(record, 'win32')).toEqual(installed(deployed!, 'orvo-harness.exe'))
  expect(resolveCodexRuntime(managed, 'win32')).toEqual(installed(deployed!, 'orvo-harness.exe'))
})
