/**
 * Gives the browser's storage what the host has stored, and the host what the page changes there. What the host hasn't
 * confirmed is remembered, and joined with what other browsers have changed meanwhile.
 */
import { fieldsOf, parseJson } from '../../lib/values'
import { changeBetween, queueKey, readVideoTasks } from '../ui/video/queue'
import type { VideoTask } from '../ui/video/state'
import { typedInputsKey } from '../ui/video/typed-inputs'
import {
  ENTRIES_PATH,
  type EntryWrite,
  SESSION,
  type StoredEntries,
  type WriteAnswer,
} from './editor-entries'
import { joinFields, joinTasks } from './joined-entries.page'

/** These two are joined. Of the others, such as pictures, the host keeps what was written last. */
const LIST = queueKey(SESSION)
const TYPED = typedInputsKey(SESSION)
/** Under this number the host has nothing, so that it answers with its own text. */
const UNKNOWN = -1
const RETRY_MS = 5000

interface EntryRecord {
  /** Which of the host's texts the one here includes. */
  number?: number
  /** That text, if the one here is another. Only kept for what is joined. */
  confirmed?: string
  /** A newer text of the host's, which the editor's page was told of and has yet to store. */
  offered?: { number: number; text: string }
}

const { setItem, removeItem } = Storage.prototype
const read = (key: string) => localStorage.getItem(key) ?? ''
const tasksOf = (text: string) => readVideoTasks(SESSION, text)
const valuesOf = (text: string) => fieldsOf(parseJson(text))

/** Returns when the storage holds what the editor's script, which comes next, reads there. */
export function shareStorage(headers: Record<string, string>) {
  /** Another film's host may have had this address before. */
  let recordKey = 'orvo-video-entries:'
  const sending = new Set<string>()
  /** The editor's pages in this browser take changes of the list from here, and store them. */
  const pages = new BroadcastChannel(LIST)
  /** Why the host couldn't store what it was sent. Empty once it has everything. */
  let problem = ''
  let retry: ReturnType<typeof setTimeout> | undefined
  const listeners = new Set<(problem: string) => void>()

  if (takeEntries()) {
    Storage.prototype.setItem = function (key, text) {
      noteChange(this, key, () => setItem.call(this, key, text))
    }
    Storage.prototype.removeItem = function (key) {
      noteChange(this, key, () => removeItem.call(this, key))
    }
    sendUnconfirmed()
  }

  return {
    /** Tells the present problem too. */
    onProblem(listener: (problem: string) => void) {
      listeners.add(listener)
      listener(problem)
      return () => void listeners.delete(listener)
    },
  }

  /** False for the address of another tab, whose capability this one lacks. */
  function takeEntries(): boolean {
    const asking = new XMLHttpRequest()
    asking.open('GET', ENTRIES_PATH, false)
    for (const [name, value] of Object.entries(headers)) asking.setRequestHeader(name, value)
    asking.send()
    if (asking.status !== 200) return false
    const { film, entries, numbers }: StoredEntries = JSON.parse(asking.responseText)
    recordKey += film
    const record = readRecord()
    const listed = tasksOf(read(LIST))
    const before = record[LIST]?.confirmed ?? read(LIST)
    const tasks = joinTasks(tasksOf(before), listed, tasksOf(entries[LIST] ?? ''))
    const list = JSON.stringify(tasks)
    const isReadable = tasksOf(list).length === tasks.length // one that is too long is read as an empty one
    const next: Record<string, EntryRecord> = {}
    for (const [key, number] of Object.entries(numbers)) next[key] = { number }
    for (const [key, { confirmed }] of Object.entries(record)) {
      if (confirmed === undefined) continue
      const theirs = entries[key] ?? ''
      next[key] = { ...next[key], confirmed: isJoined(key) ? theirs : '' }
      entries[key] = read(key)
      if (key === TYPED) entries[key] = joinTyped(confirmed, theirs)
      else if (key === LIST && isReadable) entries[key] = list
      else if (key === LIST) next[key] = { number: UNKNOWN, confirmed }
    }
    for (const key of Object.keys(localStorage))
      if (key !== recordKey && !entries[key]) localStorage.removeItem(key)
    for (const [key, text] of Object.entries(entries)) if (text) localStorage.setItem(key, text)
    localStorage.setItem(recordKey, JSON.stringify(next))
    const change = changeOf(listed, tasks)
    if (change) pages.postMessage(change) // for other tabs
    return true
  }

  function noteChange(storage: Storage, key: string, change: () => void) {
    if (storage !== localStorage) return change()
    const before = read(key)
    change()
    if (read(key) === before) return
    remember(key, { confirmed: before, ...readRecord()[key] })
    sendUnconfirmed(key)
  }

  /** Also what could not be sent before. */
  function sendUnconfirmed(...keys: string[]) {
    const unsent = unconfirmed()
    if (!unsent.length) report('') // another tab has sent everything
    for (const key of new Set([...keys, ...unsent])) void send(key)
  }

  function unconfirmed(): string[] {
    const record = Object.entries(readRecord())
    return record.flatMap(([key, { confirmed }]) => (confirmed === undefined ? [] : key))
  }

  function report(reason: string) {
    clearTimeout(retry)
    if (reason) retry = setTimeout(sendUnconfirmed, RETRY_MS)
    if (reason === problem) return
    problem = reason
    for (const listener of listeners) listener(problem)
  }

  /**
   * Each entry goes on its own way, so that the list doesn't wait for the pictures. Of several tabs, which share the storage,
   * one at a time sends it.
   */
  async function send(key: string) {
    if (sending.has(key)) return
    sending.add(key)
    await navigator.locks.request(key, async () => {
      try {
        while (!(await isSent(key)));
      } catch {
        // The host has ended, which the editor's own requests tell the user. A known problem is still tried again.
        report(problem)
      }
      sending.delete(key) // not after the lock, since what changes until that is released would not be sent
    })
  }

  /** Returns false when there is more to send now. */
  async function isSent(key: string): Promise<boolean> {
    const { offered, ...known } = readRecord()[key] ?? {}
    const isTaken = offered && !missingTasks(known.confirmed, offered.text)
    const base = isTaken ? { number: offered.number, confirmed: offered.text } : known
    const text = localStorage.getItem(key) ?? undefined
    const write: EntryWrite = { key, text, number: isJoined(key) ? (base.number ?? 0) : undefined }
    const init = { method: 'POST', headers, body: JSON.stringify(write) }
    const response = await fetch(ENTRIES_PATH, init)
    const answer = await response.json()
    if (!response.ok) {
      report(answer.error)
      return true
    }
    const { number, newer }: WriteAnswer = answer
    if (newer === undefined) {
      const isLast = read(key) === (text ?? '')
      remember(key, { number, confirmed: isLast ? undefined : (text ?? '') })
      if (!unconfirmed().length) report('')
      return isLast
    }
    if (key === TYPED) setItem.call(localStorage, key, joinTyped(base.confirmed, newer))
    const missing = key === LIST && missingTasks(base.confirmed, newer)
    if (missing) {
      remember(key, { ...base, offered: { number, text: newer } })
      pages.postMessage(missing) // they store it, which sends the list again
      return true
    }
    remember(key, { number, confirmed: newer })
    return false
  }

  function readRecord() {
    return valuesOf(read(recordKey)) as Record<string, EntryRecord>
  }

  function remember(key: string, entry: EntryRecord) {
    const { confirmed } = entry
    const text = confirmed === undefined || isJoined(key) ? confirmed : ''
    try {
      const record = { ...readRecord(), [key]: { ...entry, confirmed: text } }
      setItem.call(localStorage, recordKey, JSON.stringify(record))
    } catch {
      // The storage is full. The change itself is stored, and is sent now.
    }
  }
}

/** What the list here lacks of the host's newer one, as the editor's pages tell it each other. */
function missingTasks(confirmed = '', newer: string) {
  const listed = tasksOf(read(LIST))
  return changeOf(listed, joinTasks(tasksOf(confirmed), listed, tasksOf(newer)))
}

function changeOf(before: VideoTask[], after: VideoTask[]) {
  const change = changeBetween(before, after)
  return change.tasks.length || change.removed.length ? change : undefined
}

const isJoined = (key: string) => key === LIST || key === TYPED

const joinTyped = (confirmed = '', newer: string) =>
  JSON.stringify(joinFields(valuesOf(confirmed), valuesOf(read(TYPED)), valuesOf(newer)))
