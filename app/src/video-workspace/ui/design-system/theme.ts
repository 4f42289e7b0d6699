/**
 * The component library's theme. It hands the library the design system's values and takes back every look of the
 * library's own, so that the kit's classes win by their place in the page alone.
 */
import { type CSSObject, createTheme, type Theme } from '@mui/material/styles'
import brand from '../tokens/brand.tokens.json'
import { type DesignTokenId, designTokens } from '../tokens/design-tokens'
import primitive from '../tokens/primitive.tokens.json'
import semantic from '../tokens/semantic.tokens.json'

export type LdsMode = 'light' | 'dark'

const RECORDS = [...primitive.tokens, ...semantic.tokens, ...brand.tokens]

export function createLdsMuiTheme(mode: LdsMode): Theme {
  const of = (id: DesignTokenId) => color(id, mode)
  const primary = of('color.action.neutral-primary.background')
  return createTheme({
    palette: {
      mode,
      primary: {
        main: primary,
        light: primary,
        dark: primary,
        contrastText: of('color.action.neutral-primary.foreground'),
      },
      secondary: {
        main: of('color.action.neutral-secondary.background'),
        contrastText: of('color.action.neutral-secondary.foreground'),
      },
      background: { default: of('color.surface.canvas'), paper: of('color.surface.panel') },
      text: {
        primary: of('color.text.primary'),
        secondary: of('color.text.secondary'),
        disabled: of('color.text.disabled'),
      },
      divider: of('color.border.subtle'),
      error: { main: of('brand.lattice.danger') },
      warning: { main: of('brand.lattice.warning') },
      success: { main: of('brand.lattice.success') },
    },
    shape: { borderRadius: number('radius.large') },
    spacing: number('spacing.1'),
    typography: {
      fontFamily: variable('font.family.ui'),
      fontSize: number('font.size.control'),
      button: { textTransform: 'none' },
    },
    components: COMPONENTS,
  })
}

const NEUTRAL_ROOT: CSSObject = {
  display: 'inline-block',
  position: 'static',
  verticalAlign: 'baseline',
  alignItems: 'normal',
  justifyContent: 'normal',
  userSelect: 'auto',
  textAlign: 'center',
}

const CHOICE = {
  styleOverrides: {
    root: {
      display: 'contents',
      padding: 0,
      color: 'inherit',
      '&:hover': { backgroundColor: 'transparent' },
      '&.Mui-disabled': { color: 'inherit' },
    },
  },
}

const COMPONENTS: Theme['components'] = {
  MuiMenuItem: { styleOverrides: { root: { '&.Mui-disabled': { opacity: 1 } } } },
  MuiCheckbox: CHOICE,
  MuiRadio: CHOICE,
  MuiInputBase: {
    defaultProps: { disableInjectingGlobalStyles: true },
    styleOverrides: {
      // The wrapper never becomes a flex or grid item: the native field keeps the kit's rules.
      root: {
        display: 'contents',
        position: 'static',
        padding: 0,
        font: 'inherit',
        lineHeight: 'inherit',
        color: 'inherit',
      },
    },
  },
  MuiFormControl: {
    styleOverrides: { root: { display: 'grid', margin: 0, minWidth: 0, padding: 0, border: 0 } },
  },
  MuiFormLabel: {
    styleOverrides: {
      root: {
        font: 'inherit',
        letterSpacing: 'inherit',
        lineHeight: 'inherit',
        color: 'inherit',
        position: 'static',
        '&.Mui-focused, &.Mui-error, &.Mui-disabled': { color: 'inherit' },
      },
    },
  },
  MuiFormHelperText: {
    styleOverrides: {
      root: {
        margin: 0,
        font: 'inherit',
        letterSpacing: 'inherit',
        lineHeight: 'inherit',
        textAlign: 'inherit',
        color: 'inherit',
        '&.Mui-error': { color: variable('brand.lattice.danger') },
        '&.Mui-disabled': { color: 'inherit' },
      },
    },
  },
  MuiButtonBase: {
    defaultProps: { disableRipple: true },
    styleOverrides: {
      root: {
        ...NEUTRAL_ROOT,
        // Utility classes that set only a border's width draw a visible one.
        borderStyle: 'solid',
        '&.Mui-disabled': { pointerEvents: 'auto' },
        '&.Mui-focusVisible': {
          outline: `${variable('component.focus.outline-width')} solid ${variable('color.focus.ring')}`,
          outlineOffset: variable('component.focus.outline-offset'),
        },
      },
    },
  },
  MuiButton: {
    defaultProps: { disableElevation: true, disableRipple: true, color: 'inherit' },
    styleOverrides: {
      root: {
        ...NEUTRAL_ROOT,
        font: 'inherit',
        letterSpacing: 'inherit',
        textTransform: 'none',
        minWidth: 0,
        padding: 0,
        border: 0,
        borderRadius: 0,
        transition: 'none',
        color: 'inherit',
        boxShadow: 'none',
        '&:hover': { backgroundColor: 'transparent', boxShadow: 'none' },
        '&.Mui-disabled': { color: 'inherit', pointerEvents: 'auto' },
      },
    },
  },
  MuiIconButton: {
    defaultProps: { disableRipple: true, color: 'inherit' },
    styleOverrides: {
      root: {
        ...NEUTRAL_ROOT,
        font: 'inherit',
        padding: 0,
        borderRadius: 0,
        color: 'inherit',
        '&:hover': { backgroundColor: 'transparent' },
        '&.Mui-disabled': { color: 'inherit', pointerEvents: 'auto' },
      },
    },
  },
}

function variable(id: DesignTokenId) {
  return `var(${designTokens[id].cssVar})`
}

function token(id: DesignTokenId) {
  const record = RECORDS.find(record => record.id === id)
  if (!record) throw new Error(`Missing LDS theme token: ${id}`)
  return record
}

const number = (id: DesignTokenId) => Number(token(id).normalizedValue)

const color = (id: DesignTokenId, mode: LdsMode) =>
  withCommas(token(id)[mode === 'dark' ? 'darkValue' : 'lightValue'])

/** The library calculates with colours and knows only the older notation. */
function withCommas(value: string) {
  const [, name, text] = /^(rgb|hsl)a?\((.*)\)$/.exec(value) ?? []
  if (!name || !text) return value
  const parts = text.trim().split(/[\s,/]+/)
  const [alpha] = parts.splice(3, 1)
  if (!alpha) return `${name}(${parts.join(', ')})`
  const opacity = alpha.endsWith('%') ? String(Number.parseFloat(alpha) / 100) : alpha
  return `${name}a(${[...parts, opacity].join(', ')})`
}
