/** The prompt of a form's field, such as "Click here to enter text", gives way to what is typed or pasted there. */
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import { Plugin, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { type Story, wrapperChain } from '../model'
import { wrapperOf } from '../schema'

/** Letters, also on their way to an input method. */
const LETTER_KEY = /^(.|Process|Unidentified)$/u

export function replacePrompts(story: Story): Plugin {
  const plugin: Plugin<boolean> = new Plugin({
    // Whether the caret stands where something has just been typed. It may be the very words of the prompt.
    state: {
      init: () => false,
      apply: (tr, isTyping) => tr.docChanged || (isTyping && !tr.selectionSet),
    },
    props: {
      handleKeyDown(view, event) {
        const isCommand = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')
        if (LETTER_KEY.test(event.key) && !isCommand) selectAtCaret(view)
      },
      // After a click on its first letter, the caret would go on with the words before.
      handleClick(view, _, { target }) {
        const { selection, doc } = view.state
        const control = (target as typeof view.dom).closest('.control')
        const start = control ? view.posAtDOM(control, 0) : undefined
        if (selection.empty && selection.from === start) selectPrompt(view, doc.resolve(start + 1))
      },
      handleDOMEvents: { paste: selectAtCaret },
    },
  })
  return plugin

  function selectAtCaret(view: EditorView) {
    if (!plugin.getState(view.state)) selectPrompt(view, view.state.selection.$from)
  }

  function selectPrompt({ state, dispatch }: EditorView, $place: ResolvedPos) {
    const { selection, tr, doc } = state
    const prompt = selection instanceof TextSelection && promptAt($place)
    if (prompt && selection.to <= prompt.to)
      dispatch(tr.setSelection(TextSelection.create(doc, prompt.from, prompt.to)))
  }

  function promptAt($place: ResolvedPos) {
    const { parent, nodeBefore, nodeAfter } = $place
    const start = $place.start()
    for (const node of [nodeBefore ?? nodeAfter, parent]) {
      const id = node && controlOf(node)
      if (id === undefined || id === null) continue
      const parts: { from: number; to: number; text: string }[] = []
      parent.forEach((part, offset) => {
        if (node !== parent && controlOf(part) !== id) return
        const from = start + offset
        parts.push({ from, to: from + part.nodeSize, text: part.textContent })
      })
      if (parts.map(part => part.text).join('') === story.wrappers[id]!.prompt)
        return { from: parts[0]!.from, to: parts.at(-1)!.to }
    }
  }

  function controlOf(node: Node): number | undefined {
    return wrapperChain(story, wrapperOf(node)).findLast(id => story.wrappers[id]!.prompt)
  }
}
