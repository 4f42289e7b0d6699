/** Parses a file in sections of whole blocks, because the parser's time grows with the square of a text's length. */
import type { Root } from 'mdast'
import { endOf, findDefinitions, startOf } from './content'
import { FRONT_MATTER, parseFragment } from './syntax'

const SECTION_LENGTH = 8 * 1024
const LABEL = /\[((?:\\.|[^\\[\]])+)\]/gs
const DEFINITION = new RegExp(`^[ \\t>*+\\d.)-]*${LABEL.source}:`, 'gms')

interface Section {
  /** Where `text` begins in the file. The tree's offsets count from there. */
  offset: number
  text: string
  tree: Root
}

export function parseSections(text: string) {
  const frontMatter = FRONT_MATTER.exec(text)?.[0]
  // A reference may stand in another section than its definition.
  const expected = new Set(namesIn(text, DEFINITION))
  const sections = frontMatter ? [frontMatterSection(frontMatter)] : []
  for (let offset = frontMatter?.length ?? 0; offset < text.length; ) {
    sections.push(sectionAt(text, offset, expected))
    offset += sections.at(-1)!.text.length
  }

  const definitions = findDefinitions({
    type: 'root',
    children: sections.flatMap(({ tree }) => tree.children),
  })
  // What looks like a definition can be a line of code.
  const isMisjudged = (name: string) => expected.has(name) !== definitions.has(name)
  for (const section of sections.slice(frontMatter ? 1 : 0)) {
    if (namesIn(section.text, LABEL).some(isMisjudged))
      section.tree = parseFragment(section.text, definitions.keys())
  }
  return { sections, definitions }
}

/** The names in square brackets, in the form in which the parser compares them. */
const namesIn = (text: string, pattern: RegExp) =>
  Array.from(text.matchAll(pattern), ([, label]) =>
    label!.trim().replace(/\s+/g, ' ').toLowerCase(),
  )

/** A section ends above a block that follows a blank line: there, no later text can change its meaning. */
function sectionAt(file: string, offset: number, defined: Set<string>): Section {
  for (let length = SECTION_LENGTH; ; length *= 4) {
    const end = file.indexOf('\n', offset + length) + 1 || file.length
    const text = file.slice(offset, end)
    const tree = parseFragment(text, defined)
    if (end === file.length) return { offset, text, tree }
    const next = tree.children.findLastIndex(
      (node, index, nodes) =>
        index > 0 && node.position!.start.line > nodes[index - 1]!.position!.end.line + 1,
    )
    if (next < 0) continue
    // The next section begins with the line feed, or the parser would skip a U+FEFF as a byte-order mark.
    const cut = text.lastIndexOf('\n', startOf(tree.children[next]!))
    if (cut < endOf(tree.children[next - 1]!)) continue // lines end with CR alone
    tree.children.length = next
    return { offset, text: text.slice(0, cut), tree }
  }
}

function frontMatterSection(text: string): Section {
  const point = (offset: number) => ({ line: 1, column: 1, offset })
  const position = { start: point(0), end: point(text.length) }
  const children = [{ type: 'yaml' as const, value: text, position }]
  return { offset: 0, text, tree: { type: 'root', children } }
}
