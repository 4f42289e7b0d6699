/** Answers the chat's page when its user asks for the repair of a film. */
import { failure, INVALID_ARGUMENT } from '../../bridge/app-commands'
import type { AttestedOwner, CallerChecks } from '../../bridge/frame-owner'
import { publicErrorCode } from '../../lib/coded-error'
import type { MessageHandlers, Sender } from '../../lib/message-handlers'
import { type Fields, fieldsOf } from '../../lib/values'
import { VIDEO_REPAIR } from '../channels'
import type { VideoRepairService } from './repair-service'

/**
 * Typed as unknown so that `includes` takes the page's unchecked value.
 */
const ACTIONS: unknown[] = ['request', 'pending', 'fill', 'copy']
const FORBIDDEN = {
  succ: false,
  error: { code: 'FORBIDDEN', message: '无法验证当前任务与账号，请重新登录后从原会话重试' },
}

export interface RepairMessageOptions {
  handlers: MessageHandlers
  inspect: CallerChecks['inspectLocalPreviewEvent']
  authenticate: (sender: Sender) => Promise<AttestedOwner | null>
  repairs: () => Pick<VideoRepairService, 'page'>
}

/**
 * A request passes the sender's authentication, then a check of its shape, then the service's
 * `page`, which proves the rights to the project itself.
 */
export function answerRepairMessages(options: RepairMessageOptions) {
  const { handlers, inspect, authenticate, repairs } = options

  handlers.answer(VIDEO_REPAIR, inspect, FORBIDDEN, async (request, sender) => {
    const owner = await authenticate(sender)
    if (!owner) return FORBIDDEN
    const input = request as Fields
    // Only the shape is checked here; a well-formed `projectRef` may still name nothing.
    if (!ACTIONS.includes(input.action) || typeof input.projectRef !== 'string')
      return INVALID_ARGUMENT
    try {
      return { succ: true, ...fieldsOf(await repairs().page(input, owner)) }
    } catch (error) {
      // Plain errors, such as a failed delivery, get the fallback code, so their own message
      // doesn't reach the page.
      return describeRefusal(publicErrorCode(error, 'VIDEO_REPAIR_DRAFT_FAILED'))
    }
  })
}

/**
 * Keeps the code but replaces the message by one of two that tell the user what to do next.
 */
function describeRefusal(code: string) {
  const message =
    code === 'VIDEO_REPAIR_PERMISSION_DENIED'
      ? '工程访问授权已变化，请从原任务重新打开'
      : '回填未完成，请先处理现有草稿或等待任务结束，再返回原会话重试。修复请求会保留，也可复制说明手动填写。'
  return { succ: false, error: { ...failure(code).error, message } }
}
