/** Gives the editor page, shown in an ordinary browser, the two objects that the desktop's own bridge gives it. */
import { EDITOR_GONE } from '../shared/editorGone'
import { VIDEO_EDIT_CHANNELS } from '../shared/videoEditApi'
import { coverEditor } from './cover.page'
import { PAGE_HEADER, TAKE_PATH, TAKEN, type TakenFilm } from './editor-entries'
import { createPageStorage } from './page-storage.page'

const CAPABILITY = 'orvo-video-capability'
const DARK = matchMedia('(prefers-color-scheme: dark)')

const capability = location.hash.slice(1) || sessionStorage.getItem(CAPABILITY) || ''
if (capability) sessionStorage.setItem(CAPABILITY, capability)
history.replaceState(null, '', location.pathname) // out of the address bar

const HEADERS = { 'Content-Type': 'application/json', Authorization: `Bearer ${capability}` }

const film = takeFilm()
/** Whether another page has taken the film since. This one then stands still: its requests never end. */
let isTaken = false
const NEVER = new Promise<never>(() => {})

/** At once, since the editor's script, which comes next, reads the storage. */
function takeFilm(): TakenFilm {
  const asking = new XMLHttpRequest()
  asking.open('POST', TAKE_PATH, false)
  for (const [name, value] of Object.entries(HEADERS)) asking.setRequestHeader(name, value)
  asking.send('{}')
  if (asking.status === 200) return JSON.parse(asking.responseText)
  return { film: '', page: '', entries: {} } // the address of another tab: its capability is missing here
}

async function post(path: string, body: unknown): Promise<unknown> {
  if (isTaken) return NEVER
  const headers = { ...HEADERS, [PAGE_HEADER]: film.page }
  const init = { method: 'POST', headers, body: JSON.stringify(body) }
  const response = await fetch(path, init).catch(() => {
    throw new Error(EDITOR_GONE)
  })
  const answer = await response.json()
  if (response.status === TAKEN) return standStill()
  if (!response.ok) throw new Error(answer?.error || '视频操作失败')
  return answer
}

function standStill() {
  if (!isTaken) coverEditor(() => fetch('/api/ping', { headers: HEADERS }).then(({ ok }) => ok))
  isTaken = true
  document.dispatchEvent(new Event('visibilitychange')) // pauses the film
  return NEVER
}

const request = (action: string, input?: unknown) => post('/api/workbench', { action, input })
const themeNow = () => (DARK.matches ? 'dark' : 'light')
const isVisible = () => !document.hidden && !isTaken

function subscribe(target: EventTarget, event: string, listener: () => void) {
  target.addEventListener(event, listener)
  return () => target.removeEventListener(event, listener)
}

const { storage, onProblem } = createPageStorage(film, post)
Object.defineProperty(window, 'localStorage', { value: storage })
/** Views in the client tell each other here what has changed in their list. These pages have one each. */
class SilentChannel extends BroadcastChannel {
  constructor() {
    super(film.page)
  }
}

const actions = Object.keys(VIDEO_EDIT_CHANNELS).map(action => [
  action,
  (input: unknown) => request(action, input),
])

Object.assign(window, {
  BroadcastChannel: SilentChannel,
  workGui: Object.freeze({ videoEdit: Object.freeze(Object.fromEntries(actions)) }),
  orvoVideoHost: Object.freeze({
    async initialize() {
      const session = (await request('initialize')) as object
      return { ...session, theme: themeNow(), visible: isVisible() }
    },
    editability: (input: unknown) => request('editability', input),
    transfer: (input: unknown) => request('transfer', input),
    onStorageProblem: onProblem,
    onVisibility: (callback: (isShown: boolean) => void) =>
      subscribe(document, 'visibilitychange', () => callback(isVisible())),
    onTheme: (callback: (theme: string) => void) =>
      subscribe(DARK, 'change', () => callback(themeNow())),
  }),
})
