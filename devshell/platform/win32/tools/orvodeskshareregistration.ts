/** The installation's own program that registers the share receivers. */
import type { ToolAnswer } from '../../machine.ts'

export default function register(args: string[]): ToolAnswer {
  return args.join(' ') === '--register' ? { stdout: 'registered\r\n' } : { code: 2 }
}
