import { expect, test, vi } from 'vitest'
import type { VideoDesignPatch } from '../../shared/videoEdit'
import { VIDEO_TEXT_PRESETS, VIDEO_TYPOGRAPHY_KEYS } from '../../shared/videoTypography'
import { createTextDraft, type TextDraftOptions } from './text-draft'

const ALL = Object.fromEntries(VIDEO_TYPOGRAPHY_KEYS.map(key => [key, true]))

function open(initial: VideoDesignPatch, more: Partial<TextDraftOptions> = {}) {
  const onPreview = vi.fn()
  const draft = createTextDraft({
    initial: { text: '你好', fontSize: 48, color: '#FFFFFF', opacity: 1, ...initial },
    persistDraft: false,
    capabilities: { text: true, fontSize: true, color: true, opacity: true, move: true },
    typographyCapabilities: ALL,
    onPreview,
    onHistoryChange: () => {},
    ...more,
  })
  return { draft, onPreview, now: () => draft.store.now }
}

test('a draft holds changes alone, and each is one step', () => {
  const { draft, now, onPreview } = open({})
  draft.change('text', '再见')
  draft.change('fontSize', '60')
  draft.change('fontSize', '60')
  expect(now().draft).toEqual({ text: '再见', fontSize: 60 })
  draft.change('text', '你好')
  expect(now().draft).toEqual({ fontSize: 60 })
  draft.change('fontSize', '')
  expect(draft.message()).toBe('视频字号无效')
  expect([now().draft, draft.shown('fontSize')]).toEqual([{ fontSize: 60 }, ''])
  expect(draft.undo()).toBe(true)
  expect(onPreview).toHaveBeenLastCalledWith({ text: '再见', fontSize: 60 })
  expect([draft.undo(), draft.undo(), draft.undo()]).toEqual([true, true, false])
  expect(draft.isValid()).toBe(true)
})

test('an effect that is turned off comes back as it was', () => {
  const { draft, now } = open({ textShadow: 'none' })
  draft.toggleEffect('描边', true)
  expect(now().draft).toEqual({ WebkitTextStrokeWidth: 1.92, paintOrder: 'stroke fill' })
  draft.changeStrokeColor('#ff0000')
  draft.toggleEffect('描边', false)
  expect(now().draft).toEqual({})
  draft.toggleEffect('描边', true)
  expect(now().draft).toEqual({
    WebkitTextStrokeWidth: 1.92,
    WebkitTextStrokeColor: '#ff0000',
    paintOrder: 'stroke fill',
  })
  draft.reset(['WebkitTextStrokeWidth', 'WebkitTextStrokeColor', 'paintOrder'])
  draft.toggleEffect('投影', true)
  expect(now().draft).toEqual({ textShadow: '2px 2px 4px #00000066' })
})

test('a preset is applied whole, or not at all', () => {
  const [, stroke, , , , onBlack] = VIDEO_TEXT_PRESETS
  const { draft, now } = open({})
  draft.applyPreset(stroke!)
  expect(now().draft).toEqual({ WebkitTextStrokeWidth: 3.84, paintOrder: 'stroke fill' })
  expect(draft.presetOf(stroke!).isSelected).toBe(true)
  draft.applyPreset(onBlack!)
  expect(now().draft).toEqual({ backgroundColor: '#000000', borderRadius: 7.68 })
  const fixed = open({}, { typographyCapabilities: { ...ALL, borderRadius: false } })
  fixed.draft.applyPreset(onBlack!)
  expect(fixed.now().draft).toEqual({})
  expect(fixed.draft.presetOf(onBlack!).blocked).toEqual(['圆角半径'])
})

test('the place follows what the user asks for, also under scaled parents and off the canvas', () => {
  const geometry = {
    region: { x: -0.1, y: 0.4, width: 0.4, height: 0.2 },
    width: 1000,
    height: 500,
    basis: [0.5, 0, 0, 0.5] as const, // the parents are scaled by two
    translation: { x: 10, y: 0 },
  }
  const { draft, now } = open({ translate: '10px 0px' }, { geometry })
  draft.alignToCanvas('x', 0)
  expect(now().draft.translate).toBe('60px 0px')
  expect(draft.position(geometry).x).toBeCloseTo(-42.86, 1)
  draft.changePosition('x', '0')
  expect(now().draft.translate).toBe('210px 0px')
  expect(draft.position(geometry)).toEqual({ x: expect.closeTo(0), y: expect.closeTo(0) })
  draft.changePosition('x', '150')
  expect(draft.message()).toBe('位移 X须为 -100 至 100 的数值')
})

test('line heights are multipliers, pixels, or automatic', () => {
  const { draft, now } = open({ lineHeight: 1.5 })
  expect(draft.lineHeightPixels()).toBe(72)
  draft.change('fontSize', '60')
  expect(draft.lineHeightPixels()).toBe(90)
  draft.changeLineHeight('2600')
  expect(draft.message()).toBe('行高请输入 0.1 至 2500 px')
  draft.cancelLineHeight()
  draft.changeLineHeight('30')
  expect([now().draft.lineHeight, draft.lineHeightPixels()]).toEqual(['30px', 30])
  draft.composite({ lineHeight: 'normal' }, true)
  expect(draft.isAutoLineHeight()).toBe(true)
})
