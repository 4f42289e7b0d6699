/**
 * Decides when the workspace may invite the user to make the client the default application for a type of document:
 * for one file a type and day. It asks macOS for the change when the user accepts, or at a configured open count.
 */
import { createSerialQueue } from '../../../lib/serial-queue'
import { extensionOf } from '../../formats'
import type { DefaultChangeResult } from '../page/channels'
import { type DefaultOpener, type DefaultOpenerResult, UNKNOWN_DEFAULT } from './opener'
import { openGuideRecord, parseConfig, type Thresholds } from './record'

export interface DefaultGuideOptions {
  recordPath: string
  native: DefaultOpener
  now?: () => Date
  /** With a result after a finished request of the selected file. */
  onChange?: (result?: DefaultChangeResult) => void
}

interface GuideFileState {
  id: string
  path: string
  ext: string
  day: string
  authorized: () => boolean
  shown: boolean
  eligible: boolean
  /** Dismissed by the user. */
  closed: boolean
  /** The client is the default now. */
  complete: boolean
  /** Counts the requests, so that a check which began before one is ignored. */
  revision: number
}

/**
 * The flags that an open on another day resets. The revision is not among them, so checks still
 * running stay comparable.
 */
const FRESH_DAY = { shown: false, eligible: false, closed: false, complete: false }

export function createDefaultGuide({
  recordPath,
  native,
  now = () => new Date(),
  onChange = () => {},
}: DefaultGuideOptions) {
  const record = openGuideRecord(recordPath)
  /** Only files that the page still lists. */
  const states = new Map<string, GuideFileState>()
  // Tokens of opens already counted; the same open told twice must not raise the count.
  const seenTokens = new Set<string>()
  const requests = new Map<string, Promise<void>>()
  // Checks after an open and changes of the default wait in separate queues, so a check can start
  // a change without waiting for it.
  const [openChecks, changes] = [createSerialQueue(), createSerialQueue()]
  let recordRevision = 0
  // Undefined until the page has first told its files; opens before that are kept and sorted out
  // by view().
  let listed: string[] | undefined
  let current = ''
  let activeThresholds: Thresholds | undefined

  const today = () => localDate(now())
  // Having the type as a key is enough: a threshold of null invites but never triggers a request.
  const inScope = ({ ext }: GuideFileState) => record.config?.has(ext) === true
  const wasShownToday = ({ ext }: GuideFileState) => record.shown.get(ext) === today()
  const mayInvite = (state: GuideFileState) =>
    state.id === current && !state.closed && !state.complete && inScope(state)
  // Compares the object, not just the id: a file that was removed and listed again has a new
  // state, and work begun for the old one must stop.
  const isLive = (state: GuideFileState) => states.get(state.id) === state && state.authorized()
  // Tested after each query: the answer is worthless once a request has begun, because that may
  // have changed the default meanwhile.
  const isUndisturbed = (state: GuideFileState, revision: number) =>
    isLive(state) && state.revision === revision && !requests.has(state.id)

  return {
    snapshot,

    /** One from the page's cache says for which types to invite, but never makes the client ask macOS by itself. */
    configure(raw: unknown, fromCache = false) {
      resetMissingRecord()
      const config = parseConfig(raw)
      // Without a usable configuration the thresholds are cleared too, while record.config keeps
      // the types known before.
      activeThresholds = fromCache ? undefined : config
      if (config) {
        record.config = config
        record.write()
      }
      for (const state of states.values()) void offer(state)
      onChange()
    },

    async opened(id: string, token: string, path: string, authorized = () => true) {
      if (!token || seenTokens.has(token)) return
      resetMissingRecord()
      seenTokens.add(token)
      const ext = extensionOf(path)
      if (!ext) return
      const count = (record.counts.get(ext) ?? 0) + 1
      // Equality makes this happen once on the way up: with a threshold of 3 the third open
      // triggers and the fourth does not.
      const triggers = activeThresholds?.get(ext) === count
      record.counts.set(ext, count)
      record.write()
      // The open has been counted by now, even though the page does not list the file.
      if (listed && !listed.includes(id)) return

      const day = today()
      const state = states.get(id) ?? { id, path, ext, day, authorized, revision: 0, ...FRESH_DAY }
      // On the same day the last source is `false`, which Object.assign ignores, so the flags
      // survive. On a new day they are all cleared, including a dismissal.
      Object.assign(state, { day, authorized }, state.day !== day && FRESH_DAY)
      states.set(id, state)
      await openChecks.run(() => checkOpenedFile(state, triggers))
    },

    async view(ids: string[], selected: unknown, authorize?: (id: string) => () => boolean) {
      listed = ids
      for (const state of states.values()) {
        if (!ids.includes(state.id)) states.delete(state.id)
        else if (authorize) state.authorized = authorize(state.id)
      }
      const previous = current
      // A selection that is not listed becomes the empty string, for which there is no state and
      // no invitation.
      current = ids.find(id => id === selected) ?? ''
      const state = states.get(current)
      // Selecting the same file again asks the system only while no invitation is shown or due.
      if (state && (current !== previous || (!state.shown && !state.eligible))) await offer(state)
      return snapshot()
    },

    /** Whether the page may show the invitation now. */
    shown(id: string): boolean {
      resetMissingRecord()
      const state = states.get(id)
      if (!state?.eligible || !mayInvite(state)) return false
      const isFirstToday = !wasShownToday(state)
      // Written before the page shows anything, so a restart on the same day does not invite
      // again.
      if (isFirstToday) {
        record.shown.set(state.ext, today())
        record.write()
      }
      if (state.shown) return true
      // If another file of this type was first today, this one loses its turn. With a.pdf and
      // b.pdf both eligible, the one asked about first gets the invitation.
      if (isFirstToday) state.shown = true
      else state.eligible = false
      onChange()
      return isFirstToday
    },

    dismiss(id: string) {
      const state = states.get(id)
      if (state) state.closed = true
      onChange()
    },

    async request(id: string) {
      const state = states.get(id)
      if (state && inScope(state)) await beginRequest(state, { manual: true })
    },

    async whenIdle() {
      // The order matters: a check may still start a change, which waiting for the changes first
      // would miss.
      await openChecks.whenIdle()
      await changes.whenIdle()
    },
  }

  function snapshot() {
    const state = states.get(current)
    // A file that has shown its invitation stays due although its type now counts as shown today;
    // one that is merely eligible does not.
    const isDue = !!state && (state.shown || (state.eligible && !wasShownToday(state)))
    const visible = isDue && mayInvite(state)
    return { recordRevision, fileId: current, visible, pending: requests.has(current) }
  }

  function resetMissingRecord() {
    if (!record.resetIfMissing()) return
    recordRevision++
    // A file with a running request keeps its flags, so the invitation that the user is answering
    // does not vanish.
    for (const state of states.values())
      if (!requests.has(state.id)) Object.assign(state, { shown: false, eligible: false })
    onChange()
  }

  async function checkOpenedFile(state: GuideFileState, triggers: boolean) {
    if (!isLive(state)) return
    // Taken before the wait; beginRequest raises it, which shows afterwards that the answer is out
    // of date.
    const { revision } = state
    const result = await ask('query', state)
    if (!isUndisturbed(state, revision) || !result.known) return
    if (result.isDefault) return detectedDefault(state)
    await offer(state, result)
    // Not awaited, so that the queue of checks is not held up while the user answers the system.
    if (triggers && state.revision === revision) void beginRequest(state, { manual: false })
  }

  // A caller that has just queried passes its answer as `checked`, which saves a second query.
  async function offer(state: GuideFileState, checked?: DefaultOpenerResult) {
    if (!mayInvite(state) || requests.has(state.id)) return
    const { revision } = state
    const result = checked ?? (await ask('query', state))
    if (!isUndisturbed(state, revision) || !result.known) return
    if (result.isDefault) return detectedDefault(state)
    // All asked again, since during the query the user may have selected another file, dismissed
    // this one or seen the invitation elsewhere.
    if (!mayInvite(state) || state.shown || state.eligible || wasShownToday(state)) return
    state.eligible = true
    onChange()
  }

  function detectedDefault(state: GuideFileState) {
    // Only a visible difference is announced, so repeated checks of a file that is already the
    // default stay silent.
    const isNews = state.eligible || (state.shown && !state.complete)
    state.eligible = false
    if (state.shown) state.complete = true
    if (isNews) onChange()
  }

  function beginRequest(state: GuideFileState, { manual }: { manual: boolean }): Promise<void> {
    const running = requests.get(state.id)
    // A second request for the file gets the same promise, also when one was automatic and the
    // other is manual.
    if (running) return running
    state.revision++
    const job = changes
      .run(() => changeDefault(state, manual))
      .finally(() => {
        requests.delete(state.id)
        onChange()
      })
    // Still in time: `finally` runs its callback asynchronously, so the entry is there before it
    // is deleted.
    requests.set(state.id, job)
    onChange()
    return job
  }

  async function changeDefault(state: GuideFileState, manual: boolean) {
    // The change may have waited in the queue while the page stopped listing the file.
    if (!isLive(state)) return
    let result = await ask('query', state)
    if (!isLive(state)) return
    if (result.known && !result.isDefault) {
      await ask('set', state)
      result = await ask('query', state) // the user may have refused
    } else {
      if (result.known) {
        state.eligible = false
        state.complete ||= state.shown
      }
      // An automatic request with nothing to change ends silently. A manual one goes on to report:
      // success if the client is the default already, failure if the system could not tell.
      if (!manual) return
    }
    if (!isLive(state)) return
    const success = result.known && result.isDefault
    state.complete ||= success
    // If the user has moved to another file, the page is told to refresh but gets no result.
    onChange(state.id === current ? { fileId: state.id, success } : undefined)
  }

  function ask(operation: 'query' | 'set', { path }: GuideFileState) {
    // A rejected call becomes an unknown answer, so callers test `known` instead of catching.
    return native(operation, path).catch(() => UNKNOWN_DEFAULT)
  }
}

export type DefaultGuide = ReturnType<typeof createDefaultGuide>

/**
 * Uses the local calendar, so "a day" ends at the user's midnight and not at that of UTC. 9 March
 * 2026 gives 2026-03-09.
 */
function localDate(date: Date): string {
  const [month, day] = [date.getMonth() + 1, date.getDate()].map(n => `${n}`.padStart(2, '0'))
  return `${date.getFullYear()}-${month}-${day}`
}
