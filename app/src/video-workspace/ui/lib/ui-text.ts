/** Every text that the user sees passes through here: it fills the numbered places "{0}", "{1}"… with values. */

export type UiTextValues = readonly (string | number | null | undefined)[]

export type UiTextSource =
  string | { text?: string; source?: string; values?: UiTextValues } | null | undefined

export type UiText = (source: UiTextSource, values?: UiTextValues) => string

const uiText: UiText = (source, values) => {
  const record = typeof source === 'object' ? source : undefined
  const text = typeof source === 'string' ? source : (record?.text ?? record?.source ?? '')
  const given = values ?? record?.values
  if (!given) return text
  return text.replace(/\{(\d+)\}/g, (place, index) => {
    const value = given[Number(index)]
    return value === undefined ? place : String(value)
  })
}

/** The same function for every caller and render, so it may stand in a list of dependencies. */
export const useUiText = (): UiText => uiText
