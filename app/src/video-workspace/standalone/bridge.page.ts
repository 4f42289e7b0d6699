/** Gives the editor page, shown in an ordinary browser, the two objects that the desktop's own bridge gives it. */
import { EDITOR_GONE } from '../shared/editorGone'
import { VIDEO_EDIT_CHANNELS } from '../shared/videoEditApi'
import { shareStorage } from './shared-storage.page'

const CAPABILITY = 'orvo-video-capability'
const DARK = matchMedia('(prefers-color-scheme: dark)')

const capability = location.hash.slice(1) || sessionStorage.getItem(CAPABILITY) || ''
if (capability) sessionStorage.setItem(CAPABILITY, capability)
history.replaceState(null, '', location.pathname) // out of the address bar

const HEADERS = { 'Content-Type': 'application/json', Authorization: `Bearer ${capability}` }

async function request(action: string, input?: unknown): Promise<unknown> {
  const init = { method: 'POST', headers: HEADERS, body: JSON.stringify({ action, input }) }
  const response = await fetch('/api/workbench', init).catch(() => {
    throw new Error(EDITOR_GONE)
  })
  const answer = await response.json()
  if (!response.ok) throw new Error(answer?.error || '视频操作失败')
  return answer
}

const themeNow = () => (DARK.matches ? 'dark' : 'light')
const isVisible = () => !document.hidden

function subscribe(target: EventTarget, event: string, listener: () => void) {
  target.addEventListener(event, listener)
  return () => target.removeEventListener(event, listener)
}

const storage = shareStorage(HEADERS)

const actions = Object.keys(VIDEO_EDIT_CHANNELS).map(action => [
  action,
  (input: unknown) => request(action, input),
])

Object.assign(window, {
  workGui: Object.freeze({ videoEdit: Object.freeze(Object.fromEntries(actions)) }),
  orvoVideoHost: Object.freeze({
    async initialize() {
      const session = (await request('initialize')) as object
      return { ...session, theme: themeNow(), visible: isVisible() }
    },
    editability: (input: unknown) => request('editability', input),
    transfer: (input: unknown) => request('transfer', input),
    onStorageProblem: storage.onProblem,
    onVisibility: (callback: (isShown: boolean) => void) =>
      subscribe(document, 'visibilitychange', () => callback(isVisible())),
    onTheme: (callback: (theme: string) => void) =>
      subscribe(DARK, 'change', () => callback(themeNow())),
  }),
})
