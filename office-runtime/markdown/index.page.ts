/** The markdown editor's page. */
import { type Node as ModelNode, Slice } from '@tiptap/pm/model'
import { AllSelection, Selection } from '@tiptap/pm/state'
import { html } from '../page/dom.page'
import { createRichText } from '../page/rich-text.page'
import { UnwritableDraft } from '../page/saving.page'
import { startEditor } from '../page/shell.page'
import { editControls } from './page/controls.page'
import { EXTENSIONS } from './page/extensions.page'
import { sparingFrontMatter } from './page/front-matter.page'
import { LABELS } from './page/labels.page'
import { keepAddresses } from './page/link-address.page'
import { plainText } from './page/plain-text.page'
import { withOwnNotes, withoutForeignSource } from './page/source.page'
import { MAX_BYTES, readMarkdown } from './read/file'
import { isFrontMatter, UnwritableBlock, writeMarkdown } from './write/file'
import { createLimits } from './write/limits'
import './page/markdown.css'

const EXCERPT_LENGTH = 30

startEditor<Uint8Array>('markdown', shell => {
  const { file, content } = readMarkdown(shell.content)
  const scroller = html('div', { className: 'markdown-page' })
  const { editor, base } = createRichText(shell, {
    element: scroller,
    content,
    extensions: EXTENSIONS,
    // They would take the signs out of a pasted "2 * 3 * 4" or "__init__".
    enablePasteRules: false,
    editorProps: {
      ...plainText(),
      ...sparingFrontMatter,
      // Chromium shows no selection that begins or ends with source text.
      attributes: ({ selection }) => ({
        class: `doc-editor${selection instanceof AllSelection ? ' all-selected' : ''}`,
      }),
      transformPasted({ content, openStart, openEnd }, { state: { doc, tr } }) {
        const sliceWith = (canStay: (node: ModelNode) => boolean) =>
          new Slice(withoutForeignSource(withOwnNotes(content, doc), canStay), openStart, openEnd)
        const slice = sliceWith(node => canHold(node, true))
        const [first, more] = slice.content.content
        if (!first || !isFrontMatter(first)) return slice
        // It can only begin the file.
        const { doc: result } = more ? tr.replaceSelection(slice) : tr.replaceSelectionWith(first)
        return canHold(result) ? slice : sliceWith(node => !isFrontMatter(node) && canHold(node))
      },
    },
    canHold: ({ doc }) => canHold(doc),
    write({ doc }) {
      try {
        const written = writeMarkdown(file, opened, doc)
        if (written.length > MAX_BYTES) throw new UnwritableDraft(LABELS.tooLarge)
        keepAddresses(doc)
        return written
      } catch (error) {
        if (!(error instanceof UnwritableBlock)) throw error
        const excerpt = error.block.textContent.slice(0, EXCERPT_LENGTH)
        throw new UnwritableDraft(LABELS.unwritable + excerpt)
      }
    },
  })
  const opened: ModelNode = editor.state.doc
  const canHold = createLimits(opened)

  // With the front matter selected, the first keystroke would replace it.
  const firstText = Selection.findFrom(opened.resolve(0), 1, true)
  if (firstText) editor.view.dispatch(editor.state.tr.setSelection(firstText))
  for (const [kind, label] of Object.entries(LABELS.kinds)) {
    scroller.style.setProperty(`--label-${kind}`, JSON.stringify(label))
  }
  shell.main.append(scroller)
  return { ...base, editControls: editControls(editor) }
})
