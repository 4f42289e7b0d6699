import { expect, test, vi } from 'vitest'
import { createExternalOpener } from './open-external'

const fail = () => {
  throw new Error('x'.repeat(600))
}

test.each([
  ['sync_throw', fail, false],
  ['promise_rejection', async () => fail(), true],
])(
  "the system's failure is reported as %s, without the address's query",
  async (stage, openExternal, succ) => {
    vi.spyOn(console, 'error').mockImplementationOnce(() => {})
    const log = vi.fn()
    const open = createExternalOpener({ shell: { openExternal }, sls: { log } })
    expect(open('https://a.test/?secret')).toEqual({ succ })
    await vi.waitFor(() =>
      expect(log).toHaveBeenCalledExactlyOnceWith({
        action: 'open_external',
        attr: 'fail',
        ext: 'x'.repeat(500),
        ext1: stage,
        ext2: 'https:',
        ext3: 'a.test',
      }),
    )
  },
)
