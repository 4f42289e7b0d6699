/*
 * Runs the opener with a real preview service and grant store, and changes the world while the
 * user is being asked or between two openings. The fake dialog allows the folder unless a test
 * replaces it, so a refusal comes from the opener's own checks or from the store. `login` and
 * `page` are shared with the attestation, which is how a change made during the question reaches
 * the opener.
 */
import fs from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createLocalFileGrantStore } from '../../bridge/files/grant-store'
import { scratchHome, testPage } from '../preview.fixture'
import { createLocalPreviewService } from '../preview-service'
import { createPreviewOpener } from './preview-opener'

const refusal = (code: string) => ({ succ: false, error: { code } })

function setUp() {
  const home = scratchHome()
  const page = testPage()
  const login = { generation: 0 }
  const getGeneration = () => login.generation
  const service = createLocalPreviewService({
    authorizer: { authorize: async () => true, getIdentityHash: () => 'device', getGeneration },
  })
  onTestFinished(service.dispose)
  const grants = createLocalFileGrantStore({ settingsPath: home.at('state/grants'), log: () => {} })
  const ask = vi.fn(async () => ({ response: 1, checkboxChecked: false }))
  // Built anew at each call: the owner passed in keeps generation 0, while the attestation after
  // the question sees 1 if the login has changed meanwhile.
  const attested = () => ({ ...page.ownerOf(page.top), authorizationGeneration: login.generation })
  const opener = createPreviewOpener({
    service,
    grants,
    dialog: { showMessageBox: ask },
    authenticate: async () => attested(),
    bindVideoRepair: async () => null,
  })
  const open = (localPath: string, directoryAccessFallbackPath?: string) =>
    opener({ localPath, requestDirectoryAccess: true, directoryAccessFallbackPath }, attested())
  return { ...home, page, login, grants, ask, open }
}

type Setting = ReturnType<typeof setUp>
test.each<[string, (setting: Setting) => unknown, string]>([
  ['the login changes', ({ login }) => login.generation++, 'FORBIDDEN'],
  ['the document is replaced', ({ page }) => page.top.routingId++, 'FORBIDDEN'],
  ['the frame goes', ({ page }) => page.removeFrame(page.top), 'FORBIDDEN'],
  ['the store becomes unwritable', ({ write }) => write('state'), 'DIRECTORY_GRANT_FAILED'],
])('nothing is granted when %s during the question', async (_name, happen, code) => {
  const setting = setUp()
  setting.ask.mockImplementation(async () => {
    happen(setting)
    return { response: 1, checkboxChecked: false }
  })
  expect(await setting.open(setting.write('far/a.docx'))).toEqual(refusal(code))
  expect(setting.grants.listDirectories()).toEqual([])
})

test('the decoded path is opened only when nothing has the literal name', async () => {
  const { at, write, open, ask } = setUp()
  const [literal, decoded] = [at('far/a%20b.txt'), write('far/a b.txt', 'decoded')]
  const handled = { succ: true, directoryAccessFallbackHandled: true }
  expect(await open(literal, decoded)).toMatchObject({ ...handled, size: 7 })
  expect(await open(literal, decoded)).toMatchObject({ ...handled, size: 7 })
  // This path exists but isn't the decoding of the first, so it is ignored and the missing literal
  // name decides.
  expect(await open(literal, write('far/other.txt'))).toEqual(refusal('LOCAL_FILE_UNAVAILABLE'))
  expect(ask).toHaveBeenCalledOnce()
  // A dangling link still occupies the literal name, so the decoded file must not be opened in its
  // place. Only Windows heeds the type "junction".
  fs.symlinkSync(at('nowhere'), literal, 'junction')
  expect(await open(literal, decoded)).toMatchObject(refusal('LOCAL_FILE_UNAVAILABLE'))
})
