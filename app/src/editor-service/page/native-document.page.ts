/**
 * Lists and runs the commands that a word-processor or markdown editor has registered. No agent's code is evaluated.
 * A long document's snapshot has megabytes, which would hold up the main process, so its SHA-256 travels in its place.
 */
import type { Editor, Command as EditorCommand } from '@tiptap/core'
import type { NodeSpec, NodeType, Schema } from '@tiptap/pm/model'
import type {
  DocsAgent,
  NativeAnswer,
  NativeExecute,
  NativeInspect,
  NativeInspection,
  NativePageInput,
  RibbonAction,
} from '../editor-agents'
import { closeHistory, findEditor, followUser } from './rich-editor.page'
import { isSpanWithin, type Span } from './text-operations.page'

type Page = DocsAgent<Editor>
type Command = { definition: unknown; action?: RibbonAction }

const LOST = '这种文件无法保存这些属性：'
const ONLY_SELECTED =
  '文档没有改动，选区和光标已还给用户；要处理某处内容，请在执行命令时用 anchor 指定'

export async function nativeDocumentPage(input: NativePageInput): Promise<NativeAnswer> {
  const page = findEditor(input.kind)
  if (!page) return { error: 'EDITOR_NOT_READY' }
  return input.op === 'inspect' ? inspect(page, input) : execute(page, input)
}

async function inspect(
  page: Page,
  { command: name, includeDocument }: NativeInspect,
): Promise<NativeAnswer> {
  const { state, schema } = page.editor
  const commands = commandsOf(page)
  const answer: NativeInspection = {
    snapshot: await sha256(snapshotOf(page)),
    commands: [...commands.keys()],
    context: { selection: state.selection.toJSON() },
  }
  if (name !== undefined) {
    const command = commands.get(name)
    if (!command) return { error: 'UNKNOWN_COMMAND' }
    answer.command = { name, argumentsType: 'array', definition: command.definition }
  }
  if (includeDocument) {
    const types = { nodes: describeTypes(schema.nodes), marks: describeTypes(schema.marks) }
    answer.documentText = JSON.stringify({ document: state.doc.toJSON(), schema: types })
  }
  return answer
}

/** Nothing waits between the last comparison of the snapshot and the start of the command. */
async function execute(page: Page, input: NativeExecute): Promise<NativeAnswer> {
  const { editor } = page
  const { anchor, arguments: args } = input
  const snapshot = snapshotOf(page)
  const isExpected = (await sha256(snapshot)) === input.expectedSnapshot
  if (!editor.isEditable) return { error: 'READ_ONLY_VIEW' }
  if (editor.view.composing) return { error: 'EDITOR_BUSY' }
  if (!isExpected || snapshotOf(page) !== snapshot) return { error: 'STALE_DOCUMENT' }
  const command = commandsOf(page).get(input.command)
  if (!command) return { error: 'UNKNOWN_COMMAND' }
  if (!Array.isArray(args)) return { error: 'INVALID_ARGUMENT' }
  if (anchor && !isSpanWithin(anchor, editor.state.doc.content.size)) {
    return { error: 'INVALID_ARGUMENT' }
  }

  const { doc } = editor.state
  closeHistory(editor)
  const user = followUser(editor)
  try {
    const chain = editor.chain()
    if (anchor) chain.setTextSelection({ from: anchor.from, to: anchor.to } as Span)
    if (!command.action) {
      const lost = new Set<string>()
      const isApplied = chain.command(wholeOrNothing(input.command, args, lost)).run()
      const detail = lost.size ? LOST + [...lost].join('、') : undefined
      if (!isApplied) return { error: 'COMMAND_REJECTED', detail }
      // An agent that believed in its selection would next change what the user has selected.
      if (!anchor && editor.state.doc === doc && user.isElsewhere())
        return { error: 'COMMAND_REJECTED', detail: ONLY_SELECTED }
      return { applied: true, detail }
    }
    if (anchor) chain.run()
    const action = command.action.nativeExecute(...(args as never[]))
    user.commandWaits()
    await action
    return { applied: true }
  } catch (error) {
    // After a key's handler has thrown, Tiptap would go on collecting changes instead of showing them.
    editor.captureTransaction(() => {})
    return { error: 'COMMAND_REJECTED', detail: String((error as Error)?.message ?? error) }
  } finally {
    user.comesBack()
    closeHistory(editor)
  }
}

/**
 * Tiptap dispatches what a command has done so far, even when the command then reports failure. One whose attributes are
 * all `lost` changes nothing, and has failed too.
 */
function wholeOrNothing(name: string, args: unknown[], lost: Set<string>): EditorCommand {
  return ({ commands, tr }) => {
    const { doc } = tr
    const stopWatching = watchAttributes(doc.type.schema, lost)
    try {
      const isDone = Reflect.get(commands, name)(...args) === true
      const isApplied = isDone && !(lost.size && tr.doc.eq(doc))
      if (!isApplied) tr.setMeta('preventDispatch', true)
      return isApplied
    } finally {
      stopWatching()
    }
  }
}

/**
 * ProseMirror silently leaves out the attributes that a node or mark doesn't have, such as an alignment in markdown.
 * Tiptap hands a node's attributes on to nodes of other types, so only those that no type has are lost.
 */
function watchAttributes({ nodes, marks }: Schema, lost: Set<string>): () => void {
  const types = [...Object.values(nodes), ...Object.values(marks)]
  const known = new Set(types.flatMap(({ spec }) => Object.keys(spec.attrs ?? {})))
  for (const type of types as Pick<NodeType, 'create'>[]) {
    const { create } = type
    type.create = (attributes, ...content) => {
      for (const [name, value] of Object.entries(attributes ?? {}))
        if (!known.has(name) && (value ?? null) !== null) lost.add(name)
      return create.call(type, attributes, ...content)
    }
  }
  return () => {
    for (const type of types) Reflect.deleteProperty(type, 'create')
  }
}

function snapshotOf(page: Page): string {
  const { doc, selection } = page.editor.state
  const metadata = page.getNativeState?.()
  return JSON.stringify({ document: doc.toJSON(), selection: selection.toJSON(), metadata })
}

async function sha256(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))
  return Array.from(new Uint8Array(digest), byte => byte.toString(16).padStart(2, '0')).join('')
}

/** An agent learns the arguments of a Tiptap command from its source text. */
function commandsOf(page: Page): Map<string, Command> {
  const commands = new Map<string, Command>()
  for (const [name, command] of Object.entries(page.editor.extensionManager.commands)) {
    commands.set(name, { definition: String(command) })
  }
  for (const [name, action] of Object.entries(page.getNativeActions?.() ?? {})) {
    const definition = action.nativeDefinition?.()
    if (definition) commands.set(`ribbon.${name}`, { definition, action })
  }
  return commands
}

function describeTypes(
  types: Record<string, { spec: Pick<NodeSpec, 'content' | 'group' | 'attrs'> }>,
) {
  const described = Object.entries(types).map(([name, { spec }]) => {
    const { content, group, attrs } = spec
    return [name, { content, group, attrs }]
  })
  return Object.fromEntries(described)
}
