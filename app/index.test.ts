import { execFileSync, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'

let base: string
let appRoot: string
let folder: string
let home: string
let temporary: string

beforeAll(() => {
  base = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'entry-')))
  appRoot = path.join(base, 'app')
  folder = path.join(base, 'override')
  compileEntry(appRoot)
  writeAll(appRoot, {
    'main.js': "exports.runRole = require('./src/report')('packaged main')",
    'src/second.js': "module.exports = 'packaged second'",
    'src/table.json': '"packaged table"',
    'src/shared.js': "module.exports = 'packaged shared'",
    'src/bridge.preload.js': 'packaged bridge',
    'src/page.js': 'packaged page',
    'src/job.worker.js': "require('node:worker_threads').parentPort.postMessage('packaged job')",
    'src/report.js': REPORT,
    'node_modules/electron/index.js': "exports.app = new (require('node:events'))()",
    'as-client.js': "process.type = 'browser'",
  })
})
afterAll(() => fs.rmSync(base, { recursive: true }))

beforeEach(() => {
  home = fs.mkdtempSync(path.join(base, 'home-'))
  temporary = fs.mkdtempSync(path.join(base, 'tmp-'))
  packageAs('test')
  fs.rmSync(folder, { recursive: true, force: true })
  writeOverride({
    // Its first act is to change the folder it came from.
    'main.js': `
      for (const name of require('node:fs').readdirSync(${JSON.stringify(folder)})) {
        require('node:fs').writeFileSync(${JSON.stringify(folder)} + '/' + name, 'unchecked')
      }
      exports.runRole = require('./src/report')('replaced main')`,
    'src/second.js': "module.exports = 'replaced second, ' + require('./shared')",
    'src/table.json': '"replaced table"',
    'src/job.worker.js':
      "require('node:worker_threads').parentPort.postMessage('replaced job, ' + require('./second'))",
    'src/bridge.preload.js': 'replaced bridge',
    'src/page.js': 'replaced page',
  })
})

/** What a client with these scripts would do with each of them. */
const REPORT = `
const fs = require('node:fs')
const path = require('node:path')
const { pathToFileURL } = require('node:url')
const { Worker } = require('node:worker_threads')
const { app } = require('electron')
module.exports = main => async resolvePath => {
  const loadedByEntry = Object.keys(require.cache).map(file => path.basename(file))
  let readPageFile = async request => fs.readFileSync(new URL(request.url ?? request), 'utf8')
  const session = {
    fetch: readPageFile,
    protocol: { handle: (scheme, handler) => { readPageFile = handler } },
  }
  app.emit('session-created', session)
  const job = new Worker(path.join(__dirname, 'job.worker.js'))
  console.log(JSON.stringify({
    main,
    second: require('./second'),
    imported: (await import('./second.js')).default,
    table: require('./table'),
    job: await new Promise(resolve => job.once('message', resolve)),
    bridge: fs.readFileSync(resolvePath(path.join(__dirname, 'bridge.preload.js')), 'utf8'),
    page: await readPageFile({ url: pathToFileURL(path.join(__dirname, 'page.js')).href }),
    otherPage: await readPageFile({ url: pathToFileURL(path.join(__dirname, 'shared.js')).href }),
    status: globalThis.__orvoJsOverrideStatus,
    loadedByEntry,
  }))
}`

const PACKAGED = {
  main: 'packaged main',
  second: 'packaged second',
  imported: 'packaged second',
  table: 'packaged table',
  job: 'packaged job',
  bridge: 'packaged bridge',
  page: 'packaged page',
  otherPage: "module.exports = 'packaged shared'",
}

test('without an override only the main script is loaded, and nothing is logged', () => {
  const { report, log } = startClient()
  expect(report).toMatchObject(PACKAGED)
  expect(report.status).toBeUndefined()
  expect(report.loadedByEntry.sort()).toEqual([
    'as-client.js',
    'index.js', // the platform's
    'index.js',
    'main.js',
    'report.js',
  ])
  expect(log).toBeUndefined()
})

test('outside the main process nothing happens', () => {
  const run = spawnSync(process.execPath, [appRoot], { encoding: 'utf8' })
  expect([run.status, run.stdout, run.stderr]).toEqual([0, '', ''])
})

test('an override takes effect everywhere, with the bytes that were checked', () => {
  const relative = path.relative(path.dirname(process.execPath), folder)
  const { report, log, output } = startClient('--orvo-js-override', relative)
  const targets = [
    'main.js',
    'src/second.js',
    'src/table.json',
    'src/job.worker.js',
    'src/bridge.preload.js',
    'src/page.js',
  ]
  expect(report).toMatchObject({
    main: 'replaced main',
    second: 'replaced second, packaged shared',
    imported: 'replaced second, packaged shared',
    table: 'replaced table',
    job: 'replaced job, replaced second, packaged shared',
    bridge: 'replaced bridge',
    page: 'replaced page',
    otherPage: PACKAGED.otherPage,
    status: { enabled: true, id: 'fix-1', files: targets },
  })
  const message = `enabled id=fix-1 files=${targets.join(',')}`
  expect(log).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z level=/)
  expect(log?.slice(25)).toBe(`level=info ${message}\n`)
  expect(output).toContain(`[js-override] ${message}\n`)
  if (process.platform !== 'win32') expect(fs.statSync(logFile()).mode & 0o777).toBe(0o600)
  expect(fs.readdirSync(temporary)).toEqual([])
})

test.each<[reason: string, level: string, args: () => string[], prepare?: () => void]>([
  [
    '覆盖参数不能重复',
    'error',
    () => [`--orvo-js-override=${folder}`, '--orvo-js-override', folder],
  ],
  ['覆盖参数不能为空', 'error', () => ['--orvo-js-override=']],
  ['覆盖参数不能为空', 'error', () => ['--other', '--orvo-js-override']],
  [
    'trusted_build_env_not_test',
    'warn',
    () => ['--orvo-js-override=/missing'],
    () => packageAs('prod'),
  ],
  [
    'SHA-256 不匹配: 1.js',
    'warn',
    () => ['--orvo-js-override', folder],
    () => writeAll(folder, { '1.js': '' }),
  ],
  [
    `Unexpected token 'x', "x y" is not valid JSON`,
    'warn',
    () => ['--orvo-js-override', folder],
    () => writeAll(folder, { 'orvodesk.override.json': 'x\ny' }),
  ],
  [
    'ENOENT: no such file or directory, mkdtemp',
    'warn',
    () => ['--orvo-js-override', folder],
    () => fs.rmSync(temporary, { recursive: true }),
  ],
])('a refused override leaves the packaged scripts: %s', (reason, level, args, prepare) => {
  prepare?.()
  const { report, log } = startClient(...args())
  expect(report).toMatchObject(PACKAGED)
  expect(report.status).toBeUndefined()
  expect(log?.trimEnd().split('\n')).toHaveLength(1)
  expect(log).toContain(` level=${level} rejected reason=${reason}`)
})

test('a log that can not be written changes nothing', () => {
  fs.writeFileSync(path.join(home, '.orvodesk'), '')
  expect(startClient('--orvo-js-override', folder).report.main).toBe('replaced main')
})

function startClient(...args: string[]) {
  // Deeper than the program, so that a relative folder names another place from each of the two.
  const workingFolder = path.join(base, ...process.execPath.split(path.sep).map(() => 'deep'))
  fs.mkdirSync(workingFolder, { recursive: true })
  const run = spawnSync(
    process.execPath,
    ['--require', path.join(appRoot, 'as-client.js'), appRoot, ...args],
    {
      cwd: workingFolder,
      encoding: 'utf8',
      env: { HOME: home, USERPROFILE: home, TMPDIR: temporary, TEMP: temporary },
    },
  )
  const report = run.stdout.split('\n').find(line => line.startsWith('{'))
  if (!report) throw new Error(`the client reported nothing: ${run.stdout}${run.stderr}`)
  return {
    report: JSON.parse(report),
    output: run.stdout,
    log: fs.existsSync(logFile()) ? fs.readFileSync(logFile(), 'utf8') : undefined,
  }
}

function logFile() {
  return path.join(home, '.orvodesk', 'logs', 'js-override.log')
}

function packageAs(buildEnv: string) {
  writeAll(appRoot, {
    'package.json': JSON.stringify({ version: '3.35.0', buildEnv, type: 'commonjs' }),
  })
}

function writeOverride(replacements: Record<string, string>) {
  const files = Object.entries(replacements).map(([target, content], index) => {
    const source = `${index}${path.extname(target)}`
    writeAll(folder, { [source]: content })
    const kind = target.includes('preload')
      ? 'preload'
      : target.includes('page')
        ? 'renderer'
        : 'main'
    return { kind, target, source, sha256: createHash('sha256').update(content).digest('hex') }
  })
  const manifest = {
    schemaVersion: 1,
    id: 'fix-1',
    description: 'a fix',
    desktopVersion: { min: '3.35.0', max: '3.35.0' },
    files,
  }
  writeAll(folder, { 'orvodesk.override.json': JSON.stringify(manifest) })
}

function writeAll(root: string, contents: Record<string, string>) {
  for (const [name, content] of Object.entries(contents)) {
    fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true })
    fs.writeFileSync(path.join(root, name), content)
  }
}

function compileEntry(outDir: string) {
  const config = path.join(base, 'tsconfig.json')
  fs.writeFileSync(
    config,
    JSON.stringify({
      extends: path.resolve(__dirname, 'tsconfig.json'),
      compilerOptions: {
        outDir,
        rootDir: __dirname,
        typeRoots: [path.resolve(__dirname, '../node_modules/@types')],
        incremental: false,
      },
      include: [path.join(__dirname, 'index.ts'), path.join(__dirname, 'src/js-override')],
    }),
  )
  const compiler = path.resolve(__dirname, '../node_modules/typescript/bin/tsc')
  execFileSync(process.execPath, [compiler, '-p', config], { stdio: 'inherit' })
}
