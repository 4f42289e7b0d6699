import { createHash } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { readAndValidateManifest, validateOverrideDirectory } from './manifest'

const MIB = 1024 * 1024
const SCRIPT = 'exports.replaced = true'

/** Windows lets only administrators make symbolic links. */
const withLinks = test.skipIf(process.platform === 'win32')

let appRoot: string
let folder: string
beforeEach(() => {
  const base = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'override-manifest-')))
  appRoot = path.join(base, 'app')
  folder = path.join(base, 'override')
  for (const file of ['index.js', 'main.js', 'Main.js', 'src/page/page.js', 'src/icon.png']) {
    write(path.join(appRoot, file), '')
  }
  write(path.join(folder, 'js/new.js'), SCRIPT)
  return () => {
    vi.restoreAllMocks()
    fs.rmSync(base, { recursive: true })
  }
})

withLinks('accepts a manifest and gives back its normalised form with the checked bytes', () => {
  fs.symlinkSync(path.dirname(folder), path.join(appRoot, 'linked'))
  const override = check(
    {
      description: ' a fix ',
      sourceKilnBuildId: 1019239,
      files: [
        entry({ target: 'src\\page\\page.js', source: 'js\\new.js', kind: 'renderer' }),
        entry({ target: 'main.js', sha256: sha256(SCRIPT).toUpperCase() }),
        entry({ target: 'Main.js' }),
      ],
    },
    { overrideDirectory: path.join(appRoot, 'linked', 'override'), kilnBuildId: ' 1019239 ' },
  )
  expect(override).toMatchObject({ id: 'fix-1', description: 'a fix', root: folder })
  expect(override.files.map(file => file.target)).toEqual([
    'src/page/page.js',
    'main.js',
    'Main.js',
  ])
  expect(override.files[0]).toEqual({
    kind: 'renderer',
    target: 'src/page/page.js',
    source: 'js/new.js',
    targetPath: path.join(appRoot, 'src/page/page.js'),
    sourcePath: path.join(folder, 'js/new.js'),
    sha256: sha256(SCRIPT),
    content: Buffer.from(SCRIPT),
  })
})

const files = (...changes: object[]) => ({ files: changes.map(entry) })
const range = (min: unknown, max: unknown) => ({ desktopVersion: { min, max } })

test.each<[message: string, change: object]>([
  ['仅支持 schemaVersion=1', { schemaVersion: '1', id: '' }],
  ['覆盖包 id 格式无效', { id: '-fix', description: '' }],
  ['覆盖包 id 格式无效', { id: 'x'.repeat(65) }],
  ['description 不能为空', { description: ' ', desktopVersion: null }],
  ['desktopVersion 必须包含 min/max', { desktopVersion: ['3.35.0', '3.35.0'] }],
  ['desktopVersion.min 必须是 major.minor.patch', range('3.35', '3.35.0')],
  ['desktopVersion.max 必须是 major.minor.patch', range('3.35.0', 'v3.35.0')],
  ['desktopVersion.min 不能大于 max', range('3.36.0', '3.35.9')],
  ['覆盖包不适用于 Desktop 3.35.0', range('3.4.0', '3.34.99')],
  ['覆盖包不适用于 Desktop 3.35.0', range('3.35.1', '4.0.0')],
  ['覆盖包 sourceKilnBuildId 与当前安装包不匹配', { sourceKilnBuildId: '7x' }],
  ['覆盖包 sourceKilnBuildId 与当前安装包不匹配', { sourceKilnBuildId: '', files: [] }],
  ['files 数量必须为 1-128', { files: [] }],
  ['files 数量必须为 1-128', { files: Array(129).fill(null) }],
  ['files[0] 无效', { files: [null] }],
  ['files[1].kind 无效', files({}, { kind: 'worker', target: '' })],
  ['files[0].target 必须是非空本地相对路径', files({ target: '', source: '' })],
  ['files[0].source 必须是非空本地相对路径', files({ source: 'js/new.js\0' })],
  ['files[0].source 不能是绝对路径或 URL', files({ source: '/js/new.js' })],
  ['files[0].source 不能是绝对路径或 URL', files({ source: 'C:js/new.js' })],
  ['files[0].source 不能是绝对路径或 URL', files({ source: '\\js\\new.js' })],
  ['files[0].source 包含空段或路径穿越', files({ source: 'js/../js/new.js' })],
  ['files[0].source 包含空段或路径穿越', files({ source: 'js\\.\\new.js' })],
  ['files[0].source 包含空段或路径穿越', files({ source: 'js//new.js' })],
  ['重复覆盖目标: main.js', files({}, {})],
  ['禁止覆盖可信引导文件: index.js', files({ target: 'index.js' })],
  ['禁止覆盖可信引导文件: package.json', files({ target: 'package.json' })],
  [
    '禁止覆盖可信引导文件: src/foundation/build-metadata.js',
    files({ target: 'src/foundation/build-metadata.js' }),
  ],
  ['禁止覆盖可信引导文件: src/js-override/x.png', files({ target: 'src/js-override/x.png' })],
  ['仅允许纯 JS/JSON/map 文件: src/icon.png', files({ target: 'src/icon.png' })],
  ['仅允许纯 JS/JSON/map 文件: main.js', files({ source: 'js/new.js.node' })],
  ['仅允许纯 JS/JSON/map 文件: main.js', files({ source: 'js' })],
  ['SHA-256 不匹配: js/new.js', files({ sha256: sha256('other') })],
  ['SHA-256 不匹配: js/new.js', files({ sha256: undefined })],
  ['ENOENT', files({ target: 'missing.js' })],
  ['ENOENT', files({ source: 'missing.js' })],
])('refuses with %s', (message, change) => {
  expect(() => check(change)).toThrow(message)
})

withLinks('refuses links, folders and oversized files in the place of sources and targets', () => {
  fs.symlinkSync(path.join(folder, 'js/new.js'), path.join(folder, 'link.js'))
  fs.symlinkSync(path.join(folder, 'js'), path.join(folder, 'linked'))
  fs.mkdirSync(path.join(folder, 'folder.js'))
  fs.mkdirSync(path.join(appRoot, 'folder.js'))
  const refusal = (change: object) => () => check(files(change))
  expect(refusal({ source: 'link.js' })).toThrow('覆盖文件 不允许符号链接: link.js')
  expect(refusal({ source: 'linked/new.js' })).toThrow('覆盖文件 不允许符号链接: linked/new.js')
  expect(refusal({ source: 'folder.js' })).toThrow('覆盖文件无效或过大: folder.js')
  expect(refusal({ target: 'folder.js' })).toThrow('安装包目标文件不存在: folder.js')
  write(path.join(folder, 'large.js'), Buffer.alloc(8 * MIB + 1))
  expect(refusal({ source: 'large.js' })).toThrow('覆盖文件无效或过大: large.js')
})

test('refuses files of more than 32 MiB together, at the entry that crosses the limit', () => {
  const large = Buffer.alloc(8 * MIB)
  write(path.join(folder, 'large.js'), large)
  write(path.join(folder, 'one.js'), ' ')
  const four = ['main.js', 'second.js', 'src/page/page.js', 'fourth.js'].map(target => ({
    target,
    source: 'large.js',
    sha256: sha256(large),
  }))
  for (const name of ['second.js', 'fourth.js']) write(path.join(appRoot, name), '')
  expect(check(files(...four)).files).toHaveLength(4)
  expect(() => check(files(...four, { target: 'fifth.js', source: 'one.js' }))).toThrow(
    '覆盖文件总大小超过限制',
  )
})

withLinks('refuses a manifest that is a link, too large or no JSON', () => {
  const manifest = path.join(folder, 'orvodesk.override.json')
  const readAgain = () => readAndValidateManifest(options())
  expect(readAgain).toThrow('ENOENT')
  write(manifest, 'null')
  expect(readAgain).toThrow('仅支持 schemaVersion=1')
  write(manifest, '{')
  expect(readAgain).toThrow(SyntaxError)
  write(manifest, ' '.repeat(256 * 1024 + 1))
  expect(readAgain).toThrow('覆盖清单缺失或过大')
  fs.rmSync(manifest)
  fs.symlinkSync(path.join(folder, 'js/new.js'), manifest)
  expect(readAgain).toThrow('清单 不允许符号链接: orvodesk.override.json')
})

test('on Windows the case of a target makes no difference', () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  expect(() => check(files({}, { target: 'Main.js' }))).toThrow('重复覆盖目标: Main.js')
  expect(() => check(files({ target: 'Index.js' }))).toThrow('禁止覆盖可信引导文件: Index.js')
  expect(() => check(files({ target: 'SRC/JS-override/x.js' }))).toThrow(
    '禁止覆盖可信引导文件: SRC/JS-override/x.js',
  )
})

withLinks('accepts only an ordinary local folder', () => {
  const link = path.join(appRoot, 'link')
  fs.symlinkSync(folder, link)
  for (const [directory, message] of [
    ['', '覆盖目录为空'],
    [undefined, '覆盖目录为空'],
    ['file:///tmp', '覆盖目录不能是 URL'],
    ['C:override', '覆盖目录不能是 URL'],
    ['\\\\server\\share', '覆盖目录不能是 UNC/网络路径'],
    ['//server/share', '覆盖目录不能是 UNC/网络路径'],
    [link, '覆盖目录必须是本地普通目录'],
    [path.join(appRoot, 'main.js'), '覆盖目录必须是本地普通目录'],
    ['C:\\missing', 'ENOENT'],
  ]) {
    expect(() => validateOverrideDirectory(directory)).toThrow(message)
  }
})

function check(change: object, otherOptions: object = {}) {
  const manifest = {
    schemaVersion: 1,
    id: 'fix-1',
    description: 'a fix',
    desktopVersion: { min: '3.35.0', max: '3.35.0' },
    files: [entry({})],
    ...change,
  }
  write(path.join(folder, 'orvodesk.override.json'), JSON.stringify(manifest))
  return readAndValidateManifest({ ...options(), ...otherOptions })
}

function options() {
  return { overrideDirectory: folder, appRoot, desktopVersion: '3.35.0' }
}

function entry(change: object) {
  return { kind: 'main', target: 'main.js', source: 'js/new.js', sha256: sha256(SCRIPT), ...change }
}

function sha256(content: string | Uint8Array) {
  return createHash('sha256').update(content).digest('hex')
}

function write(file: string, content: string | Uint8Array) {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, content)
}
