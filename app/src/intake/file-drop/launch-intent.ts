/** A request to show or hide the drop card, from a command line or from a drag message. */
import { LAUNCH_INTENTS, OPTIONS } from '../../launch/options'
import { optionValues } from '../../lib/command-line'
import {
  type DragDetails,
  type FileDropDragMessage,
  parseFileDropMessagePayload,
} from './drag-message'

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
  const start = last(OPTIONS.dragStarted)
  const payload = start ?? last(OPTIONS.dragEnded)
  if (payload) {
    const message = parseFileDropMessagePayload(payload)
    return message?.type === (start ? 'start' : 'end') ? intentOfDragMessage(message) : undefined
  }
  if (last(OPTIONS.launchIntent) !== LAUNCH_INTENTS.fileDrop) return
  return last(OPTIONS.fileDropAction) === 'hide'
    ? { action: 'hide', paths: [] }
    : { action: 'show', paths: optionValues(argv, OPTIONS.fileDropPath) }
}

export function intentOfDragMessage(message: FileDropDragMessage): FileDropIntent {
  const { type, stateEvent, exts, protocolVersion: _, ...details } = message
  const action = type === 'start' ? 'show' : 'hide'
  return { action, paths: [], dragSession: stateEvent, extensions: exts, ...details }
}
