/** Tells the chat's page that its project has been repaired, unless the frame shows another chat by now. */
interface Published {
  sessionId: string
  projectRef: string
  revision: string
  origin: string
}

declare const scriptArgument: Published

const isHere =
  location.origin === scriptArgument.origin &&
  new URL(location.href).searchParams.get('sid') === scriptArgument.sessionId
if (isHere)
  window.dispatchEvent(new CustomEvent('orvo-video-repair-published', { detail: scriptArgument }))
