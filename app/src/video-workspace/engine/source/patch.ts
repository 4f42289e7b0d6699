/** Writes texts and styles into a project's code. Only the changed values are replaced; all else stays byte for byte. */
import {
  isInlineVideoTag,
  isSvgTextTag,
  needsVideoBox,
  type VideoDesignPatch,
} from '../../shared/videoEdit'
import { styleOf } from './assess'
import type { SourcePlace } from './places'
import { keyOf, readSource, type SourceFile } from './sources'

interface Replacement {
  start: number
  end: number
  text: string
}

/** The caller has checked that these values can be written at this place. */
export function patchSource(
  source: SourceFile,
  place: SourcePlace,
  { text, ...styles }: VideoDesignPatch,
): SourceFile {
  const entries = Object.entries(styles)
  if (styles.color !== undefined && isSvgTextTag(place.tag)) entries.push(['fill', styles.color])
  if (needsVideoBox(styles) && isInlineVideoTag(place.tag) && !hasStyle(place, 'display'))
    entries.push(['display', 'inline-block'])
  const replacements = [
    ...(text === undefined ? [] : [replaceText(source, place, text)]),
    ...(entries.length ? replaceStyles(place, entries) : []),
  ]
  const changed = replacements
    .sort((a, b) => b.start - a.start)
    .reduce(
      (code, { start, end, text }) => code.slice(0, start) + text + code.slice(end),
      source.text,
    )
  const result = readSource(changed, source.file)
  if (!result.places.some(({ id }) => id === place.id))
    throw new Error('修改无法写入此处源码，请使用批注')
  return result
}

function hasStyle({ node }: SourcePlace, name: string): boolean {
  const style = styleOf(node)
  return typeof style === 'object' && style.properties.some(property => keyOf(property) === name)
}

function replaceText({ text: code }: SourceFile, { node, tag }: SourcePlace, text: string) {
  const lines = isSvgTextTag(tag) ? [text] : text.replace(/\r\n?/g, '\n').split('\n')
  const content = lines.map(line => `{${JSON.stringify(line)}}`).join('<br />')
  const { openingElement, closingElement } = node
  if (closingElement)
    return { start: openingElement.end!, end: closingElement.start!, text: content }
  const end = openingElement.end!
  const start = code.slice(0, end - 2).trimEnd().length
  return { start, end, text: `>${content}</${tag}>` }
}

function replaceStyles({ node }: SourcePlace, entries: [string, unknown][]): Replacement[] {
  const style = styleOf(node)
  const written = (added: [string, unknown][]) =>
    added.map(([name, value]) => `${name}: ${JSON.stringify(value)}`).join(', ')
  if (typeof style !== 'object') {
    const { name, typeArguments, attributes } = node.openingElement
    const at = (attributes.at(-1) ?? typeArguments ?? name).end!
    return [{ start: at, end: at, text: ` style={{ ${written(entries)} }}` }]
  }

  const existing = new Map(
    style.properties.map(property => [
      keyOf(property),
      'value' in property ? property.value : property,
    ]),
  )
  const replacements = entries.flatMap(([name, value]) => {
    const old = existing.get(name)
    return old ? [{ start: old.start!, end: old.end!, text: JSON.stringify(value) }] : []
  })
  const added = entries.filter(([name]) => !existing.has(name))
  const last = style.properties.at(-1)
  const at = last?.end ?? style.start! + 1
  if (added.length)
    replacements.push({
      start: at,
      end: at,
      text: last ? `, ${written(added)}` : ` ${written(added)} `,
    })
  return replacements
}
