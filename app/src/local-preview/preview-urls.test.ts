/*
 * Runs the two address predicates over tables of addresses, each with the answer it must give. One
 * table tells previews from the web, the other tells Chromium's PDF viewer from its lookalikes.
 */
import { expect, test } from 'vitest'
import { isBuiltinPdfViewerUrl, isLocalPreviewRequestUrl } from './preview-urls'

// The third row needs the lowercasing, as URL parsing keeps capitals in the host of a custom
// scheme.
test.each([
  ['https://orvo-local-preview.invalid', true],
  ['https://a.b.orvo-local-preview.invalid:8443/x?y', true],
  ['custom://TOKEN.ORVO-LOCAL-PREVIEW.INVALID../x', true],
  ['https://xorvo-local-preview.invalid/', false],
  ['https://orvo-local-preview.invalid.example.test/', false],
  ['https://example.test/orvo-local-preview.invalid', false],
  ['orvo-local-preview.invalid', false],
  [undefined, false],
])('%s is a local preview: %s', (url, expected) => {
  expect(isLocalPreviewRequestUrl(url)).toBe(expected)
})

/**
 * Has no path, so that rows can append a port.
 */
const VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai'

test.each([
  [`${VIEWER}/index.html?x`, true],
  [`${VIEWER}:1/index.html`, false],
  [`${VIEWER.replace('//', '//user@')}/`, false],
  ['chrome-extension://other/index.html', false],
  [VIEWER.replace('chrome-extension', 'https'), false],
  [undefined, false],
])('%s is the PDF viewer: %s', (url, expected) => {
  expect(isBuiltinPdfViewerUrl(url)).toBe(expected)
})
