/** Makes the elements of a project's code carry the names of their places. The project's files stay as they are. */
import { isCode } from '../project/files'
import { refuseSearches } from './imports'
import { mayHaveElements, parseSource, placesIn, type SourcePlace } from './places'

/** What the instrumented code imports: `sourceNode(id, element, isNative)` returns what is drawn in its place. */
export const SOURCE_MODULE = 'lattice-source'

/**
 * The file is named inside the project, with "/". Text is only inserted and no line is added, so that the compiler's
 * messages name the project's own lines. `onPlaces` gets the elements that were found.
 */
export function instrument(
  text: string,
  file: string,
  onPlaces?: (places: SourcePlace[]) => void,
): string {
  if (!isCode(file)) return text
  refuseSearches(text, file)
  if (!mayHaveElements(text)) return text
  const places = placesIn(parseSource(text, file), text, file)
  if (!places.length) return text
  onPlaces?.(places)

  const inserts = places.flatMap(({ id, isNative, node, parents }) => {
    // An element inside an element, or as an attribute's value, is no expression until it stands in braces.
    const inBraces = /^JSX(Element|Fragment|Attribute)$/.test(parents.at(-1)!.type)
    return [
      { at: node.start!, text: `${inBraces ? '{' : ''}lattice_source("${id}", ` },
      { at: node.end!, text: `, ${isNative})${inBraces ? '}' : ''}` },
    ]
  })
  let code = ''
  let copied = 0
  for (const insert of inserts.sort((a, b) => a.at - b.at)) {
    code += text.slice(copied, insert.at) + insert.text
    copied = insert.at
  }
  return `import { sourceNode as lattice_source } from '${SOURCE_MODULE}';${code}${text.slice(copied)}`
}
