/** The preview page's connection to the editor around it, and the parameters of its address. */
import {
  VIDEO_PREVIEW_CHANNEL,
  type VideoPreviewReports,
  type VideoPreviewRequests,
} from '../../shared/videoPreviewMessages'
import { report } from './guard'

export const parameters = new URLSearchParams(location.search)

/** Whether this is the hidden second copy of the page, which only lists the texts of the whole film. */
export const isIndexing = parameters.get('textIndex') === '1'
const INDEX_MESSAGES: (keyof VideoPreviewReports)[] = [
  'ready',
  'contents-index',
  'contents-index-error',
]

export const totalFrames = VIDEO_PROJECT.scenes.reduce(
  (total, { durationFrames }) => total + durationFrames,
  0,
)

export function send<Name extends keyof VideoPreviewReports>(
  type: Name,
  fields: VideoPreviewReports[Name],
) {
  if (isIndexing && !INDEX_MESSAGES.includes(type)) return
  report({ channel: VIDEO_PREVIEW_CHANNEL, revision: VIDEO_REVISION, type, ...fields })
}

type Handlers = {
  [Name in keyof VideoPreviewRequests]?: (message: VideoPreviewRequests[Name]) => void
}

/** Calls the handler named by each message's type. Returns how to stop. */
export function onMessages(handlers: Handlers): () => void {
  const listen = ({ source, data }: MessageEvent) => {
    if (source !== window.parent || data?.channel !== VIDEO_PREVIEW_CHANNEL) return
    if (Object.hasOwn(handlers, data.type)) handlers[data.type as keyof Handlers]!(data)
  }
  window.addEventListener('message', listen)
  return () => window.removeEventListener('message', listen)
}

/** Calls back in the second animation frame from now, when layout has settled. Returns how to call it off. */
export function afterTwoFrames(callback: () => void): () => void {
  let request = requestAnimationFrame(() => {
    request = requestAnimationFrame(callback)
  })
  return () => cancelAnimationFrame(request)
}
