/*
 * Pins the contract of the video text styles from both sides. Literal tables drive the strict
 * parser, which throws on a bad value, and the lenient reader of computed styles, which drops it.
 * The remaining cases check the CSS output and the palette. The cases share no changing state, so
 * their order is free.
 */
import { expect, it } from 'vitest'
import {
  parseVideoTypography,
  VIDEO_TEXT_PALETTE,
  VIDEO_TYPOGRAPHY_SAMPLE,
  videoObservedTypography,
  videoTypographyCss,
} from './videoTypography'

const accepted: [key: string, ...values: unknown[]][] = [
  ['lineHeight', 1.2, 'normal', '24px', '0.1px'],
  ['fontWeight', '700', 'bold'],
  ['fontFamily', '"PingFang SC", sans-serif', '思源黑体', 'a'.repeat(160)],
  ['backgroundColor', '#00000080', '#ABCDEF'],
  ['textShadow', '2px 2px 4px #000000', '-100px 0.5px 0px #00000080', 'none'],
  ['rotate', '360deg', '-0.5deg'],
  ['translate', '-8192px 8192px'],
]
/**
 * Many values lie just past a limit or have the wrong type, such as the number 700 for a weight.
 * The shadow with 90 zeros has a blur of 1, which is in range, so only its length of 110
 * characters, above 100, refuses it.
 */
const refused: typeof accepted = [
  ['lineHeight', 0.4, '2501px', '24.px', '-2px', '1.2', Number.NaN],
  ['fontWeight', 'Bold', '1000', 700],
  ['fontFamily', 'a\nb', 'a;b', 'a'.repeat(161), ''],
  ['WebkitTextStrokeColor', '#00000080', 'red'],
  [
    'textShadow',
    '2px 2px -4px #000000',
    '101px 0px 0px #000000',
    '1px 1px 1px #000000, 1px 1px 1px #000000',
  ],
  ['textShadow', `1px 1px 1.${'0'.repeat(90)}px #000000`],
  ['rotate', '361deg', '1e2deg', '.5deg', '+5deg'],
  ['translate', '8193px 0px', '0px', '0px  0px'],
  ['letterSpacing', '0', Number.POSITIVE_INFINITY],
  ['whiteSpace', 'pre', undefined, null],
]

it('accepts each style in its own form and range only', () => {
  // `color` is no key of the sample, so it is dropped without an error, even with a bad value.
  expect(parseVideoTypography({ color: 'red', ...VIDEO_TYPOGRAPHY_SAMPLE })).toEqual(
    VIDEO_TYPOGRAPHY_SAMPLE,
  )
  for (const [key, ...values] of accepted)
    for (const value of values)
      expect(parseVideoTypography({ [key]: value })).toEqual({ [key]: value })
  for (const [key, ...values] of refused)
    for (const value of values)
      expect(() => parseVideoTypography({ [key]: value }), `${key} ${value}`).toThrow(
        `视频文字属性无效：${key}`,
      )
  // Both values are invalid. The error follows the sample's key order, not the input's, so it
  // names the font.
  expect(() => parseVideoTypography({ width: 1, fontFamily: '' })).toThrow('fontFamily')
})

it('reads what a browser computes, and leaves out what has no form here', () => {
  // An undefined value means that the key must be absent. Half-transparent black becomes
  // #00000080, as 0.5 × 255 rounds to 128, and a stroke colour takes only six digits.
  const computed: [key: string, style: string, value: unknown][] = [
    ['fontWeight', '700', 'bold'],
    ['fontWeight', '500', 'normal'],
    ['letterSpacing', 'normal', 0],
    ['letterSpacing', '1.5px', 1.5],
    ['width', 'auto', undefined],
    ['backgroundColor', 'rgba(0, 0, 0, 0)', '#00000000'],
    ['backgroundColor', 'rgb(255, 0, 0)', '#ff0000'],
    ['backgroundColor', 'rgb(255 0 0)', undefined],
    ['backgroundColor', 'rgb(256, 0, 0)', undefined],
    ['WebkitTextStrokeColor', 'rgba(0, 0, 0, 0.5)', undefined],
    ['textShadow', 'rgb(0, 0, 0) 2px 2px 4px', '2px 2px 4px #000000'],
    ['paintOrder', 'stroke', 'stroke fill'],
    ['rotate', 'none', '0deg'],
    ['rotate', '0.5turn', undefined],
    ['translate', 'none', '0px 0px'],
    ['translate', '10px', undefined],
    ['textAlign', 'start', undefined],
  ]
  for (const [key, style, value] of computed)
    expect(videoObservedTypography({ [key]: style }), `${key}: ${style}`).toEqual(
      value === undefined ? {} : { [key]: value },
    )
})

it('writes CSS with units where the inline style has them', () => {
  // A numeric line height is a multiple, so it gets no unit.
  expect(
    videoTypographyCss({
      lineHeight: 1.2,
      letterSpacing: 2,
      WebkitTextStrokeWidth: 3,
      rotate: '5deg',
    }),
  ).toEqual({
    'letter-spacing': '2px',
    'line-height': '1.2',
    '-webkit-text-stroke-width': '3px',
    rotate: '5deg',
  })
})

it('offers fifty different colours', () => {
  expect(new Set(VIDEO_TEXT_PALETTE).size).toBe(50)
})
