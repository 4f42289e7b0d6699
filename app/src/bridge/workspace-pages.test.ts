/*
 * Runs each address through all the page tests at once and compares the full list of kinds that
 * accept it. A rule that becomes too wide therefore fails here just like one that becomes too
 * narrow.
 */
import { expect, test } from 'vitest'
import * as pages from './workspace-pages'

const ID = '0123456789abcdef'.repeat(2)
/**
 * The order matters: matching names are joined in this order and compared as one string.
 */
const KINDS = {
  preview: pages.isExactElecPreviewHost,
  cloud: pages.isExactCloudArtifactHost,
  work: pages.isDesktopWorkVmUrl,
  auth: pages.isDesktopAuthWorkVmUrl,
  entry: pages.isDesktopBootstrapEntryUrl,
  browser: pages.isDocumentBrowserEntryUrl,
  document: pages.isDocumentOrigin,
}

// Parsing lowercases the host and drops port 443, so the second row equals the first. The letter
// before the id decides as much as the site: with w only the login test accepts the page, with x
// none does.
test.each([
  [`https://n${ID}.work.orvodesk.test/chat?x`, 'preview work auth document'],
  [`https://C${ID.toUpperCase()}.WORK.orvodesk.test:443`, 'preview work auth document'],
  [`https://n${ID}.vm.orvodesk.test`, 'preview document'],
  [`https://p${ID}.work.orvodesk.test`, 'cloud auth'],
  [`https://${ID}.work.orvodesk.test`, 'cloud auth'],
  [`https://t${ID}.agents.velk.test`, 'cloud'],
  [`https://w${ID}.work.orvodesk.test`, 'auth'],
  ['https://desktop.orvodesk.test/chat', 'entry browser document'],
  ['https://desktop.orvodesk.test/chat/1', 'entry document'],
  ['https://my.vm.orvodesk.test', 'document'],
  [`https://n${ID}.agents.velk.test`, ''],
  [`https://x${ID}.work.orvodesk.test`, ''],
  [`http://n${ID}.work.orvodesk.test`, ''],
  [`https://n${ID}.work.orvodesk.test:8443`, ''],
  [`https://user@n${ID}.work.orvodesk.test`, ''],
  [`https://a.n${ID}.work.orvodesk.test`, ''],
  [`https://n${ID}.work.orvodesk.test.evil.test`, ''],
  ['https://a.desktop.orvodesk.test/chat', ''],
  ['no address', ''],
])('%s is a page of the kinds "%s"', (address, kinds) => {
  const found = Object.entries(KINDS).filter(([, isKind]) => isKind(address))
  expect(found.map(([kind]) => kind).join(' ')).toBe(kinds)
})
