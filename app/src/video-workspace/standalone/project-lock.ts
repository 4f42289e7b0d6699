/**
 * A lock on a project that other programs take as well. A helper process holds it, so that it ends with whoever dies.
 */
import { spawn } from 'node:child_process'

const MOST_ERROR_TEXT = 4096
const HELD = 'locked\n'

export async function withProjectLock<Result>(
  python: string,
  lockHelper: string,
  lockFile: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  const helper = spawn(python, [lockHelper, lockFile], {
    stdio: 'pipe',
    windowsHide: true,
    env: { ...process.env, PYTHONDONTWRITEBYTECODE: '1' },
  })
  let errorText = ''
  let output = ''
  let isHeld = false
  helper.stderr.setEncoding('utf8').on('data', text => {
    errorText = (errorText + text).slice(-MOST_ERROR_TEXT)
  })
  helper.stdin.on('error', () => {}) // it has ended by itself, which its exit tells
  const exit = new Promise<number | null>(resolve => helper.once('close', resolve))

  try {
    await new Promise<void>((resolve, reject) => {
      helper.once('error', reject)
      helper.stdout.setEncoding('utf8').on('data', text => {
        output = (output + text).slice(0, HELD.length + 1)
        if (output === HELD) resolve()
      })
      exit.then(() => reject(new Error(errorText || '无法取得工程文件锁')))
    })
    isHeld = true
    return await operation()
  } finally {
    helper.stdin.end()
    if (!isHeld) helper.kill()
    const code = helper.pid === undefined ? null : await exit
    // The lock may have been lost in mid-operation, so its result can't be relied on.
    // biome-ignore lint/correctness/noUnsafeFinally: this failure takes the place of the operation's outcome.
    if (isHeld && code !== 0) throw new Error(errorText || '工程文件锁异常退出')
  }
}
