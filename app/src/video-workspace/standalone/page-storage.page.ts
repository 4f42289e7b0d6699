/**
 * The storage of this page alone. It begins with what the host has stored, and the host gets each change. The browser's own
 * storage holds only what the host hasn't confirmed, for the next page that opens there.
 */
import { errorMessage } from '../../lib/coded-error'
import { EDITOR_GONE } from '../shared/editorGone'
import { queueKey, readVideoTasks } from '../ui/video/queue'
import { ENTRIES_PATH, type EntryWrite, SESSION, type TakenFilm } from './editor-entries'
import { joinTasks } from './joined-entries.page'

const LIST = queueKey(SESSION)
const UNCONFIRMED = 'orvo-video-unconfirmed:'
const RETRY_MS = 5000

interface Unconfirmed extends EntryWrite {
  /** Another film's host may have had this address before. */
  film: string
  page: string
  /** What the host has of it. Only kept for what is joined. */
  confirmed?: string
}

/** `post` rejects with the host's reason, and never ends once another page has the film. */
export function createPageStorage(
  { film, page, before, entries }: TakenFilm,
  post: (path: string, body: EntryWrite) => Promise<unknown>,
) {
  const browser = localStorage
  const texts = new Map(Object.entries(entries))
  /** What the host has of the entries that it has yet to get. */
  const confirmed = new Map<string, string>()
  const sending = new Set<string>()
  /** Why the host couldn't store what it was sent. Empty once it has everything. */
  let problem = ''
  const listeners = new Set<(problem: string) => void>()

  takeOver()
  addEventListener('storage', noteTaken)
  // A host that can't store anything says so before the user has changed anything.
  if (page && !confirmed.has(LIST)) confirmed.set(LIST, read(LIST))
  void send(LIST)

  return {
    /** In place of the browser's. */
    storage: {
      getItem: (key: string) => read(key) || null,
      setItem: change,
      removeItem: (key: string) => change(key, ''),
    },

    /** Tells the present problem too. */
    onProblem(listener: (problem: string) => void) {
      listeners.add(listener)
      listener(problem)
      return () => void listeners.delete(listener)
    },
  }

  function read(key: string) {
    return texts.get(key) ?? ''
  }

  /** Takes what earlier pages in this browser couldn't store. */
  function takeOver() {
    const names = Object.keys(browser).filter(name => name.startsWith(UNCONFIRMED))
    // What is taken wholly comes first, or it would replace what is joined.
    const isWhole = (name: string) => name.startsWith(`${UNCONFIRMED}${before}:`)
    for (const name of [...names.filter(isWhole), ...names.filter(name => !isWhole(name))]) {
      const left: Unconfirmed = JSON.parse(browser.getItem(name)!)
      if (left.film !== film) continue
      const text = left.page === before ? left.text : join(left, read(left.key))
      if (text === undefined) continue
      browser.removeItem(name)
      change(left.key, text)
    }
  }

  /** A new page here has taken what this one couldn't store, while the user may still be typing. Only the rest is left. */
  function noteTaken({ key: name, oldValue, newValue }: StorageEvent) {
    if (!name?.startsWith(`${UNCONFIRMED}${page}:`) || newValue !== null) return
    const { key, text }: Unconfirmed = JSON.parse(oldValue!)
    if (read(key) === text) confirmed.delete(key)
    else confirmed.set(key, text)
    remember(key)
  }

  function change(key: string, text: string) {
    const known = read(key)
    if (text === known) return
    texts.set(key, text)
    if (!confirmed.has(key)) confirmed.set(key, known)
    remember(key)
    void send(key)
  }

  /** Each entry goes on its own way, so that the list doesn't wait for the pictures. */
  async function send(key: string) {
    if (sending.has(key)) return
    sending.add(key)
    while (confirmed.has(key)) {
      const text = read(key)
      const known = confirmed.get(key)
      try {
        await post(ENTRIES_PATH, { key, text })
        if (confirmed.get(key) !== known) continue // a new page has taken more than this
        if (read(key) === text) confirmed.delete(key)
        else confirmed.set(key, text)
        remember(key)
        if (!confirmed.size) report('')
      } catch (error) {
        // That the host has ended is told by the editor's own requests.
        const reason = errorMessage(error)
        if (reason !== EDITOR_GONE) report(reason)
        await new Promise(resolve => setTimeout(resolve, RETRY_MS))
      }
    }
    sending.delete(key)
  }

  function remember(key: string) {
    const name = `${UNCONFIRMED}${page}:${key}`
    if (!confirmed.has(key)) return browser.removeItem(name)
    const before = key === LIST ? confirmed.get(key) : undefined
    const entry: Unconfirmed = { film, page, key, text: read(key), confirmed: before }
    try {
      browser.setItem(name, JSON.stringify(entry))
    } catch {
      // The browser's storage is full. The host still gets the entry.
    }
  }

  function report(reason: string) {
    problem = reason
    for (const listener of listeners) listener(problem)
  }
}

const tasksOf = (text: string) => readVideoTasks(SESSION, text)

/** Joins the list with what other pages have stored since. Undefined if it is too long. */
function join(left: Unconfirmed, stored: string): string | undefined {
  const { key, text, confirmed = '' } = left
  if (key !== LIST) return stored
  const tasks = joinTasks(tasksOf(confirmed), tasksOf(stored), tasksOf(text))
  const list = JSON.stringify(tasks)
  return tasksOf(list).length === tasks.length ? list : undefined
}
