/**
 * lsof: `-Fpn -iTCP:PORT -sTCP:LISTEN`. Without the rights of an administrator it knows the user's own programs only.
 */
import { readListeners } from '../../listeners.ts'
import type { ToolAnswer } from '../../machine.ts'

export default function lsof(args: string[]): ToolAnswer {
  const [, port] = /-iTCP:(\d+)/.exec(args.join(' ')) ?? []
  const own = readListeners().filter(each => each.port === Number(port) && isOwn(each.uid))
  const lines = own.map(({ pid, host, port }) => `p${pid}\nn${host}:${port}\n`)
  return { stdout: lines.join(''), code: lines.length ? 0 : 1 }
}

const isOwn = (uid: number) => uid === process.getuid!()
