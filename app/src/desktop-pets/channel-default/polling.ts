/** Asks for the install channel's default pet once a minute, until a user without an account has a pet or has chosen. */
import { validChannelDefaultPet } from '../../floating-ball/settings/context'
import { resolveChannelPolicy } from '../../foundation/channel-policy'
import type { Fields } from '../../lib/values'
import type { LoadedDefaultPet } from '../records'

const POLL_INTERVAL_MS = 60_000
const POLL_TIMEOUT_MS = 20_000

export interface AnonymousPetPollingOptions {
  installChannel: string
  loadAnonymousPet(signal: AbortSignal): Promise<LoadedDefaultPet | null>
  /** Whether the ball can be used without an account just now. */
  isAnonymous(): boolean
  profile(): { petSelectionSource: string | null; selectedPetId: string | null }
  contextEpoch(): number
  /** Stores the pet as the channel's default for users without an account. Returns the new policy revision. */
  adopt(descriptor: LoadedDefaultPet['descriptor']): number
  apply(bytes: Buffer, request: Fields): Promise<{ succ: boolean }>
  log(line: string): void
}

export type AnonymousPetPolling = ReturnType<typeof createAnonymousPetPolling>

export function createAnonymousPetPolling(options: AnonymousPetPollingOptions) {
  const { isAnonymous, profile, contextEpoch } = options
  const hasDefaultPet = resolveChannelPolicy(options.installChannel).default_pet_enabled
  const isUndecided = () => isAnonymous() && profile().petSelectionSource === null
  let inFlight: AbortController | undefined
  let nextPoll: NodeJS.Timeout | undefined

  return {
    refreshAnonymousPet,

    cancelAnonymousPet() {
      clearTimeout(nextPoll)
      inFlight?.abort()
      inFlight = undefined
    },
  }

  /** Never fails. */
  async function refreshAnonymousPet() {
    if (!hasDefaultPet || inFlight || !isUndecided() || profile().selectedPetId) return
    clearTimeout(nextPoll)
    const poll = new AbortController()
    inFlight = poll
    const deadline = setTimeout(() => poll.abort(), POLL_TIMEOUT_MS).unref()
    const succeeded = await loadAndApply(poll.signal).catch(() => false)
    clearTimeout(deadline)
    if (!succeeded) options.log('anonymous channel pet unavailable')
    if (inFlight !== poll) return
    inFlight = undefined
    if (isUndecided()) nextPoll = setTimeout(refreshAnonymousPet, POLL_INTERVAL_MS).unref()
  }

  /** Returns false when the pet could not be installed. Without a pet to install it returns true. */
  async function loadAndApply(signal: AbortSignal): Promise<boolean> {
    const epoch = contextEpoch()
    const loaded = await options.loadAnonymousPet(signal)
    if (!loaded || signal.aborted || !isAnonymous() || contextEpoch() !== epoch) return true
    const { descriptor, bytes } = loaded
    if (!validChannelDefaultPet(descriptor)) return true
    const request = {
      ...descriptor,
      contextEpoch: epoch,
      policyRevision: options.adopt(descriptor),
    }
    const archive = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
    return (await options.apply(archive, request)).succ
  }
}
