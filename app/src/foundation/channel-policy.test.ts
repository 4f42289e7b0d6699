/*
 * Checks the lookup of a channel's policy and the validation of policy tables. Lookups use the
 * built-in table unless a validated one is passed in, and both tables and results must be frozen,
 * since callers share them.
 */
import { expect, test } from 'vitest'
import { resolveChannelPolicy, validateChannelPolicies } from './channel-policy'

const HIDDEN = { entry_visibility: 'hidden', default_pet_enabled: true }

test('a channel without a row of its own gets the default policy', () => {
  expect(resolveChannelPolicy('harbor')).toEqual(HIDDEN)
  expect(resolveChannelPolicy('tarnnav')).toEqual(HIDDEN)
  // 'constructor' is a name that plain objects inherit, and ['harbor'] turns into 'harbor' when
  // used as a key. Neither may find a row.
  for (const channel of ['official', 'constructor', '', undefined, ['harbor']]) {
    expect(resolveChannelPolicy(channel)).toEqual({
      entry_visibility: 'normal',
      default_pet_enabled: false,
    })
  }
})

test('no caller can change a policy for the others', () => {
  const table = validateChannelPolicies({ schema_version: 1, channels: { own: { ...HIDDEN } } })
  expect(Object.isFrozen(table) && Object.isFrozen(table.channels)).toBe(true)
  expect(Object.isFrozen(resolveChannelPolicy('own', table))).toBe(true)
  expect(Object.isFrozen(resolveChannelPolicy('other', table))).toBe(true)
})

test.each([
  null,
  { schema_version: 2, channels: {} },
  { schema_version: 1, channels: null },
  { schema_version: 1, channels: [] },
])('refuses the table %j', table => {
  expect(() => validateChannelPolicies(table)).toThrow('Invalid channel policy schema')
})

// The last name has 65 characters and fails for its length alone, as its policy is valid.
test.each([
  ['extra', { ...HIDDEN, more: 1 }],
  ['partial', { entry_visibility: 'normal' }],
  ['unknown', { ...HIDDEN, entry_visibility: 'shown' }],
  ['textual', { ...HIDDEN, default_pet_enabled: 'true' }],
  ['empty', null],
  ['.leading-dot', HIDDEN],
  ['x'.repeat(65), HIDDEN],
])('refuses the entry %s', (channel, policy) => {
  // The valid row shows that one bad entry refuses the whole table.
  const channels = { valid: HIDDEN, [channel]: policy }
  expect(() => validateChannelPolicies({ schema_version: 1, channels })).toThrow(
    `Invalid channel policy: ${channel}`,
  )
})
