import fs from 'node:fs'
import { expect, test } from 'vitest'
import { createHashLimiter, hashFileInWorker, md5File } from './file-hasher'
import { scratchFolder } from './folder.fixture'

test("gives the digest, or the system's reason why not", async () => {
  const { write, at } = scratchFolder()
  expect(await md5File(write('a', 'abc'))).toBe('900150983cd24fb0d6963f7d28e17f72')
  await expect(md5File(at('absent'))).rejects.toMatchObject({ code: 'ENOENT' })
  await expect(hashFileInWorker(at('a'), 'no-such-digest')).rejects.toThrow(/digest/i)
})

test('a cancelled digest gives up its slot at once, running or waiting', async () => {
  const { write } = scratchFolder()
  const [large, small] = [write('large', ''), write('small', 'abc')]
  fs.truncateSync(large, 1024 ** 3)
  const limiter = createHashLimiter(1)
  const controller = new AbortController()
  const digests = Promise.allSettled([
    md5File(large, { limiter, signal: controller.signal }),
    md5File(large, { limiter, signal: AbortSignal.abort('no error') }),
    md5File(small, { limiter }),
  ])
  controller.abort(new Error('exiting'))
  expect(await digests).toMatchObject([
    { reason: controller.signal.reason },
    { reason: { code: 'FILE_HASH_ABORTED' } },
    { status: 'fulfilled' },
  ])
  expect(limiter.active).toBe(0)
})

test('tasks start in the order of their requests, never more than the limit at once', async () => {
  const limiter = createHashLimiter(2)
  const events: string[] = []
  const task = (name: string) =>
    limiter.run(async () => {
      events.push(`+${name}`)
      await new Promise(setImmediate)
      events.push(`-${name}`)
    })
  await Promise.all([task('a').then(() => task('late')), task('b'), task('c')])
  expect(events.join(' ')).toBe('+a +b -a +c -b +late -c -late')
})
