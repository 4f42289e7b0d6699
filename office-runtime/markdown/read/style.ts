/** Finds out which of markdown's equal spellings an author prefers, so that new text looks like the old. */
import type * as Md from 'mdast'
import type { Options } from 'mdast-util-to-markdown'
import { endOf, startOf } from './content'

type Choice = 'bullet' | 'bulletOrdered' | 'emphasis' | 'strong' | 'fence' | 'rule'

export type Style = Pick<Options, Choice | 'fences' | 'setext'> & { hardBreak?: string }

/** The first use of each spelling counts. `text` is what the node was parsed from. */
export function styleOf(node: Md.Nodes, text: string): Style {
  const style: Style = {}
  visit(node)
  if (node.type === 'heading') style.setext = node.position!.end.line > node.position!.start.line
  if (node.type === 'code') style.fences = !!style.fence
  return style

  function visit(node: Md.Nodes) {
    const note = (choice: Choice, pattern: RegExp) => {
      const sign = !style[choice] && pattern.exec(text.slice(startOf(node), endOf(node)))?.[1]
      if (sign) Object.assign(style, { [choice]: sign })
    }
    if (node.type === 'list') note(node.ordered ? 'bulletOrdered' : 'bullet', /([-*+.)])/)
    if (node.type === 'emphasis' || node.type === 'strong') note(node.type, /^([*_])/)
    if (node.type === 'code') note('fence', /^([`~])/)
    if (node.type === 'thematicBreak') note('rule', /([-*_])/)
    if (node.type === 'break') style.hardBreak ??= text[startOf(node)] === '\\' ? '\\\n' : '  \n'
    if ('children' in node) node.children.forEach(visit)
  }
}
