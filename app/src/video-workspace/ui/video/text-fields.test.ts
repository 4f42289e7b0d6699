import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { VideoDesignPatch, VideoWriteCapabilities } from '../../shared/videoEdit'
import { VIDEO_TEXT_PRESETS, VIDEO_TYPOGRAPHY_KEYS } from '../../shared/videoTypography'
import type { VideoHost } from './host'
import type { Selection } from './state'
import { createTextDraft } from './text-controls'
import { createWorkspace } from './workspace'

type PreviewMessage = { type: string; [field: string]: unknown }

const URL = 'orvo-video://p/index.html'
const REGION = { x: 0.1, y: 0.1, width: 0.2, height: 0.2 }
const EVERY_KEY = Object.fromEntries(VIDEO_TYPOGRAPHY_KEYS.map(key => [key, true]))
/**
 * Everything is writable unless a test overrides a typography key. The draft lets the entries in
 * fields win, so an override of fontSize or color here would have no effect.
 */
const capabilities = (typography = {}) => ({
  revision: '',
  fields: { text: true, fontSize: true, color: true, opacity: true, move: true },
  typography: { ...EVERY_KEY, ...typography } as VideoWriteCapabilities['typography'],
})

beforeEach(() => {
  // With no stored value, no older draft can mix into a test.
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
})
afterEach(() => vi.unstubAllGlobals())

/** A text that is selected, with its editor. */
function open(initial: VideoDesignPatch, more: Partial<Selection> = {}) {
  const workspace = createWorkspace({ sessionId: 'task', host: {} as VideoHost })
  const sent: PreviewMessage[] = []
  // Collects what the workspace posts to the frame, in order, in place of a real window.
  const contentWindow = { postMessage: (message: PreviewMessage) => void sent.push(message) }
  Object.assign(workspace.elements.frame, { current: { contentWindow } })
  const scene = { id: 'one', name: '一', durationFrames: 60, elements: [] }
  const project = { version: 2 as const, width: 1000, height: 500, fps: 30, scenes: [scene] }
  workspace.set({
    url: URL,
    state: { revision: '1', project, canUndo: false, canRedo: false },
    taskEditable: true,
    selection: {
      ...{ draftId: 'heading', isText: true, region: REGION, wholeRegion: REGION, note: '' },
      target: { path: [0], tag: 'h1', signature: 'h1||你好', label: '你好' },
      writeTarget: { sceneId: 'one', frame: 0, sourceId: `n${'1'.repeat(24)}` },
      writeCapabilities: capabilities(),
      initial: { text: '你好', fontSize: 48, color: '#FFFFFF', opacity: 1, ...initial },
      ...more,
    },
  })
  return {
    draft: createTextDraft(workspace),
    // Undefined when the text has no record, which is how the tests see that no change is left.
    patch: () => workspace.openText()?.localEdit.patch,
    // The suffix also matches the message that clears the preview. That one has no patch, so a
    // cleared picture reads as undefined and not as the patch before it.
    drawn: () => sent.findLast(({ type }) => type.endsWith('design-preview'))?.patch,
  }
}

test('the record holds changes alone, and each is one step', () => {
  const { draft, patch, drawn } = open({})
  draft.change('text', '再见')
  draft.change('fontSize', '60')
  // The same value again adds no step, which the count of undos below relies on.
  draft.change('fontSize', '60')
  expect(patch()).toEqual({ text: '再见', fontSize: 60 })
  // Back at the project's text, the key leaves the record, but this still counts as a step.
  draft.change('text', '你好')
  expect(patch()).toEqual({ fontSize: 60 })
  // An empty entry is not a number. It stays in its field with a message, while the record keeps
  // 60 and other fields can still change.
  draft.change('fontSize', '')
  expect([draft.message(), draft.shown('fontSize')]).toEqual(['视频字号无效', ''])
  draft.change('opacity', '0.5')
  expect([patch(), draft.isValid()]).toEqual([{ fontSize: 60, opacity: 0.5 }, false])
  // Takes back the opacity. A step also clears the typed entries, so the invalid size is gone and
  // the draft is valid again.
  expect(draft.step('undo')).toBe(true)
  expect(draft.isValid()).toBe(true)
  draft.step('undo')
  expect(drawn()).toEqual({ text: '再见', fontSize: 60 })
  // Two steps are left, the size and the first text, so the third undo finds nothing.
  expect([draft.step('undo'), draft.step('undo'), draft.step('undo')]).toEqual([true, true, false])
  draft.step('redo')
  expect(patch()).toEqual({ text: '再见' })
})

test('an effect that is turned off comes back as it was', () => {
  const { draft, patch } = open({ textShadow: 'none' })
  draft.toggleEffect('描边', true)
  // 0.04 * 48 = 1.92. The black outline colour equals the default and is left out.
  expect(patch()).toEqual({ WebkitTextStrokeWidth: 1.92, paintOrder: 'stroke fill' })
  draft.changeStrokeColor('#ff0000')
  draft.toggleEffect('描边', false)
  // Width 0 equals the default of a text without an outline, and the red colour is dropped with
  // its group, so nothing remains to record.
  expect(patch()).toBeUndefined()
  draft.toggleEffect('描边', true)
  expect(patch()).toEqual({
    WebkitTextStrokeWidth: 1.92,
    WebkitTextStrokeColor: '#ff0000',
    paintOrder: 'stroke fill',
  })
  // Clears the remembered red outline as well as the record, so the patch below holds the shadow
  // alone.
  draft.reset(['WebkitTextStrokeWidth', 'WebkitTextStrokeColor', 'paintOrder'])
  draft.toggleEffect('投影', true)
  expect(patch()).toEqual({ textShadow: '2px 2px 4px #00000066' })
})

test('a preset is applied whole, or not at all', () => {
  const [, stroke, , , , onBlack] = VIDEO_TEXT_PRESETS
  const { draft, patch } = open({})
  draft.applyPreset(stroke!)
  // 0.08 * 48 = 3.84. The preset's white matches the project's #FFFFFF, as colours are compared
  // without regard to case, so no colour is recorded.
  expect(patch()).toEqual({ WebkitTextStrokeWidth: 3.84, paintOrder: 'stroke fill' })
  expect(draft.presetOf(stroke!).isSelected).toBe(true)
  draft.applyPreset(onBlack!)
  // 0.16 * 48 = 7.68. The outline of the first preset is gone because a preset replaces the keys
  // of all effects.
  expect(patch()).toEqual({ backgroundColor: '#000000', borderRadius: 7.68 })
  // The radius would have to change but is locked, so not even the background is applied.
  const fixed = open({}, { writeCapabilities: capabilities({ borderRadius: false }) })
  fixed.draft.applyPreset(onBlack!)
  expect(fixed.patch()).toBeUndefined()
  expect(fixed.draft.presetOf(onBlack!).blocked).toEqual(['圆角半径'])
})

test.each([
  '#000000',
  undefined, // a gradient
])('an outline in the former colour of its text is drawn in it: %s', color => {
  const { draft, patch, drawn } = open({ color, WebkitTextStrokeColor: '#000000' })
  draft.change('WebkitTextStrokeWidth', 2)
  // While the text keeps its colour, the preview is the record as it stands.
  expect(drawn()).toEqual({ WebkitTextStrokeWidth: 2 })
  draft.applyPreset(VIDEO_TEXT_PRESETS[1]!)
  // Black is the project's own outline colour, so the record leaves it out. The preview adds it
  // once the text turns white, and only the posted patch carries it.
  expect(patch()).not.toHaveProperty('WebkitTextStrokeColor')
  expect(drawn()).toMatchObject({ color: '#ffffff', WebkitTextStrokeColor: '#000000' })
})

test('the place follows what the user asks for, also under scaled parents and off the canvas', () => {
  const { draft, patch } = open(
    { translate: '10px 0px' },
    {
      wholeRegion: { x: -0.1, y: 0.4, width: 0.4, height: 0.2 },
      moveBasis: [0.5, 0, 0, 0.5], // the parents are scaled by two
      renderedTranslate: { x: 10, y: 0 },
    },
  )
  draft.alignToCanvas('x', 0)
  // The left edge is at -0.1 * 1000 = -100. Moving it to 0 takes 100 canvas pixels, or 50 under
  // the scaled parents, added to the 10 already there.
  expect(patch()?.translate).toBe('60px 0px')
  // 0 is the centre and 100 is just off the canvas, (1000 + 400) / 2 = 700 pixels away. The text's
  // centre is now at 200, so -300 / 700 gives -42.86 percent.
  expect(draft.position()?.x).toBeCloseTo(-42.86, 1)
  draft.changePosition('x', '0')
  // Centred, the left edge is at 300, which is 400 from its start: 10 + 400 * 0.5 = 210.
  expect(patch()?.translate).toBe('210px 0px')
  expect(draft.position()).toEqual({ x: expect.closeTo(0), y: expect.closeTo(0) })
  draft.changePosition('x', '150')
  expect(draft.message()).toBe('位移 X须为 -100 至 100 的数值')
})

test('line heights are multipliers, pixels, or automatic', () => {
  const { draft, patch } = open({ lineHeight: 1.5 })
  // 1.5 * 48 = 72. The multiplier stays in force when the size changes, so 60 gives 90 below.
  expect(draft.lineHeightPixels()).toBe(72)
  draft.change('fontSize', '60')
  expect(draft.lineHeightPixels()).toBe(90)
  draft.changeLineHeight('2600')
  expect(draft.message()).toBe('行高请输入 0.1 至 2500 px')
  // Drops the rejected entry, and the next one is stored in pixels, no longer as a multiplier.
  draft.cancelLineHeight()
  draft.changeLineHeight('30')
  expect([patch()?.lineHeight, draft.lineHeightPixels()]).toEqual(['30px', 30])
  draft.composite({ lineHeight: 'normal' }, true)
  expect(draft.isAutoLineHeight()).toBe(true)
})
