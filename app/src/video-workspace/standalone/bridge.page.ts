/** Gives the editor page, shown in an ordinary browser, the two objects that the desktop's own bridge gives it. */
import { EDITOR_GONE } from '../shared/editorGone'
import { VIDEO_EDIT_CHANNELS } from '../shared/videoEditApi'
import type { StoredPart } from './editor-storage'

const CAPABILITY = 'orvo-video-capability'
/** Names the host whose entries the browser's storage has. */
const STORED_BY = 'orvo-video-host'
/** A request is limited to half a megabyte, and a character can take six bytes of it. */
const PART_LENGTH = 80_000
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

takeStoredEntries()
handStoredEntriesBack()

/**
 * Once for each host, so that neither a reload nor a second tab puts an older list over a newer one. The editor's script
 * comes next and reads them at once, so this waits for the answer.
 */
function takeStoredEntries() {
  const asking = new XMLHttpRequest()
  asking.open('POST', '/api/workbench', false)
  for (const [name, value] of Object.entries(HEADERS)) asking.setRequestHeader(name, value)
  asking.send(JSON.stringify({ action: 'storage' }))
  if (asking.status !== 200) return // another tab's address, whose capability this one lacks
  const { hostId, entries } = JSON.parse(asking.responseText)
  if (localStorage.getItem(STORED_BY) === hostId) return
  localStorage.clear()
  for (const [key, text] of Object.entries<string>(entries)) localStorage.setItem(key, text)
  localStorage.setItem(STORED_BY, hostId)
}

function handStoredEntriesBack() {
  const changed = new Set<string>()
  let isSending = false
  const { setItem, removeItem } = Storage.prototype
  Storage.prototype.setItem = function (key, text) {
    setItem.call(this, key, text)
    if (this === localStorage) note(key)
  }
  Storage.prototype.removeItem = function (key) {
    removeItem.call(this, key)
    if (this === localStorage) note(key)
  }

  function note(key: string) {
    changed.add(key)
    if (!isSending) void send()
  }

  async function send() {
    isSending = true
    try {
      for (const key of changed) {
        const text = localStorage.getItem(key) ?? undefined
        changed.delete(key)
        for (let start = 0, isLast = false; !isLast; start += PART_LENGTH) {
          isLast = start + PART_LENGTH >= (text?.length ?? 0)
          const part: StoredPart = {
            key,
            text: text?.slice(start, start + PART_LENGTH),
            start,
            isLast,
          }
          await request('store', part).catch(error => {
            changed.add(key) // goes with the next change
            throw error
          })
        }
      }
    } catch {
      // The host has ended, which the editor's own requests tell the user.
    }
    isSending = false
  }
}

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
    onVisibility: (callback: (isShown: boolean) => void) =>
      subscribe(document, 'visibilitychange', () => callback(isVisible())),
    onTheme: (callback: (theme: string) => void) =>
      subscribe(DARK, 'change', () => callback(themeNow())),
  }),
})
