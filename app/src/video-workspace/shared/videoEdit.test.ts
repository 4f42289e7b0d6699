import { expect, it } from 'vitest'
import {
  parseVideoAnnotation,
  parseVideoContents,
  parseVideoDesignPatch,
  parseVideoMove,
  parseVideoPatch,
  parseVideoSourceInstance,
  parseVideoTarget,
  parseVideoWriteTarget,
  videoSourceInstanceKey,
} from './videoEdit'
import { localVideoMove, parseVideoMoveBasis } from './videoMoveGeometry'

const A = `n${'a'.repeat(24)}`
const B = `n${'b'.repeat(24)}`
const target = { path: [0, 9999], tag: 'tspan', signature: 'tspan|||#', label: '' }
const write = { sceneId: 'intro', frame: 36000, sourceId: A }
const instance = { path: [{ sourceId: B, key: '' }, { sourceId: A }] }
const note = { sessionId: 's', revision: '', sceneId: 'intro', frame: 0, note: '改大' }
const region = { x: 0.6, y: 0, width: 0.4, height: 1 }

const bytes = (length: number) => {
  const path = Array.from({ length: 16 }, () => ({ sourceId: A, key: 'k'.repeat(460) }))
  path[0]!.key = ''
  path[0]!.key = 'k'.repeat(length - JSON.stringify({ path }).length)
  return { path }
}

type Parser = (value: unknown) => unknown

it('accepts valid records in their canonical form', () => {
  const cases: [Parser, value: unknown, result?: unknown][] = [
    [parseVideoTarget, { ...target, extra: 1 }, target],
    [parseVideoTarget, { ...target, path: Array(64).fill(0) }],
    [parseVideoSourceInstance, instance],
    [parseVideoSourceInstance, bytes(8192)],
    [parseVideoWriteTarget, { ...write, instance, extra: 1 }, { ...write, instance }],
    [parseVideoWriteTarget, { ...write, elementId: 'title' }],
    [parseVideoWriteTarget, { ...write, elementId: undefined }, write],
    [parseVideoMove, { ...write, target, dx: 8192, dy: -0.5, renderedTranslate: { x: 1, y: 2 } }],
    [parseVideoPatch, { x: 1, fontSize: 6, color: '#FFAA00' }],
    [parseVideoDesignPatch, { opacity: 0, fontSize: 500, text: '' }],
    [parseVideoAnnotation, { ...note, region, includeScreenshot: true, kind: 'instruction' }],
    [
      parseVideoAnnotation,
      { ...note, media: { kind: 'image', path: 'a.png', sourceTimeSeconds: 1 } },
      { ...note, media: { kind: 'image', path: 'a.png' } },
    ],
    [parseVideoContents, []],
    [parseVideoContents, Array(10_000).fill({ target, kind: 'text', text: '', label: '' })],
  ]
  for (const [parse, value, result = value] of cases) expect(parse(value)).toEqual(result)
})

it('refuses every other with its own message', () => {
  const cases: [Parser, message: string, ...values: unknown[]][] = [
    [
      parseVideoTarget,
      '视频画面目标无效',
      { ...target, path: Array(65).fill(0) },
      { ...target, path: [10_000] },
      { ...target, path: [1.5] },
      { ...target, path: Array(2) },
      { ...target, tag: 'Div' },
      { ...target, signature: '' },
      null,
    ],
    [
      parseVideoSourceInstance,
      '视频实例标识无效，请重新选择',
      { ...instance, extra: 1 },
      { path: [{ sourceId: A, name: 'a' }] },
      { path: [{ sourceId: A, key: null }] },
      bytes(8193),
    ],
    [
      parseVideoWriteTarget,
      '无法确定视频源码目标或帧，请重新选择或使用批注',
      { sceneId: 'a', frame: 0 },
      { ...write, frame: 36_001 },
      { ...write, localDurationFrames: 0 },
      { ...write, elementId: null },
    ],
    [parseVideoWriteTarget, '视频实例标识无效，请重新选择', { ...write, instance: null }],
    [
      parseVideoWriteTarget,
      '视频实例与源码目标不匹配',
      { ...write, instance, elementId: 'a' },
      { ...write, instance, sourceId: B },
    ],
    [
      parseVideoMove,
      '视频移动参数无效',
      { target, dx: 0, dy: 0 },
      { ...write, target, dx: 8192.5, dy: 0 },
      { ...write, target, dx: 0, dy: 0, renderedTranslate: null },
    ],
    [parseVideoMove, '视频画面目标无效', { ...write, dx: 0, dy: 0 }],
    [parseVideoPatch, '视频属性无效', {}, { margin: 1 }, []],
    [parseVideoPatch, '视频字号无效', { fontSize: 5.9 }],
    [parseVideoPatch, '视频颜色无效，请使用六位十六进制颜色', { color: '#FA0' }],
    [parseVideoDesignPatch, '视频设计属性无效', {}, { x: 1 }, { color: undefined }],
    [parseVideoDesignPatch, '视频不透明度无效', { opacity: 2 }],
    [parseVideoDesignPatch, '视频文字属性无效：width', { width: 1 }],
    [parseVideoAnnotation, '视频批注无效', { ...note, note: ' \n' }],
    [
      parseVideoAnnotation,
      '旧设计迁移请求无效',
      { ...note, legacyMigration: true, sourceId: A },
      { ...note, legacyMigration: 1 },
    ],
    [
      parseVideoAnnotation,
      '视频替换文字无效',
      { ...note, kind: 'replace-text', before: 'a', replacement: 'a' },
    ],
    [parseVideoAnnotation, '视频替换文字类型无效', { ...note, kind: 'instruction', before: 'a' }],
    [parseVideoAnnotation, '批注实例与源码目标不匹配，请重新选择', { ...note, instance }],
    [
      parseVideoAnnotation,
      '批注素材无效，请重新选择',
      { ...note, media: { kind: 'video', path: 'a.mp4' } },
      { ...note, media: { kind: 'image' } },
    ],
    [
      parseVideoAnnotation,
      '视频选中上下文无效',
      { ...note, selection: { text: '', tag: 'p', styles: { margin: '0' } } },
    ],
    [parseVideoAnnotation, '视频批注区域无效', { ...note, region: { ...region, width: 0.402 } }],
    [
      parseVideoAnnotation,
      '视频截图请求无效，请先框选截图区域',
      { ...note, includeScreenshot: true },
      { ...note, includeScreenshot: true, region: { ...region, width: 0 } },
    ],
    [parseVideoContents, '视频内容清单无效', {}, Array(10_001).fill(null)],
    [parseVideoContents, '视频内容目标无效', [{ target, kind: 'image', text: '', label: '' }]],
  ]
  for (const [parse, message, ...values] of cases)
    for (const value of values)
      expect(() => parse(value), JSON.stringify(value)?.slice(0, 200)).toThrow(new Error(message))
})

it('gives different instances different keys', () => {
  const paths = [
    [{ sourceId: A }],
    [{ sourceId: A, key: '' }],
    [{ sourceId: A, key: A }],
    [{ sourceId: A }, { sourceId: A }],
  ]
  expect(new Set(paths.map(path => videoSourceInstanceKey({ path }))).size).toBe(4)
  expect(videoSourceInstanceKey({ path: [{ key: '1', sourceId: A }] })).toBe(
    videoSourceInstanceKey({ path: [{ sourceId: A, key: '1' }] }),
  )
})

it('maps a move through a basis, and has none for a flattened node', () => {
  // A parent turned by 90 degrees and doubled: right on the canvas is half as far up in it.
  const basis = parseVideoMoveBasis([0, -0.5, 0.5, 0])!
  expect(localVideoMove(basis, 10, 4)).toEqual({ dx: 2, dy: -5 })
  for (const value of [[0, 0, 0, 0], [1, 0, 0], [Number.NaN, 0, 0, 1], null])
    expect(parseVideoMoveBasis(value)).toBeUndefined()
})
