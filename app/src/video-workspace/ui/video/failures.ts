/** The texts by which the client names its failures, and how one that arrives in a longer message is found again. */

const RETRY = { retryable: true, recoveryAction: 'retry' } as const

export const USER_VISIBLE_FAILURE_OWNERS = [
  'expert',
  'skill',
  'account',
  'settings',
  'conversation',
  'project',
  'file',
  'connector',
  'credits_pet',
  'automation',
  'model',
  'navigation',
] as const

type Owner = (typeof USER_VISIBLE_FAILURE_OWNERS)[number]
type RecoveryAction =
  'retry' | 'reinstall' | 'check_permission' | 'choose_another_resource' | 'relogin' | 'none'

export interface Failure {
  level: 'error' | 'warn'
  messageKey: string
  retryable: boolean
  recoveryAction: RecoveryAction
}

/** [code, retryable, recovery action, owners, message key when it isn't the code]; owners "all" are all of them. */
const SPECIAL: [string, boolean, RecoveryAction, Owner | 'all', string?][] = [
  ['auto_identity_changed', false, 'relogin', 'conversation'],
  ['auto_identity_unverified', false, 'relogin', 'conversation'],
  ['conversation_recovery_identity_unverified', false, 'none', 'conversation'],
  ['custom_model_context_unsupported', false, 'reinstall', 'model'],
  ['custom_model_context_invalid', false, 'retry', 'model'],
  ['model_profile_incomplete', false, 'retry', 'model'],
  ['model_profile_schema_unsupported', false, 'retry', 'model'],
  ['expert_prepare_manifest_missing', true, 'retry', 'expert', 'expert_prepare_failed'],
  ['expert_prepare_package_invalid', false, 'reinstall', 'expert'],
  ['expert_prepare_extract_failed', true, 'retry', 'expert', 'expert_prepare_failed'],
  ['expert_prepare_permission_denied', true, 'check_permission', 'expert'],
  ['expert_prepare_runtime_start_failed', true, 'retry', 'expert', 'expert_prepare_failed'],
  ['expert_update_degraded', true, 'retry', 'expert'],
  ['delete_protection_unavailable', false, 'reinstall', 'conversation'],
  ['share_create_timeout', true, 'retry', 'file'],
  ['site_publish_payload_too_large', false, 'choose_another_resource', 'file'],
  ['role_permission_denied', false, 'check_permission', 'all'],
  ['permission_denied', true, 'check_permission', 'all'],
  ['resource_not_found', true, 'retry', 'all'],
  ['network_unavailable', true, 'retry', 'all'],
  ['service_rejected', true, 'retry', 'all'],
  ['unsupported_format', false, 'choose_another_resource', 'all'],
  ['parse_failed', true, 'retry', 'all'],
  ['persistence_failed', true, 'retry', 'all'],
  ['folder_attachment_unsupported', false, 'choose_another_resource', 'file'],
]

export const USER_VISIBLE_FAILURE_CATALOG: Record<string, Failure> = Object.fromEntries([
  ...USER_VISIBLE_FAILURE_OWNERS.flatMap((owner): [string, Failure][] => [
    [
      `${owner}_operation_failed`,
      { level: 'error', messageKey: `${owner}_operation_failed`, ...RETRY },
    ],
    [
      `${owner}_operation_degraded`,
      { level: 'warn', messageKey: `${owner}_operation_degraded`, ...RETRY },
    ],
  ]),
  ...SPECIAL.map(([code, retryable, recoveryAction, , messageKey = code]): [string, Failure] => [
    code,
    { level: code.endsWith('_degraded') ? 'warn' : 'error', messageKey, retryable, recoveryAction },
  ]),
])

/** The texts are searched for in this order. */
export const USER_VISIBLE_FAILURE_TEXTS: Record<string, string> = {
  auto_identity_changed:
    '此 Auto 任务的账号、组织或授权范围已变化。请切回原身份后再试，或在当前身份下新建任务。原模型决策和记录已保留。',
  auto_identity_unverified:
    '无法核验当前登录与此 Auto 任务的身份范围，已停止发送。请确认原账号和组织后重新登录，或新建任务。原模型决策和记录已保留。',
  custom_model_context_unsupported: '当前引擎尚不支持自定义模型输入上限，请更新引擎后重试。',
  custom_model_context_invalid: '自定义模型输入上限配置无效，请检查输入和输出上限后重试。',
  model_profile_incomplete: '模型配置不完整，请管理员补齐模型上下文配置，或选择其他模型。',
  model_profile_schema_unsupported: '模型配置版本不受支持，请更新客户端或选择其他模型。',
  delete_protection_unavailable:
    '当前运行时不支持删除保护，或未返回有效策略回执，已阻止可写会话；请更新运行时后重试。',
  expert_prepare_failed: '专家准备失败，请重试。',
  expert_prepare_package_invalid: '专家安装包已损坏，请重新安装该专家。',
  expert_prepare_permission_denied: '专家准备失败，请检查文件权限后重试。',
  expert_update_degraded: '专家更新失败，已继续使用本机可运行版本。',
  expert_operation_failed: '专家操作失败，请重试。',
  skill_operation_failed: '技能操作失败，请重试。',
  account_operation_failed: '账号操作失败，请重试。',
  settings_operation_failed: '设置操作失败，请重试。',
  conversation_operation_failed: '会话操作失败，请重试。',
  conversation_recovery_identity_unverified:
    '原模型请求身份无法核验，已停止恢复。原执行记录和已生成文件已保留，文件完整性尚未确认。',
  project_operation_failed: '项目操作失败，请重试。',
  share_create_timeout: '创建分享链接超时，请重试。',
  file_operation_failed: '文件操作失败，请重试。',
  site_publish_payload_too_large:
    '网站发布内容过大，超过发布服务上传限制。请精简或压缩资源后重新发布。',
  connector_operation_failed: '连接器或知识库操作失败，请重试。',
  credits_pet_operation_failed: '积分或桌宠操作失败，请重试。',
  automation_operation_failed: '自动化操作失败，请重试。',
  model_operation_failed: '模型操作失败，请重试。',
  navigation_operation_failed: '导航操作失败，请重试。',
  role_permission_denied: '当前角色无操作权限，如需继续，请联系管理员调整权限。',
  permission_denied: '没有完成此操作所需的权限，请检查权限后重试。',
  resource_not_found: '所需资源不存在或已被移动，请刷新后重试。',
  network_unavailable: '网络暂不可用，请检查网络后重试。',
  service_rejected: '服务暂时拒绝了此操作，请稍后重试。',
  unsupported_format: '当前格式不受支持，请选择其他内容。',
  parse_failed: '内容解析失败，请重试或选择其他内容。',
  persistence_failed: '数据保存失败，请重试。',
  folder_attachment_unsupported: '不支持添加文件夹，请选择普通文件。',
  expert_operation_degraded: '部分专家内容暂不可用，已显示当前可用内容。',
  skill_operation_degraded: '部分技能暂不可用，已显示当前可用内容。',
  account_operation_degraded: '部分账号信息暂不可用，其他功能可继续使用。',
  settings_operation_degraded: '部分设置暂未生效，其他设置已保留。',
  conversation_operation_degraded: '部分会话内容暂不可用，当前内容可继续使用。',
  project_operation_degraded: '部分项目内容暂不可用，已显示当前可用内容。',
  file_operation_degraded: '部分文件内容暂不可用，已显示当前可用内容。',
  connector_operation_degraded: '部分连接器或知识内容暂不可用，已显示当前可用内容。',
  credits_pet_operation_degraded: '部分积分或桌宠能力暂不可用，其他功能可继续使用。',
  automation_operation_degraded: '部分自动化内容暂不可用，已显示当前可用内容。',
  model_operation_degraded: '部分模型暂不可用，已显示当前可用模型。',
  navigation_operation_degraded: '部分导航能力暂不可用，当前页面可继续使用。',
}

const SURFACES: [prefix: string, surfaces: string[]][] = [
  ['conversation_', ['page', 'toast', 'tray']],
  ['file_', ['page', 'toast', 'dialog', 'native_dialog']],
  ['settings_', ['page', 'toast', 'dialog', 'native_dialog']],
  ['navigation_', ['page', 'toast']],
  ['', ['page', 'toast', 'dialog']],
]

const MORE_EVENTS: Record<string, string[]> = {
  account_operation_failed: ['auth.session'],
  conversation_operation_failed: ['tool.result'],
}

/** For whoever reports or presents a failure. */
export const USER_VISIBLE_FAILURE_METADATA = Object.fromEntries(
  Object.keys(USER_VISIBLE_FAILURE_CATALOG).map(code => {
    const owners = ownersOf(code)
    return [
      code,
      {
        owners,
        eventNames: [...owners.map(owner => `${owner}.operation`), ...(MORE_EVENTS[code] ?? [])],
        module: 'user_visible_failure',
        surfaces: SURFACES.find(([prefix]) => code.startsWith(prefix))![1],
        allowedErrorCategories: [code],
      },
    ]
  }),
)

/** The same metadata by message key. Codes that share a key also share everything else. */
export const USER_VISIBLE_FAILURE_MESSAGE_METADATA = Object.fromEntries(
  Object.values(USER_VISIBLE_FAILURE_CATALOG).map(({ messageKey, ...rest }) => [messageKey, rest]),
)

function ownersOf(code: string): readonly string[] {
  const owner = SPECIAL.find(([name]) => name === code)?.[3]
  if (owner === 'all') return USER_VISIBLE_FAILURE_OWNERS
  return [owner ?? code.replace(/_operation_(failed|degraded)$/, '')]
}

const DIAGNOSTIC_ID = /[\da-f]{8}-[\da-f]{4}-[1-8][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}/i
const DIAGNOSTIC_LABEL = '诊断 ID：'

/** The catalogue's text with a safe detail and the diagnostic id, or null when the message holds no such failure. */
export function extractFormattedUserVisibleFailure(message: string): string | null {
  const id = message.match(DIAGNOSTIC_ID)?.[0]
  const text = Object.values(USER_VISIBLE_FAILURE_TEXTS).find(text => message.includes(text))
  if (!id || !text) return null
  const rest = message.slice(message.indexOf(text) + text.length)
  const end = rest.indexOf(DIAGNOSTIC_LABEL)
  return formatFailure(text, end < 0 ? '' : rest.slice(0, end).trim(), id)
}

function formatFailure(text: string, detail: string, id: string): string {
  const isShown = detail !== '' && isSafeUserVisibleFailureDetail(detail)
  return [text, ...(isShown ? [detail] : []), DIAGNOSTIC_LABEL + id].join('\n')
}

const SECRET = /\b[\w.-]+:[^\s@]{3,}@tcp\(|MYSQL_DSN|password|passwd|api[_ -]?key/i
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
const CONTROL = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/
const PACKAGE = '动态站点(?:部署|源码)包'
const SIZE = String.raw`\d+(?:\.\d{1,2})? (?:B|KiB|MiB)`
const PACKAGE_SIZE = new RegExp(
  `^${PACKAGE}(?:压缩|解压)后为 ${SIZE}，上限 ${SIZE}(?:（超出 ${SIZE}）)?。$`,
)
const FILE_COUNT = new RegExp(
  String.raw`^${PACKAGE}包含 \d+ 个文件，上限 \d+ 个文件（超出 \d+ 个）。$`,
)
const MEMBER_SIZE = new RegExp(
  `^${PACKAGE}中的 ([\\s\\S]+) 为 ${SIZE}，上限 ${SIZE}（超出 ${SIZE}）。$`,
)

/** Beside a text of the catalogue, only sentences on the size limits of a site's package may be shown. */
export function isSafeUserVisibleFailureDetail(detail: string): boolean {
  if (detail !== detail.trim() || !detail || detail.length > 300) return false
  if (CONTROL.test(detail) || SECRET.test(detail)) return false
  if (PACKAGE_SIZE.test(detail) || FILE_COUNT.test(detail)) return true
  const path = detail.match(MEMBER_SIZE)?.[1]
  return path !== undefined && isSafePath(path)
}

const isSafePath = (path: string) =>
  path.length <= 240 &&
  !path.includes('\\') &&
  path.split('/').every(part => part !== '' && part !== '.' && part !== '..')

/** The observability service's answer to a report. */
export interface ReportedFailure {
  messageKey: string
  diagnosticId: string
  detail?: string
}

export const formatUserVisibleFailure = (failure: ReportedFailure) =>
  formatFailure(
    USER_VISIBLE_FAILURE_TEXTS[failure.messageKey]!,
    failure.detail ?? '',
    failure.diagnosticId,
  )

export function existingUserVisibleFailureMessage(failure: unknown): string | null {
  const message = failure instanceof Error ? failure.message : failure
  return typeof message === 'string' ? extractFormattedUserVisibleFailure(message) : null
}

export const userVisibleFailureMessage = (failure: unknown, fallback: string) =>
  existingUserVisibleFailureMessage(failure) ?? fallback

interface Observability {
  reportVisibleFailure(source: unknown): Promise<ReportedFailure>
}

/** Never rejects. Without the service, which no host has today, it returns the fallback. */
export async function reportRendererVisibleFailure(
  source: unknown,
  failure: unknown,
  fallback: string,
): Promise<string> {
  const existing = existingUserVisibleFailureMessage(failure)
  if (existing) return existing
  try {
    const { observability } = (window.workGui ?? {}) as { observability?: Observability }
    if (!observability) return fallback
    return formatUserVisibleFailure(await observability.reportVisibleFailure(source))
  } catch {
    return fallback
  }
}

const TRANSPORT =
  /^Error invoking remote method '(?:orvo-video-workspace:request|videoEdit:[a-zA-Z]+)':\s*(?:Error:\s*)?/

/** The host's own text, without what Electron puts before an error from another process. */
export const videoFailureMessage = (failure: unknown) =>
  (failure instanceof Error ? failure.message : String(failure)).replace(TRANSPORT, '')
