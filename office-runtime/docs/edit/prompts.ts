/** The prompt of a form's field, such as "Click here to enter text", gives way to what is typed or pasted there. */
import type { Mark, Node, ResolvedPos } from '@tiptap/pm/model'
import { Plugin, type Selection, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { child } from '../../package/xml'
import { RUN } from '../format/properties'
import { val } from '../format/values'
import { type WordFile, wrapperChain } from '../model'
import { runOf, wrapperOf } from '../schema'

/** Letters, also on their way to an input method. */
const LETTER_KEY = /^(.|Dead|Process|Unidentified)$/u
/** White letters stand on a dark ground, and stay white. */
const GREY = /^#(?!ffffff)(..)\1\1$/i

export function replacePrompts(file: WordFile): Plugin {
  const story = file.body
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
      handleTextInput({ state, dispatch }, from, _to, text, write) {
        const run = runInPlace(state.selection)
        if (run) dispatch(write().addMark(from, from + text.length, run))
        return !!run
      },
      handleDOMEvents: {
        paste: selectAtCaret,
        // A new format would end the composition. It replaces a letter that has it already, and is undone together with it.
        compositionstart({ state, dispatch }) {
          const { selection, tr } = state
          const run = runInPlace(selection)
          if (!run) return
          const { from } = selection
          tr.insertText('-')
            .addMark(from, from + 1, run)
            .setTime(Infinity)
          dispatch(tr.setSelection(TextSelection.create(tr.doc, from, from + 1)))
        },
      },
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

  /** For what replaces the selected prompt. */
  function runInPlace({ $from, from, to }: Selection): Mark | undefined {
    const prompt = from < to && promptAt($from.doc.resolve(from + 1))
    if (prompt && prompt.from === from && prompt.to === to)
      return lookInPlaceOf(file, $from.parent, $from.nodeAfter!)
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

/** The look of what is written in a field, if these words stand in one. Its prompt is pale. */
export function lookInPlaceOf(file: WordFile, paragraph: Node, words: Node): Mark | undefined {
  const { body, styles } = file
  const promptOf = (node: Node) => body.wrappers[wrapperOf(node) ?? -1]?.prompt
  const run = runOf(words)
  const isInField = promptOf(words) || promptOf(paragraph) === paragraph.textContent
  if (!run || !isInField) return
  const { properties, color } = run.attrs
  const ofStyle = styles
    .chain('character', val(body.runProperties[properties], 'w:rStyle'))
    .map(style => RUN.read(child(style, 'w:rPr')).color)
  const isPale = GREY.test(color ?? ofStyle.findLast(Boolean))
  return isPale ? run.type.create({ ...run.attrs, properties: null, color: null }) : run
}
