/** What a page sends to an overlay, and what an overlay's page sends back. */
import { expect, test } from 'vitest'
import { parseOfficeModalAction } from './actions'
import { sanitizeOfficeModalPayload as clean, DEFAULT_NOTIFY_AVATAR_URL } from './payload'

const card = { notificationType: 'waitingSessions' }
const notify = (fields: object) => clean({ type: 'session-notify', visible: true, ...fields })

// An item index is required for opening but optional for closing. It has at most two digits here,
// so '07' is read as 7 and '100' is refused. Names are matched by case, and an array holding a
// valid name is no action.
test.each([
  ['copy-link', { action: 'copy-link' }],
  ['notify-later:waitingSessions', { action: 'later', ...card }],
  ['notify-open:waitingSessions:0', { action: 'open-item', ...card, itemIndex: 0 }],
  ['notify-close:waitingSessions:07', { action: 'close', ...card, itemIndex: 7 }],
  ['notify-open:waitingSessions', undefined],
  ['notify-open:waitingSessions:100', undefined],
  ['notify-close:other', undefined],
  ['Close', undefined],
  [['close'], undefined],
])('the action %j', (text, action) => {
  expect(parseOfficeModalAction(text)).toStrictEqual(action)
})

test('a notification keeps the known cards among its first two, with twenty items each', () => {
  // There are 25 entries, of which 20 may stay: the two odd ones and 18 of the 23 plain ones. An
  // entry that is no object becomes a blank item and isn't dropped, so the indexes of the others
  // don't shift.
  const items = [7, { avatarUrl: 'http://plain.test/a.png' }, ...Array(23).fill({ title: 't' })]
  const blank = { title: '', agentName: '', timeLabel: '', avatarUrl: DEFAULT_NOTIFY_AVATAR_URL }
  expect(notify({ cards: [null, { ...card, iconUrl: 'file:///a', items }, card] })).toMatchObject({
    visible: true,
    cards: [{ iconUrl: '', items: [blank, blank, ...Array(18).fill({ title: 't' })] }],
  })
  // The two unknown cards use up both places before they are filtered out, so the known third card
  // is never reached and nothing is left to show.
  expect(notify({ cards: [{}, {}, card] })).toMatchObject({ visible: false })
})

test.each([
  ['width', 5000, 800],
  ['top', '12', 12],
  ['top', 'high', 64],
  ['top', null, 0],
  ['top', { valueOf: 1, toString: 1 }, 64],
  ['textColor', '#AbCdE', '#AbCdE'],
  ['textColor', '#0123456789', '#222222'],
  ['textColor', 'url(https://a.test)', '#222222'],
])('the design %s %j', (key, asked, kept) => {
  expect(notify({ design: { [key]: asked } })).toMatchObject({ design: { [key]: kept } })
})

test('a share dialog gets only its own fields, and a picture only as data', () => {
  const share = (fields: object) => clean({ type: 'share-link', ...fields })
  // A truthy 1 is not true, and the prefix of the picture's address is compared by case.
  expect(share({ visible: 1, qrDataUrl: 'DATA:image/png,' })).toMatchObject({
    visible: false,
    qrDataUrl: '',
  })
  expect(share({ other: 1 })).not.toHaveProperty('other')
  const qrDataUrl = 'data:image/png,'.padEnd(3_000_000, 'A')
  expect(share({ qrDataUrl })).toHaveProperty('qrDataUrl.length', 2 * 1024 * 1024)
  // A name that every plain object inherits must not pass for a known type.
  expect(clean({ type: 'constructor', visible: true })).toBeUndefined()
})
