/*
 * Resolves written paths against files in a scratch home and compares each result with one short
 * text. An admitted path becomes its virtual path and policy root, and a refused one its error
 * code. The tables map each written path to that text, so one entry holds both the input and the
 * verdict. Files are written before a table runs, because the policy resolves links and reads file
 * states on the disk.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchHome } from '../preview.fixture'
import { type PathPolicyOptions, resolveLocalPreviewPath } from './path-policy'

/**
 * Five segments that fit the first layout. A file needs at least a sixth, as the layout's root
 * itself is not admitted.
 */
const PROJECT = 'agents/main/.od/projects/p1'
const [INVALID, NOT_ALLOWED] = ['INVALID_LOCAL_PATH', 'LOCAL_PATH_NOT_ALLOWED']

/** The virtual path and the policy root, or the code of the refusal. */
const outcome = (value: string, options?: PathPolicyOptions) =>
  resolveLocalPreviewPath(value, options).then(
    file => `${file.normalizedVirtualPath} in ${file.policyRootRelativePath}`,
    error => error.code,
  )

async function expectOutcomes(cases: Record<string, string>, options?: PathPolicyOptions) {
  // The cases run one after another and softly, so one failure does not hide the rest. The label
  // is cut because one path is over 8192 characters long.
  for (const [value, expected] of Object.entries(cases))
    expect.soft(await outcome(value, options), value.slice(0, 200)).toBe(expected)
}

test('a virtual path reaches projects and attached documents, and nothing else', async () => {
  const { at, write } = scratchHome()
  // This must come before the first write: the workspace folder does not exist yet, so its real
  // path cannot be found.
  expect(await outcome(`/${PROJECT}/a.html`)).toBe('WORKSPACE_UNAVAILABLE')
  const ofUser = 'agents/7/main/.od/projects/p1'
  for (const name of [`${PROJECT}/sub/a b.html`, `${ofUser}/a`, 'attachments/document/a', 'key'])
    write(`.orvodesk/workspace/${name}`)
  // The bare project has five segments, not more than five, so no layout fits. A bare "/workspace"
  // keeps no segment at all after the shift and is malformed instead.
  await expectOutcomes({
    [`/${PROJECT}/sub/a%20b.html`]: `/workspace/${PROJECT}/sub/a b.html in ${PROJECT}`,
    [`/workspace/${ofUser}/a`]: `/workspace/${ofUser}/a in ${ofUser}`,
    [at(`.orvodesk/workspace/${ofUser}/a`)]: `/workspace/${ofUser}/a in ${ofUser}`,
    '/attachments/document/a': '/workspace/attachments/document/a in attachments/document',
    [`/${PROJECT}/missing`]: 'LOCAL_FILE_NOT_FOUND',
    [`/${PROJECT}/sub`]: 'LOCAL_FILE_UNAVAILABLE',
    [`/${PROJECT}`]: NOT_ALLOWED,
    '/workspace/key': NOT_ALLOWED,
    [at('.orvodesk/workspace/key')]: NOT_ALLOWED,
    '/workspace': INVALID,
  })
  // Decoding comes before the split, so "..%2f.." turns into two segments that are each judged.
  for (const name of ['..', '%2e%2e', '..%2f..', '.', '', '..%5c..', 'a:b', 'C%3A', '%00', '%zz'])
    await expectOutcomes({ [`/${PROJECT}/${name}/key`]: INVALID })
})

test('an absolute path is admitted only below a root', async () => {
  const { home, at, write } = scratchHome()
  const settings = { preferredArtifactRoot: ` ${at('preferred')} ` }
  write('.orvodesk/storage-settings.json', JSON.stringify(settings))
  // The disk's root and the relative folder must both drop out of the list. If the disk's root
  // stayed, the refused files below would be admitted.
  const trustedDirectoryRoots = [at('granted'), path.parse(home).root, 'relative']
  const foreign = path.sep === '/' ? 'C:\\a.txt' : '/tmp/a.txt'
  // The part after "in" is the file's folder relative to its root, so it is empty for a file
  // directly in the root. "granted-too" only shares its beginning with "granted"; the relative
  // path starts with ".." and is refused.
  await expectOutcomes(
    {
      [write('Downloads/AI_OutPut/x/a.png')]: '/artifact/x/a.png in x',
      [write('.orvodesk/generated_office_files/a.txt')]: '/artifact/a.txt in ',
      [write('.orvodesk/notes/a.PDF')]: '/artifact/notes/a.PDF in notes',
      [write('granted/a.json')]: '/artifact/a.json in ',
      [write('preferred/b.json')]: '/artifact/b.json in ',
      [write('.orvodesk/secret.json')]: NOT_ALLOWED,
      [write('granted-too/a.txt')]: NOT_ALLOWED,
      [`${at('granted')}/../granted-too/a.txt`]: NOT_ALLOWED,
      [foreign]: 'LOCAL_PATH_PLATFORM_MISMATCH',
    },
    { trustedDirectoryRoots },
  )
  const malformed = ['', 'a.txt', 'FILE:///a', '\\\\host\\share', '//host/share', '\\\\?\\C:\\a']
  for (const value of [...malformed, '//./NUL', at('a'.repeat(8192))])
    await expectOutcomes({ [value]: INVALID })
})

test.skipIf(process.platform === 'win32')('no link leads out of a root (needs POSIX)', async () => {
  const { at, write } = scratchHome()
  const [project, artifacts] = [`.orvodesk/workspace/${PROJECT}`, 'Downloads/AI_OutPut']
  const secret = write('secret.txt')
  write(`${project}/a`)
  // The target stays inside the workspace but lies in a sibling project, so only the check against
  // the policy root catches it.
  fs.symlinkSync(write(`${project}-other/b`), at(`${project}/link`))
  fs.symlinkSync(secret, path.join(path.dirname(write(`${artifacts}/a:b`)), 'link'))
  // As written, the path lies below the granted folder. That folder's real path is the disk's
  // root, so it is skipped and no root is left.
  fs.symlinkSync('/', at('disk'))
  await expectOutcomes(
    {
      [`/${PROJECT}/link`]: 'LOCAL_PATH_ESCAPE',
      [at(`${artifacts}/link`)]: 'LOCAL_PATH_ESCAPE',
      [at(`${artifacts}/a:b`)]: INVALID,
      [at(`disk${secret}`)]: NOT_ALLOWED,
    },
    { trustedDirectoryRoots: [at('disk')] },
  )
  // A grant for the exact file skips the roots, so the same link is now followed. The virtual name
  // is the link's, not the target's.
  const granted = await outcome(at(`${artifacts}/link`), { allowExactAbsolutePath: true })
  expect(granted).toBe('/granted-file/link in ')
})

test('the admission hook hears once of an admitted path, and never of a refused one', async () => {
  const { at, write } = scratchHome()
  write('Downloads/AI_OutPut/a')
  const withFileAccess = vi.fn<Required<PathPolicyOptions>['withFileAccess']>((_, read) => read())
  const missing = at('Downloads/AI_OutPut/missing')
  const cases = { [at('elsewhere')]: NOT_ALLOWED, [missing]: 'LOCAL_FILE_NOT_FOUND' }
  // Both "Downloads" and the default folder in it admit the missing file, yet the hook runs once.
  // The other path is refused before the hook.
  await expectOutcomes(cases, { withFileAccess, trustedDirectoryRoots: [at('Downloads')] })
  expect(withFileAccess.mock.calls.map(([candidate]) => candidate)).toEqual([missing])
})
