/** A request to show or hide the drop card, from a command line or from a drag message. */
import { optionValues } from '../../lib/command-line'
import {
  type DragDetails,
  type FileDropDragMessage,
  parseFileDropMessagePayload,
} from './drag-message'

const FILE_DROP_INTENT = 'file-drop'

export interface FileDropIntent extends DragDetails {
  action: 'show' | 'hide'
  /** Unchecked until they are dropped. */
  paths: string[]
  dragSession?: string
  extensions?: string[]
}

export const isFileDropSupportedPlatform = (platform: NodeJS.Platform) => platform === 'win32'

/** A drag message wins over everything else on the line, also an invalid one. */
export function parseFileDropLaunchIntent(argv: readonly string[]): FileDropIntent | undefined {
  const last = (option: string) => optionValues(argv, option).at(-1)
  const start = last('/mdsp')
  const payload = start ?? last('/mdep')
  if (payload) {
    const message = parseFileDropMessagePayload(payload)
    return message?.type === (start ? 'start' : 'end') ? intentOfDragMessage(message) : undefined
  }
  if (last('--launch-intent') !== FILE_DROP_INTENT) return
  return last('--file-drop-action') === 'hide'
    ? { action: 'hide', paths: [] }
    : { action: 'show', paths: optionValues(argv, '--file-drop-path') }
}

export function intentOfDragMessage(message: FileDropDragMessage): FileDropIntent {
  const { type, stateEvent, exts, protocolVersion: _, ...details } = message
  const action = type === 'start' ? 'show' : 'hide'
  return { action, paths: [], dragSession: stateEvent, extensions: exts, ...details }
}
