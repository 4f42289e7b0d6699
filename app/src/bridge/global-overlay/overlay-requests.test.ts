/*
 * Covers the checks between a page's raw request and the overlay: which window openings count,
 * which layouts are readable, and how bounds are fitted into the window.
 */
import { expect, test } from 'vitest'
import { overlayRequest, readLayout, viewBounds } from './overlay-requests'

const SITE = 'https://work.orvodesk.test'
const PAGE = `${SITE}/desktop-overlay.html`

// Only the origins of opener and overlay must match, so the first row passes from /chat. The
// evil.test row has matching origins and fails on trust alone.
test.each([
  ['a'.repeat(80), PAGE, `${SITE}/chat`, true],
  ['a'.repeat(81), PAGE, SITE, false],
  ['a_b', PAGE, SITE, false],
  ['a', `${PAGE}?x=1`, SITE, false],
  ['a', `${PAGE}#x`, SITE, false],
  ['a', `${SITE}/other.html`, SITE, false],
  ['a', PAGE.replace('//', '//user@'), SITE, false],
  ['a', PAGE, 'https://desktop.orvodesk.test', false],
  ['a', 'https://evil.test/desktop-overlay.html', 'https://evil.test', false],
  ['a', PAGE, '', false],
])('the id %s with %s from %s asks for an overlay: %s', (id, url, from, isRequest) => {
  const referrer = { url: from, policy: 'default' } as const
  const request = overlayRequest({ frameName: `orvo-global-overlay:${id}`, url, referrer })
  expect(request).toEqual(isRequest ? { id, url, source: from } : null)
})

test.each([
  ['sheet', {}],
  ['modal', { width: 0 }],
  ['modal', { x: Number.NaN }],
  ['modal', { y: '1' }],
])('the mode %s with %j is no layout', (mode, change) => {
  expect(
    readLayout({ mode, bounds: { x: 0, y: 0, width: 1, height: 1, ...change } }),
  ).toBeUndefined()
})

// In the second row y is 101 * 1.5 = 151.5, rounded to 152, which leaves 800 - 152 = 648 of the
// height; the width of 0.15 rounds to 0 and is raised to 1. The content's own x and y of 50 play
// no part.
test.each([
  [{ x: 5000, y: 10, width: 300, height: 200 }, 1, { x: 1199, y: 10, width: 1, height: 200 }],
  [{ x: -5, y: 101, width: 0.1, height: 900 }, 1.5, { x: 0, y: 152, width: 1, height: 648 }],
])('%j at zoom %d stays inside the window', (bounds, zoom, expected) => {
  expect(viewBounds(bounds, zoom, { x: 50, y: 50, width: 1200, height: 800 })).toEqual(expected)
})
