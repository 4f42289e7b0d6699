/*
 * Runs page data through the validators and the two functions that build something from it. Most
 * rows start from a valid sample and change a field or two, so that a wrong verdict points at the
 * rule concerned. Validation and copying are checked apart: unknown keys are accepted in a
 * context, and the copy is then expected to drop them.
 */
import { expect, test } from 'vitest'
import { storedContext, validContext, validSettingsPatch } from './context'
import { withSurfaceFlag } from './import-actions'
import { validSessionTarget } from './open-main-target'
import { sampleAction, sampleContext } from './samples.fixture'

/**
 * Names no channel, so it counts as an offer for 'harbor' unless a row adds a channelId.
 */
const OFFER = { catalogId: 'cat', configVersion: '1', assetChecksum: `sha256:${'a'.repeat(64)}` }
const SESSION = { sessionId: 'id', sessionKey: 'key' }
const withPreview = (preview: object) => ({ ...SESSION, preview })
const withAction = (fields: object) => ({ importActions: [sampleAction('a', fields)] })

// The overlong user is one letter and 512 spaces: it would trim to 1 character, but the limit of
// 512 is applied before trimming.
test.each<[string, object, boolean]>([
  ['unknown keys', { other: 1, ...withAction({ extra: 1 }), channelDefaultPet: OFFER }, true],
  ['a blank user', { userId: ' ' }, false],
  ['a user that is too long before trimming', { userId: 'a'.padEnd(513) }, false],
  ['a missing switch', { defaultEnabled: undefined }, false],
  ['an action key twice', { importActions: [sampleAction('a'), sampleAction('a')] }, false],
  [
    '33 actions',
    { importActions: Array.from({ length: 33 }, (_, i) => sampleAction(`${i}`)) },
    false,
  ],
  ['an action that sends a blank query', withAction({ autoSend: true, query: ' ' }), false],
  ['an unknown effort', withAction({ effortLevel: 'most' }), false],
  ['a pet without a checksum', { channelDefaultPet: { ...OFFER, assetChecksum: 'a' } }, false],
])('a context with %s', (_case, fields, isValid) => {
  expect(validContext(sampleContext(fields))).toBe(isValid)
})

// An unnamed offer fails for 'tarnnav' because it falls back to 'harbor'. For 'plain' the names
// match, yet the channel's policy allows no default pet.
test.each([
  ['harbor', undefined, true],
  ['tarnnav', undefined, false],
  ['tarnnav', 'tarnnav', true],
  ['plain', 'plain', false],
])('install channel %s and a default pet for %s', (channel, channelId, isKept) => {
  const context = sampleContext({ channelDefaultPet: { ...OFFER, channelId, other: 1 } })
  expect(storedContext(context, channel).channelDefaultPet).toEqual(
    isKept ? { ...OFFER, channelId: channel } : null,
  )
})

// The last row passes the array [true] as the patch. In the third, one key that is no switch
// refuses the whole patch, although enabled is valid.
test.each([[{}], [{ enabled: null }], [{ enabled: true, position: true }], [[true]]])(
  '%j is no settings patch',
  patch => {
    expect(validSettingsPatch(patch)).toBe(false)
  },
)

test.each<[unknown, boolean]>([
  [null, true],
  [undefined, false],
  [{ url: 'https://work.orvodesk.test/chat' }, true],
  [{ url: 'https://other.test/' }, false],
  [{ ...SESSION, url: '' }, false],
  [{ ...SESSION, sessionId: ' ' }, false],
  [{ ...SESSION, extra: 1 }, false],
  [withPreview({ href: 'C:\\a.pdf', desktopLocalPath: 'C:\\a.pdf', userAttachment: true }), true],
  [withPreview({ href: '/a.pdf', desktopLocalPath: '/b.pdf' }), false],
  [withPreview({ href: 'https://a.test/', desktopLocalPath: 'https://a.test/' }), false],
  [withPreview({ href: 'file:///a.pdf' }), false],
  [withPreview({ href: '/a.pdf', userAttachment: 1 }), false],
])('the target %j', (target, isValid) => {
  expect(validSessionTarget(target)).toBe(isValid)
})

test('an action chooses the surface, and never continues a conversation', () => {
  // Two sid values show that each occurrence is removed; the surface is appended after the
  // parameter that stays.
  const url = 'https://a.test/?sid=1&session=2&sid=3&keep=4'
  expect(withSurfaceFlag(url)).toBe('https://a.test/?keep=4&orvodesk_surface=floating_qa')
  expect(withSurfaceFlag(url, sampleAction('a', { experienceMode: 'work' }))).toContain(
    '=floating_work',
  )
})
