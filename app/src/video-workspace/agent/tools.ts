/** What agents can do with the films of their tasks. The services behind check rights and arguments; these forward. */
import type { App } from 'electron'
import { type EditorTool, EditorToolError, objectSchema } from '../../editor-service/tool'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import type { Fields } from '../../lib/values'
import type { AgentContext } from './edit-service'

/**
 * Gets the arguments just as the agent sent them; the schema is all that these tools state about
 * them.
 */
type Invoke = (action: string, input: Fields, context: AgentContext) => Promise<unknown>

export interface VideoToolOptions {
  app: App
  edit: Invoke
  repair: Invoke
  hasGuard: () => Promise<boolean>
  hasRepairGuard: () => Promise<boolean>
  exportContext: (app: App, action: 'prepare' | 'get') => Promise<unknown>
}

/**
 * Lower-case hex only, so a digest written in capitals doesn't match the pattern.
 */
const SHA256 = { type: 'string', pattern: '^[a-f0-9]{64}$' }
const UUID = { type: 'string', format: 'uuid' }
const SESSION = { type: 'string', minLength: 1, maxLength: 128 }
const FRAMES = { type: 'array', items: { type: 'integer', minimum: 0 }, minItems: 1, maxItems: 100 }
const REVIEW = {
  sha256: SHA256,
  summary: { type: 'string', minLength: 1, maxLength: 4000 },
  frames: FRAMES,
}
const PROPERTIES = {
  sessionId: SESSION,
  revision: SHA256,
  baseFingerprint: SHA256,
  editingId: UUID,
  requestId: UUID,
  projectRef: UUID,
  frames: FRAMES,
}

/**
 * The review stands apart from PROPERTIES because its required fields differ from tool to tool;
 * inputSchema adds it.
 */
type Property = keyof typeof PROPERTIES | 'review'
/**
 * The name is what the agent sees, after a common prefix; the action is what the service receives.
 * Every property listed as input is also required.
 */
type ForwardedTool = [name: string, action: string, input: Property[], description: string]

/**
 * Some actions, such as prepare, commit and status, occur in the repair table too. They don't
 * collide, because each table is forwarded to its own service and the repair names carry a prefix.
 */
const EDIT_TOOLS: ForwardedTool[] = [
  [
    'prepare_edit',
    'prepare',
    ['sessionId', 'revision', 'frames'],
    '为当前任务的已保存修订创建本轮修改副本；只编辑返回的相对工程路径。',
  ],
  [
    'commit_edit',
    'commit',
    ['sessionId', 'editingId'],
    '后台校验并发布本轮副本，保留原件；无需打开编辑器或使用电脑操作。editorOpen=false 仍可发布成功，previewReady 仅表示已打开界面显示对应修订。失败时保留副本并报告，不转电脑操作。',
  ],
  [
    'edit_status',
    'status',
    ['sessionId', 'revision'],
    '读取当前工程修订与工作台实际画面就绪状态，不重新发布修改。',
  ],
  [
    'generation_prepare',
    'generation-prepare',
    ['sessionId', 'requestId'],
    '认领工作台本批生成要求，返回绑定该请求的候选副本；只修改返回的 projectPath，保留已经提交的直接文字和样式。',
  ],
  [
    'generation_render',
    'generation-render',
    ['sessionId', 'requestId', 'editingId'],
    '校验本批候选并生成内部 MP4，返回同一视频的绝对路径与 SHA256；只生成候选，不发布工程。',
  ],
  [
    'generation_complete',
    'generation-complete',
    ['sessionId', 'requestId', 'editingId', 'review'],
    '检查 generation_render 返回的同一 MP4 后提交 SHA256、检查帧和结论；通过校验后发布候选，并让工作台保存该视频成品。',
  ],
  [
    'generation_status',
    'generation-status',
    ['sessionId', 'requestId'],
    '读取这批生成要求的真实阶段与进度，不把其他工程修订当成本批完成。',
  ],
]

/**
 * Every entry takes a projectRef. inputSchema relies on that to tell a repair's review from a
 * generation's, so a generation tool that listed one would get the looser review.
 */
const REPAIR_TOOLS: ForwardedTool[] = [
  [
    'repair_diagnose',
    'diagnose',
    ['sessionId', 'projectRef'],
    '重新诊断已授权任务的完整原始工程；不执行源码、不修改原件。工程引用不是授权凭证，账号、目录归属与路径权限每次重新核验。',
  ],
  [
    'repair_prepare',
    'prepare',
    ['sessionId', 'projectRef', 'baseFingerprint'],
    '以最新诊断指纹准备损坏工程修复副本；只修改返回的 projectPath，保留原件，不要求先打开编辑器。',
  ],
  [
    'repair_validate',
    'validate',
    ['sessionId', 'projectRef', 'editingId'],
    '严格验证修复副本与预览；涉及渲染内容或无法比较原工程时生成 MP4。返回必查帧及同一 MP4 摘要，尚未发布。',
  ],
  [
    'repair_commit',
    'commit',
    ['sessionId', 'projectRef', 'editingId', 'review'],
    '提交通过验证且已检查的修复候选；再次验证权限、原件和候选完整指纹，备份原件后发布。published 和 previewReady 分别表示发布及用户视图恢复。',
  ],
  [
    'repair_status',
    'status',
    ['sessionId', 'projectRef', 'editingId'],
    '查询修复与实际目标修订预览状态，不重复发布。',
  ],
  [
    'repair_cancel',
    'cancel',
    ['sessionId', 'projectRef', 'editingId'],
    '停止该修复候选的合成并撤销其发布资格，保留原件和副本；不停止原会话。',
  ],
]

export function createVideoWorkspaceTools(options: VideoToolOptions): EditorTool[] {
  const { app, edit, repair, hasGuard, hasRepairGuard, exportContext } = options

  // Asked on each call rather than when the tools are created, so the tools can be listed before
  // the service is ready and start to work once it is.
  async function demandGuard() {
    if (!(await hasGuard()))
      throw new Error('本机视频编辑服务尚未就绪，请更新或重新启动客户端后重试')
  }

  const capabilities: EditorTool = {
    name: 'video_workspace_capabilities',
    description: '检查本机 Desktop 是否支持流光视频编辑器；只返回宿主能力，不读取或写入工程。',
    inputSchema: objectSchema({}),
    async handler() {
      await demandGuard()
      // A missing repair guard only drops project-repair-v1 from the list, while a missing edit
      // guard, checked just before, fails the whole call.
      const canRepair = await hasRepairGuard()
      return {
        localDesktop: true,
        protocolVersion: 2,
        projectEntry: 'video-project/流光视频编辑器.workbench',
        editor: 'lattice',
        formats: ['lattice'],
        supports: [
          'workbench-entry',
          'preview',
          'source-writeback',
          'history',
          'annotation-draft',
          'mp4-export',
          'agent-mp4-export',
          'background-agent-edit',
          ...(canRepair ? ['project-repair-v1'] : []),
        ],
      }
    },
  }

  const exportTool: EditorTool = {
    name: 'video_workspace_export_context',
    description: '准备本机视频导出依赖并查询当前渲染运行时；不读取、执行或修改视频工程。',
    inputSchema: objectSchema({ action: { type: 'string', enum: ['prepare', 'get'] } }, 'action'),
    async handler(args) {
      const { action, ...rest } = args
      // The handler repeats the schema's rule itself and allows no further key: { action: 'get',
      // path: '/' } leaves path in rest and is refused. This comes before the guard, so bad
      // arguments are reported as such even when the service isn't ready.
      if ((action !== 'prepare' && action !== 'get') || Object.keys(rest).length)
        throw new Error('视频导出准备参数无效')
      await demandGuard()
      // Only failures of the preparation itself get this code. Bad arguments and a missing guard
      // have already thrown plain errors above.
      const context = await exportContext(app, action).catch(error => {
        throw new EditorToolError('VIDEO_EXPORT_UNAVAILABLE', errorMessage(error))
      })
      return context as Fields
    },
  }

  /** Gives every error a code. The messages stay as they are, since they are written for the agent. */
  const forward =
    (invoke: Invoke, codeOf: (error: unknown) => string) =>
    ([name, action, input, description]: ForwardedTool): EditorTool => ({
      name: `video_workspace_${name}`,
      description,
      inputSchema: inputSchema(input),
      async handler(args, context) {
        try {
          // The await is needed: a promise returned without it would reject outside this try, and
          // the error would reach the agent without a code.
          return (await invoke(action, args, context)) as Fields
        } catch (error) {
          // Such an error already carries a code for the agent, which wrapping would replace with
          // the general one.
          if (error instanceof EditorToolError) throw error
          throw new EditorToolError(codeOf(error), errorMessage(error))
        }
      },
    })

  // Edit failures share one code whatever their cause. Repair failures keep a public code of their
  // own, such as BASE_CHANGED, and fall back to VIDEO_REPAIR_FAILED.
  return [
    capabilities,
    exportTool,
    ...EDIT_TOOLS.map(forward(edit, () => 'VIDEO_EDIT_FAILED')),
    ...REPAIR_TOOLS.map(forward(repair, error => publicErrorCode(error, 'VIDEO_REPAIR_FAILED'))),
  ]
}

/**
 * Builds the schema from the names alone and makes all of them required: ['sessionId', 'revision']
 * yields two properties, both mandatory.
 */
function inputSchema(names: Property[]) {
  // So repair_commit, which lists projectRef, may leave out sha256, while generation_complete must
  // give it.
  const review = names.includes('projectRef')
    ? objectSchema(REVIEW, 'summary', 'frames') // a repair that leaves the picture as it was renders no film
    : objectSchema(REVIEW, 'sha256', 'summary', 'frames')
  const properties: Record<Property, object> = { ...PROPERTIES, review }
  return objectSchema(Object.fromEntries(names.map(name => [name, properties[name]])), ...names)
}
