import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, test } from 'vitest'
import brand from '../tokens/brand.tokens.json'
import { designTokens } from '../tokens/design-tokens'
import primitive from '../tokens/primitive.tokens.json'
import semantic from '../tokens/semantic.tokens.json'
import { createLdsMuiTheme } from './theme'

const sheet = fs.readFileSync(path.join(__dirname, '..', 'styles', 'tokens.css'), 'utf8')
/** The variables of each rule block with their values, in order. */
const [light, dark] = sheet
  .split('}')
  .map(block =>
    [...block.matchAll(/(--lds-[\w-]+):\s*([^;]+);/g)].map(
      ([, name, value]) => [name!, value!.replace(/\s+/g, ' ')] as const,
    ),
  )

test('both blocks of the stylesheet declare every token, in the order of the table', () => {
  const names = ['--lds-version', ...Object.values(designTokens).map(({ cssVar }) => cssVar)]
  expect(names).toHaveLength(424)
  expect(light!.map(([name]) => name)).toEqual(names)
  expect(dark!.map(([name]) => name)).toEqual(names)
})

test('a reference inside the stylesheet names a token', () => {
  const names = new Set(light!.map(([name]) => name))
  const references = [...sheet.matchAll(/var\((--lds-[\w-]+)/g)].map(([, name]) => name!)
  expect(references.filter(name => !names.has(name))).toEqual([])
})

test('the theme is built from the values that the stylesheet declares', () => {
  const values = [new Map(light), new Map(dark)]
  for (const { id, lightValue, darkValue } of [primitive, semantic, brand].flatMap(
    ({ tokens }) => tokens as { id: string; lightValue: string; darkValue: string }[],
  )) {
    const { cssVar } = designTokens[id as keyof typeof designTokens]
    expect(values.map(map => map.get(cssVar))).toEqual([lightValue, darkValue])
  }
})

describe('the theme of the component library', () => {
  const cases = {
    light: {
      contrast: 'rgb(255, 255, 255)',
      text: 'rgba(0, 0, 0, 0.9)',
      divider: 'rgba(0, 0, 0, 0.08)',
      error: 'hsl(0, 72%, 52%)',
    },
    dark: {
      contrast: 'rgb(25, 25, 25)',
      text: 'rgba(255, 255, 255, 0.9)',
      divider: 'rgba(255, 255, 255, 0.1)',
      error: 'hsl(0, 80%, 62%)',
    },
  } as const
  test.each(['light', 'dark'] as const)('%s', mode => {
    const { palette, shape, spacing, typography } = createLdsMuiTheme(mode)
    expect({
      contrast: palette.primary.contrastText,
      text: palette.text.primary,
      divider: palette.divider,
      error: palette.error.main,
    }).toEqual(cases[mode])
    expect([palette.mode, shape.borderRadius, spacing(2)]).toEqual([mode, 16, '8px'])
    expect([typography.fontFamily, typography.fontSize]).toEqual(['var(--lds-font-family-ui)', 14])
  })
})
