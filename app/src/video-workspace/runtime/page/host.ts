/** The page's way to the editor around it: window messages in both directions, and what its address says. */

const CHANNEL = 'lattice-video'

export const parameters = new URLSearchParams(location.search)

/** A second, hidden copy of the page lists the texts of the whole film. It says nothing else. */
export const isIndexing = parameters.get('textIndex') === '1'
const INDEX_MESSAGES = ['ready', 'contents-index', 'contents-index-error']

export const totalFrames = VIDEO_PROJECT.scenes.reduce(
  (total, { durationFrames }) => total + durationFrames,
  0,
)

export function send(type: string, fields: object = {}) {
  if (isIndexing && !INDEX_MESSAGES.includes(type)) return
  const message = { channel: CHANNEL, revision: VIDEO_REVISION, type, ...fields }
  window.parent.postMessage(message, '*')
}

// biome-ignore lint/suspicious/noExplicitAny: each handler checks the fields that it uses.
export type Message = { type: string } & Record<string, any>

/** Calls the handler named by each message's type. Returns how to stop. */
export function onMessages(handlers: Record<string, (message: Message) => void>): () => void {
  const listen = ({ source, data }: MessageEvent) => {
    if (source !== window.parent || data?.channel !== CHANNEL) return
    if (Object.hasOwn(handlers, data.type)) handlers[data.type]!(data)
  }
  window.addEventListener('message', listen)
  return () => window.removeEventListener('message', listen)
}

/** Whoever takes a picture of the page reads the first error from it. */
export function reportErrors() {
  const report = (error: string) => {
    document.documentElement.dataset.videoError ??= error
    send('error', { error })
  }
  window.addEventListener('error', ({ message }) => report(message))
  window.addEventListener('unhandledrejection', ({ reason }) => report(String(reason)))
}

/** Calls back in the second animation frame from now, when layout has settled. Returns how to call it off. */
export function afterTwoFrames(callback: () => void): () => void {
  let request = requestAnimationFrame(() => {
    request = requestAnimationFrame(callback)
  })
  return () => cancelAnimationFrame(request)
}
