import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { withProjectLock } from './project-lock'

/** Node.js stands in for the interpreter: the host knows only the helper's protocol. */
function lockWith(script: string, operation = async () => 'done') {
  const helper = path.join(scratchFolder(), 'helper.js')
  fs.writeFileSync(helper, script)
  return withProjectLock(process.execPath, helper, 'lock', operation)
}
const UNTIL_END = (then: string) => `process.stdin.resume().on('end', () => { ${then} })\n`
const HOLD = `process.stdout.write('lo', () => setTimeout(() => process.stdout.write('cked\\n'), 20))\n`

test('the operation runs while the helper holds the lock', async () => {
  expect(await lockWith(HOLD + UNTIL_END(''))).toBe('done')
  const fails = lockWith(HOLD + UNTIL_END(''), () => Promise.reject(new Error('operation')))
  await expect(fails).rejects.toThrow('operation')
})

test.for([
  ['it says something else', `console.log('x'); console.log('locked')`, '无法取得工程文件锁'],
  ['it says why', `console.error('busy'); process.exitCode = 2`, 'busy'],
  ['it loses the lock', HOLD + UNTIL_END('process.exitCode = 1'), '工程文件锁异常退出'],
  ['its reason is long', `process.stderr.write('x'.repeat(5000) + 'end')`, /^\n?x{4093}end$/],
])('a failed lock fails the section: %s', async ([, script, message]) => {
  await expect(lockWith(script as string)).rejects.toThrow(message)
})
