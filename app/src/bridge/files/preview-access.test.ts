/*
 * Checks the consent flow for a document's folder, from the test whether a page may ask at all to
 * the links on disk. `authorize` runs the flow with a replaceable message box that agrees by
 * default. The cases follow the flow's order: arguments and roots first, then the prompt, then the
 * disk.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { codedError } from '../../lib/coded-error'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import {
  authorizeLocalPreviewDirectory,
  canRequestLocalPreviewDirectoryAccess,
  localPreviewOpenFailure,
} from './preview-access'

/**
 * The response is the index of the pressed button: 1 allows, 0 cancels.
 */
const allow = async () => ({ response: 1 })
const refusal = (code: string) => ({ succ: false, error: { code } })
const authorize = (localPath: unknown, fallbackPath?: string, showMessageBox: unknown = allow) =>
  authorizeLocalPreviewDirectory({ showMessageBox } as never, {
    window: {} as never,
    localPath,
    fallbackPath,
  })

// `/workspaces` passes because the virtual folder names must end at a slash or at the end of the
// path. The text 'true' is no wish, only the boolean is.
test.each([
  ['/home/a.DOCX', true, true],
  ['/workspaces/a.md', true, true],
  ['/workspace/a.md', true, false],
  ['/home/a.docx', 'true', false],
  ['/home/a.exe', true, false],
  ['a.docx', true, false],
])('%s with the wish %j may ask for its folder: %s', (file, requestDirectoryAccess, mayAsk) => {
  expect(canRequestLocalPreviewDirectoryAccess(file, { requestDirectoryAccess })).toBe(mayAsk)
})

test("a page doesn't learn why a file is unavailable", () => {
  const answers = ['NOT_READY', 'PATH_NOT_ALLOWED'].map(code =>
    localPreviewOpenFailure(codedError(code)),
  )
  expect(answers).toEqual([refusal('NOT_READY'), refusal('LOCAL_FILE_UNAVAILABLE')])
})

// A fallback must differ from the path and be exactly its decoded form. `%.m` begins no escape, so
// decoding `/a/100%.md` throws. In the last case only the decoded path resolves to `/b.md`,
// directly below the root, and that is enough to refuse both.
test.each([
  ['a/b.md', undefined, 'INVALID_ARGUMENT'],
  ['/a/b.md', '/a/b.md', 'INVALID_ARGUMENT'],
  ['/a/b%20.md', '/other/b .md', 'INVALID_ARGUMENT'],
  ['/a/100%.md', '/a/100.md', 'INVALID_ARGUMENT'],
  ['/b.md', undefined, 'DIRECTORY_ROOT_NOT_ALLOWED'],
  ['/a/%2e%2e/b.md', '/a/../b.md', 'DIRECTORY_ROOT_NOT_ALLOWED'],
])('%s (or %s) is refused before the user is asked', async (file, fallback, code) => {
  const ask = vi.fn(allow)
  expect(await authorize(file, fallback, ask)).toEqual(refusal(code))
  expect(ask).not.toHaveBeenCalled()
})

test("the user's refusal is told from a failed prompt, and neither shows whether the file exists", async () => {
  // The file doesn't exist, but this shows only in the last answer, after consent.
  const file = path.resolve('/nowhere/a.md')
  const cancel = vi.fn(async () => ({ response: 0 }))
  expect(await authorize(file, undefined, cancel)).toEqual({ succ: false, cancelled: true })
  const detail = `为预览和编辑“a.md”，需要访问其所在文件夹：\n${path.dirname(file)}`
  expect(cancel).toHaveBeenCalledWith({}, expect.objectContaining({ detail, cancelId: 0 }))
  const broken = () => Promise.reject(new Error('no display'))
  expect(await authorize(file, undefined, broken)).toEqual(refusal('DIRECTORY_AUTH_PROMPT_FAILED'))
  expect(await authorize(file)).toEqual(refusal('DIRECTORY_UNAVAILABLE'))
})

test('the decoded name counts only while nothing has the literal one', async () => {
  const folder = scratchFolder()
  const [literal, decoded] = [path.join(folder, 'a%20b.md'), path.join(folder, 'a b.md')]
  // The order matters: in the first round only the decoded name exists and is taken, in the second
  // both exist and the literal one wins.
  for (const localPath of [decoded, literal]) {
    fs.writeFileSync(localPath, '')
    expect(await authorize(literal, decoded)).toEqual({ succ: true, path: folder, localPath })
  }
})

test.skipIf(process.platform === 'win32')(
  'links are followed, but never out of the folder (needs POSIX)',
  async () => {
    const at = path.join.bind(null, scratchFolder())
    fs.mkdirSync(at('real/below'), { recursive: true })
    for (const file of ['secret.md', 'real/below/a.md', 'real/a b.md'])
      fs.writeFileSync(at(file), '')
    // `alias` leads to `real`, `in.md` to a file further down, `out.md` to one beside the folder,
    // and `a%20b.md` to nothing.
    fs.symlinkSync('real', at('alias'))
    fs.symlinkSync('below/a.md', at('real/in.md'))
    fs.symlinkSync('../secret.md', at('real/out.md'))
    fs.symlinkSync('nowhere', at('real/a%20b.md'))

    // The answer names the real folder, not the alias. The target lies at `below/a.md` relative to
    // it, so it is inside.
    expect(await authorize(at('alias/in.md'))).toEqual({ succ: true, path: at('real') })
    expect(await authorize(at('real/out.md'))).toEqual(refusal('DIRECTORY_DOES_NOT_CONTAIN_FILE'))
    // The dangling link still occupies the literal name, so the existing `a b.md` isn't tried, and
    // resolving the link fails.
    expect(await authorize(at('real/a%20b.md'), at('real/a b.md'))).toEqual(
      refusal('DIRECTORY_UNAVAILABLE'),
    )
  },
)
