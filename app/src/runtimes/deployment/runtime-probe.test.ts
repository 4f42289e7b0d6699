/*
 * Runs small shell scripts through the real probe and pins the exact result for each way a program
 * can end. The scripts are written to a scratch folder, so no installed runtime is needed.
 */
import { expect, test } from 'vitest'
import { scratchFolder } from '../archives/folder.fixture'
import { createRuntimeProbe } from './runtime-probe'

const unixTest = test.skipIf(process.platform === 'win32')

// In the second case 12.4 is not x.y.z, so the version comes from stderr. In the fourth, the
// printed 1.0.0 is dropped because the exit code makes it a failure.
unixTest.each([
  ['echo v22.1.0', true, '22.1.0', 'ok'],
  ['echo 12.4; echo git version 2.55.0.windows.1 >&2', true, '2.55.0', 'ok'],
  ['true', true, null, 'unparsed'],
  ['echo 1.0.0; exit 3', false, null, 'spawn-failed:3'],
  ['exec yes', false, null, 'spawn-failed:ERR_CHILD_PROCESS_STDIO_MAXBUFFER'],
])('a program that does `%s` (needs POSIX)', async (script, ok, version, reason) => {
  const { at, write } = scratchFolder()
  write('bin/tool', `#!/bin/sh\n${script}\n`, 0o755)
  expect(await createRuntimeProbe().probe(at(), ['bin/tool'])).toEqual({ ok, version, reason })
})

unixTest('a program that is absent, empty or hangs is an answer too (needs POSIX)', async () => {
  const { at, write } = scratchFolder()
  write('empty', '', 0o755)
  // The ignored TERM survives exec, so only a SIGKILL ends the sleep at the time limit.
  write('hangs', '#!/bin/sh\ntrap "" TERM\nexec sleep 600\n', 0o755)
  const { probe } = createRuntimeProbe({ timeoutMs: 100 })
  const reasonOf = async (...command: string[]) => (await probe(at(), command)).reason
  expect(await reasonOf()).toBe('no-probe')
  expect(await reasonOf('absent')).toBe('stat-failed:ENOENT')
  expect(await reasonOf('empty')).toBe('missing')
  expect(await reasonOf('hangs')).toMatch(/^spawn-failed:/)
})
