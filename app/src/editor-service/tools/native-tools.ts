/**
 * The tools that give an agent every command of a live editor. The editor lists its commands at each call; the client
 * keeps no list. These changes are not in the edit log: the editor's own commands undo them.
 */
import { setImmediate } from 'node:timers/promises'
import { type Fields, isRecord } from '../../lib/values'
import type {
  NativeAnswer,
  NativeErrorCode,
  NativeInput,
  NativeInspect,
  NativeInspection,
} from '../editor-agents'
import { type EditorTool, EditorToolError, objectSchema } from '../tool'
import { fingerprint } from './arguments'
import { runInPage } from './editor-pages'
import { invalidArgument } from './failures'
import { saveResult } from './saving'
import { readySlides } from './slide-tools'
import { type Editors, requireEditable, requireFileId, requireReady, type View } from './views'

const NATIVE_ERRORS: Record<NativeErrorCode, string> = {
  EDITOR_NOT_READY: '编辑器还未就绪',
  READ_ONLY_VIEW: '文件不可编辑',
  EDITOR_BUSY: '用户正在输入，请稍后重试',
  STALE_DOCUMENT: '文档已变化，请重新读取并确认操作目标',
  UNKNOWN_COMMAND: '没有该命令，请查询 editor_capabilities',
  INVALID_ARGUMENT: '命令参数不合法，请查询该命令的原生参数',
  COMMAND_REJECTED: '编辑器未接受该命令',
}
const SAVE_ERROR = '修改已保留在编辑器里，保存失败，请手动保存'
/**
 * Shared by the input schema and the check in execute. Uppercase digits fail, so an agent must
 * return the hash exactly as editor_capabilities gave it.
 */
const DOCUMENT_HASH = /^[0-9a-f]{64}$/

const FILE_ID_SCHEMA = {
  type: 'string',
  description: '选区 viewId 或 get_pool_status 返回的 fileId',
}

const EDITOR_CAPABILITIES = {
  name: 'editor_capabilities',
  description:
    '查询当前文件的全部原生命令、文档指纹和定位上下文。传 command 查询原生参数（PPT 返回内置文档；Word/表格返回注册函数定义），不可猜参数。includeDocument=true 返回编辑器原生文档结构。命令集实时来自编辑器，无手工功能白名单。',
  inputSchema: objectSchema(
    { fileId: FILE_ID_SCHEMA, command: { type: 'string' }, includeDocument: { type: 'boolean' } },
    'fileId',
  ),
}

const EDITOR_EXECUTE = {
  name: 'editor_execute',
  description:
    '在当前编辑器执行一个原生命令，支持编辑器全部已注册能力（格式、结构、表格、图表等）。先查 editor_capabilities 获得命令参数及 documentHash。Word/md 的 arguments 是位置参数数组，表格/PPT 是原生参数对象；PPT target.slide 从 0 开始。anchor 仅用于设置 Word/md 选区。默认保存，save=false 保留草稿；撤销/重做也使用编辑器自身的命令。applied 表示命令已接受，打开对话框的动作须等用户完成后重新检查结果。',
  inputSchema: objectSchema(
    {
      fileId: FILE_ID_SCHEMA,
      command: { type: 'string', minLength: 1 },
      arguments: { type: ['object', 'array'] },
      documentHash: { type: 'string', pattern: DOCUMENT_HASH.source },
      anchor: { type: 'object' },
      save: { type: 'boolean', description: '默认 true' },
    },
    'fileId',
    'command',
    'arguments',
    'documentHash',
  ),
}

/**
 * Both tools reach the editor through inspect, send and askEditor. The documentHash that
 * capabilities returns is the ticket for execute, which inspects again and goes on only if the
 * hash still matches.
 */
export function createNativeTools(manager: Editors): EditorTool[] {
  async function capabilities(args: Fields) {
    const view = requireReady(manager, requireFileId(args))
    const { command, includeDocument = false } = args
    // Leaving out command is fine, but an empty string or null is refused.
    demand((command === undefined || isName(command)) && typeof includeDocument === 'boolean')
    // The snapshot and the document text are taken out here so that neither lands in the payload
    // through rest; the agent sees just the hash of the snapshot.
    const { snapshot, documentText, ...rest } = await inspect(view, { command, includeDocument })
    const documentHash = hashOf(view, snapshot)
    const payload = { fileId: view.viewId, kind: view.kind, documentHash, ...rest }
    if (!documentText) return payload
    await setImmediate() // receiving a long text has held up the main thread already, so others get their turn
    // Joins two JSON objects as text, which spares parsing and serialising a long document. With
    // {"fileId":"a"} and {"x":1}, the first loses its closing brace and the second its opening
    // one, giving {"fileId":"a","x":1}. This needs documentText to be a JSON object with at least
    // one field, and the result is a string, not an object.
    return `${JSON.stringify(payload).slice(0, -1)},${documentText.slice(1)}`
  }

  async function execute(args: Fields) {
    const view = requireEditable(manager, args)
    const { command, arguments: given, documentHash, anchor, save = true } = args
    // The type of null is also 'object', hence the separate test. Arrays pass too, because
    // rich-text commands take a list by position and the others an object.
    demand(isName(command) && typeof given === 'object' && given !== null)
    demand(typeof documentHash === 'string' && DOCUMENT_HASH.test(documentHash))
    demand(
      typeof save === 'boolean' && (anchor === undefined || (isRichText(view) && isRecord(anchor))),
    )

    // The editor compares the snapshot once more as it acts, since the user may type meanwhile.
    const { snapshot: expectedSnapshot } = await inspect(view, {})
    // The agent holds only the hash, so it is computed anew from the current snapshot. A mismatch
    // stops here, before any command is sent; on a match the full snapshot goes along as
    // expectedSnapshot.
    if (hashOf(view, expectedSnapshot) !== documentHash) throw nativeFailure('STALE_DOCUMENT')
    const input = { op: 'execute', command, arguments: given, anchor, expectedSnapshot } as const
    const { detail } = (await send(view, input)) as { detail?: string }
    // By now the command has been applied, so a failed save is reported in the result with
    // SAVE_ERROR, next to applied: true. Throwing instead could lead an agent to run the command
    // twice.
    const saved = await saveResult(manager, view, save, SAVE_ERROR)
    return { fileId: view.viewId, applied: true, ...(detail && { detail }), ...saved }
  }

  function inspect(view: View, input: Omit<NativeInspect, 'op'>) {
    return send(view, { op: 'inspect', ...input }) as Promise<NativeInspection>
  }

  // Turns each refusal into a thrown error, so callers see successful answers only. The missing
  // answer must be tested first, since the in operator throws on undefined.
  async function send(view: View, input: NativeInput) {
    const answer = await askEditor(view, input)
    if (!answer) throw nativeFailure('EDITOR_NOT_READY')
    if ('error' in answer) throw nativeFailure(answer.error, answer.detail)
    return answer
  }

  async function askEditor(view: View, input: NativeInput): Promise<NativeAnswer | undefined> {
    const { kind } = view
    // When no slides editor is ready, the optional chaining yields undefined, which send reports
    // as EDITOR_NOT_READY.
    if (kind === 'pptx') return (await readySlides(manager, view))?.nativeCommand(input)
    if (kind === 'xlsx') return runInPage(view, 'nativeSheetPage', { ...input, kind })
    if (kind === 'docx' || kind === 'markdown') {
      return runInPage(view, 'nativeDocumentPage', { ...input, kind })
    }
    // Plain text and other kinds end here for both tools, since capabilities also has to ask the
    // editor.
    throw invalidArgument('纯文本使用 text_read/text_replace；此文件没有富文本编辑器命令')
  }

  return [
    { ...EDITOR_CAPABILITIES, handler: capabilities },
    { ...EDITOR_EXECUTE, handler: execute },
  ]
}

const isRichText = ({ kind }: View) => kind === 'docx' || kind === 'markdown'

/** Rich-text pages hash their snapshot themselves. */
const hashOf = (view: View, snapshot: string) =>
  isRichText(view) ? snapshot : fingerprint(snapshot)

/** An editor may know more codes than the table. */
function nativeFailure(code: NativeErrorCode, detail?: string) {
  // The own-property test keeps a code such as "toString" from finding an inherited member. A code
  // outside the table serves as its own message.
  const message = Object.hasOwn(NATIVE_ERRORS, code) ? NATIVE_ERRORS[code] : code
  return new EditorToolError(code, message, detail)
}

const isName = (value: unknown): value is string => typeof value === 'string' && value !== ''

/**
 * The assertion also narrows types: after a passing call, the compiler treats command as a string
 * in the code that follows.
 */
function demand(isValid: boolean): asserts isValid {
  if (!isValid) throw nativeFailure('INVALID_ARGUMENT')
}
