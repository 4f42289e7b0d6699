/** What differs between install channels, from the policy table that ships with the client. */
import shippedTable from '../../channel-policies.json'
import { CHANNEL_PATTERN } from './install-channel/install-channel-names'

interface ChannelPolicy {
  readonly entry_visibility: 'normal' | 'hidden'
  readonly default_pet_enabled: boolean
}

interface ChannelPolicyTable {
  readonly schema_version: number
  readonly channels: Readonly<Record<string, ChannelPolicy>>
}

export const CHANNEL_ID = CHANNEL_PATTERN

const DEFAULT_POLICY: ChannelPolicy = Object.freeze({
  entry_visibility: 'normal',
  default_pet_enabled: false,
})

const POLICIES = validateChannelPolicies(shippedTable)

export const CHANNEL_POLICY_VERSION = POLICIES.schema_version

export function resolveChannelPolicy(
  channel: unknown,
  { channels }: ChannelPolicyTable = POLICIES,
): ChannelPolicy {
  return typeof channel === 'string' && Object.hasOwn(channels, channel)
    ? channels[channel]!
    : DEFAULT_POLICY
}

/** Gives the same table back, frozen, or throws on the first entry that is not a policy. */
export function validateChannelPolicies(candidate: unknown): ChannelPolicyTable {
  const table = candidate as ChannelPolicyTable | null | undefined
  const channels = table?.channels
  if (
    table?.schema_version !== 1 ||
    !channels ||
    typeof channels !== 'object' ||
    Array.isArray(channels)
  ) {
    throw new Error('Invalid channel policy schema')
  }
  for (const [channel, policy] of Object.entries(channels)) {
    if (!CHANNEL_ID.test(channel) || !isChannelPolicy(policy)) {
      throw new Error(`Invalid channel policy: ${channel}`)
    }
    Object.freeze(policy)
  }
  Object.freeze(channels)
  return Object.freeze(table)
}

function isChannelPolicy(policy: ChannelPolicy | null): boolean {
  return (
    !!policy &&
    ['normal', 'hidden'].includes(policy.entry_visibility) &&
    typeof policy.default_pet_enabled === 'boolean' &&
    Object.keys(policy).length === 2
  )
}
