/** File delivery in the page's world. The installer runs from its text alone, as in a page. */
import vm from 'node:vm'
import { expect, test, vi } from 'vitest'
import { installPageCompatibility } from './compatibility.page'
import type { PageFileDelivery } from './file-delivery'

const DIRECT = { actionKey: 'direct_zento_work_query' }
const NEWEST = { protocolVersion: 2, directPayload: true, optionalFilesForDirectAction: true }
const RECORD = { bytes: new TextEncoder().encode('content'), name: 'a.txt', type: 'text/plain' }

function openPage(capabilities?: object) {
  const window = {
    open() {},
    external: { GetLocalFilePath: (_file: File) => '' },
    onDesktopFilesDrop: vi.fn((_files: File[], _params: object): unknown => undefined),
    desktopFilesDropCapabilities: capabilities,
  }
  // The function is turned into text and evaluated in a fresh context whose globals, beyond the
  // language's own, are just these three. A reference from the installer to an import or a module
  // constant would therefore throw here, as it would in a real page.
  const install = vm.runInNewContext(`(${installPageCompatibility})`, { window, File, WebSocket })
  const parts = { createShim: () => ({ createFallbackCircuit() {} }), createLocalClient() {} }
  const delivery: PageFileDelivery = install({ external: window.external }, {}, parts)
  return { window, delivery }
}

// Rows one to three each miss one condition for a direct action: any declaration, protocol version
// 2, or the flag for optional files. Row four shows that a `skills` key counts even when its value
// is undefined. Row five declares skills, so the check gets past them and stops at the
// transmission parameters.
test.each([
  [DIRECT, undefined, 'DIRECT_PAYLOAD'],
  [DIRECT, { ...NEWEST, protocolVersion: 1 }, 'DIRECT_PAYLOAD'],
  [DIRECT, { ...NEWEST, optionalFilesForDirectAction: undefined }, 'DIRECT_PAYLOAD'],
  [{ ...DIRECT, skills: undefined }, NEWEST, 'SKILLS'],
  [{ skills: [], transmissionParams: {} }, { skills: true }, 'TRANSMISSION_PARAMS'],
])('%o is kept from a page that declares %o', async (params, capabilities, what) => {
  const { window, delivery } = openPage(capabilities)
  await expect(delivery.deliver([RECORD], params)).rejects.toThrow(`${what}_UNSUPPORTED`)
  expect(window.onDesktopFilesDrop).not.toHaveBeenCalled()
})

test('delivered files keep their content, and their path without showing it', async () => {
  const { window, delivery } = openPage(NEWEST)
  const forwarded = { ...RECORD, localPath: '/chat.zip', wechatForwardedContent: { count: 2 } }
  await delivery.deliver([RECORD, forwarded], DIRECT)
  const [files, params] = window.onDesktopFilesDrop.mock.calls[0]!
  expect(params).toBe(DIRECT)
  expect(await files[0]!.text()).toBe('content')
  // The stub from `openPage` returns an empty path for any file, so '/chat.zip' can come only from
  // the function that the installer put in its place.
  expect(files.map(window.external.GetLocalFilePath)).toEqual(['', '/chat.zip'])
  expect(Object.keys(files[1]!)).toEqual([])
  // `Reflect.set` reports a refused write as false, where a plain assignment in a module would
  // throw.
  expect(Reflect.set(files[1]!, 'wechatForwardedContent', null)).toBe(false)
  expect(files[1]).toMatchObject({ name: 'a.txt', wechatForwardedContent: { count: 2 } })
})

test("a delivery fails with the page's callback, and when the page has none any more", async () => {
  const { window, delivery } = openPage()
  window.onDesktopFilesDrop.mockRejectedValue(new Error('busy'))
  await expect(delivery.deliver([RECORD], {})).rejects.toThrow('busy')
  // The callback is removed after the installer ran, so a reference kept from that time would
  // wrongly still look ready.
  Reflect.deleteProperty(window, 'onDesktopFilesDrop')
  expect(delivery.isReady()).toBe(false)
  await expect(delivery.deliver([RECORD], {})).rejects.toThrow()
})
