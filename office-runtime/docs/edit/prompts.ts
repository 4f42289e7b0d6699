/** The prompt of a form's field, such as "Click here to enter text", gives way to what is typed or pasted there. */
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import { Plugin, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { type Story, wrapperChain } from '../model'
import { wrapperOf } from '../schema'

/** Letters, also on their way to an input method. */
const LETTER_KEY = /^(.|Process|Unidentified)$/u

export function replacePrompts(story: Story): Plugin {
  return new Plugin({
    props: {
      handleKeyDown(view, event) {
        const isCommand = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')
        if (LETTER_KEY.test(event.key) && !isCommand) selectPrompt(view)
      },
      handleDOMEvents: { paste: selectPrompt },
    },
  })

  function selectPrompt({ state, dispatch }: EditorView) {
    const { selection, tr, doc } = state
    const prompt = selection instanceof TextSelection && promptAt(selection.$from)
    if (prompt && selection.to <= prompt.to)
      dispatch(tr.setSelection(TextSelection.create(doc, prompt.from, prompt.to)))
  }

  function promptAt($place: ResolvedPos) {
    const { parent, nodeBefore, nodeAfter } = $place
    const start = $place.start()
    for (const node of [nodeBefore, nodeAfter, parent]) {
      const id = node && controlOf(node)
      if (id === undefined || id === null) continue
      const parts: { from: number; to: number; text: string }[] = []
      parent.forEach((part, offset) => {
        if (node !== parent && controlOf(part) !== id) return
        const from = start + offset
        parts.push({ from, to: from + part.nodeSize, text: part.textContent })
      })
      if (parts.map(part => part.text).join('') === story.wrappers[id]!.prompt!.text)
        return { from: parts[0]!.from, to: parts.at(-1)!.to }
    }
  }

  function controlOf(node: Node): number | undefined {
    return wrapperChain(story, wrapperOf(node)).findLast(id => story.wrappers[id]!.prompt)
  }
}
