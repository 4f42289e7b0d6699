/** What becomes of the requests when the page's context, its frame, the floating ball, the login or the work window changes. */
import type { EntryBindingDescriptor } from '../entry-binding'
import { failAll, NO_WINDOW, NOT_ATTACHED } from './endings'
import {
  type AcceptedRequestRecord,
  blockedReason,
  type Handoff,
  hasOtherLogin,
  isHostUsable,
  pendingOf,
  probeAuthentication,
  resolveEntry,
  snapshotOf,
} from './handoff'
import { failActiveAndAdvance, flushPending } from './opening'
import { markAwaitingLogin } from './waits'

/** A field that is left out changes nothing. An update can establish a context; only `clearHostContext` clears it. */
export interface HostUpdate {
  hostState?: Handoff['hostState']
  contextEstablished?: boolean
  entryBinding?: EntryBindingDescriptor | null
}

export function updateHost(handoff: Handoff, update: HostUpdate) {
  const { hostState, contextEstablished, entryBinding } = update
  const isOtherBinding = () =>
    entryBinding !== undefined && entryBinding?.key !== handoff.entryBinding?.key
  if (isOtherBinding()) handoff.identityRevision++

  return handoff.queue.run(async () => {
    const previous = handoff.entryBinding
    if (previous && isOtherBinding()) {
      await failEntry(handoff, previous.key, 'ENTRY_URL_UNAVAILABLE')
      handoff.windowHost.revokeBinding(previous.key)
    }
    if (entryBinding !== undefined) handoff.entryBinding = entryBinding
    if (hostState !== undefined) handoff.hostState = hostState && { ...hostState }
    if (contextEstablished) handoff.contextEstablished = true
    await followHost(handoff)
    return { ok: true, value: snapshotOf(handoff) }
  })
}

/** Fails the requests of the present workspace page. One that came before any context belongs to no page, and stays. */
export async function clearHostContext(handoff: Handoff) {
  if (handoff.contextEstablished || handoff.entryBinding) handoff.identityRevision++
  await handoff.queue.run(async () => {
    const { contextEstablished, entryBinding } = handoff
    handoff.contextEstablished = false
    handoff.hostState = handoff.entryBinding = null
    if (contextEstablished) await failEntry(handoff, entryBinding?.key, 'CONTEXT_CLEARED')
    if (entryBinding) handoff.windowHost.revokeBinding(entryBinding.key)
  })
  if (contextWaiters(handoff).length) await refreshAuthState(handoff)
  return { ok: true, value: snapshotOf(handoff) }
}

export async function refreshAuthState(handoff: Handoff) {
  const auth = await probeAuthentication(handoff)
  await handoff.queue.run(async () => {
    if (handoff.disposed || handoff.contextEstablished) return
    const ofOtherLogin = contextWaiters(handoff).filter(record => hasOtherLogin(record, auth))
    await failAll(handoff, ofOtherLogin, NO_WINDOW, 'AUTH_CONTEXT_CHANGED')
    if (auth.state !== 'signed_out') return
    for (const record of contextWaiters(handoff)) await markAwaitingLogin(handoff, record)
  })
  return { ok: true, value: auth.state }
}

/** After SOURCE_GONE the window serves another purpose: no request of the same workspace page may take it back. */
export function onContextInvalidated(handoff: Handoff, requestId: string, reason: string) {
  const { active, queue } = handoff
  if (reason !== 'SOURCE_GONE' || active?.requestId !== requestId)
    return queue.run(() =>
      failActiveAndAdvance(handoff, requestId, NOT_ATTACHED, 'CONTEXT_INVALIDATED'),
    )
  const batch = [...boundTo(handoff, active.entryKey), active]
  handoff.identityRevision++
  return queue.run(() => failAll(handoff, batch, NOT_ATTACHED, 'CONTEXT_INVALIDATED'))
}

async function followHost(handoff: Handoff) {
  const entry = resolveEntry(handoff)
  if (isHostUsable(handoff)) {
    // From now on the waiting requests belong to this account's page, and no other page can take them over.
    for (const record of pendingOf(handoff)) record.bindingKey ??= entry?.key
    return flushPending(handoff)
  }
  if (!handoff.contextEstablished) return
  const reason = blockedReason(handoff)
  if (entry) await failAll(handoff, pendingOf(handoff), NO_WINDOW, reason)
  await failAll(handoff, [handoff.active], NOT_ATTACHED, reason)
}

async function failEntry(handoff: Handoff, key: string | undefined, reason: string) {
  await failAll(handoff, boundTo(handoff, key), NO_WINDOW, reason)
  await failAll(handoff, [handoff.active], NOT_ATTACHED, reason)
}

function boundTo(handoff: Handoff, key: string | undefined): AcceptedRequestRecord[] {
  return pendingOf(handoff).filter(record => key && record.bindingKey === key)
}

function contextWaiters(handoff: Handoff): AcceptedRequestRecord[] {
  return pendingOf(handoff).filter(record => record.awaiting === 'context')
}
