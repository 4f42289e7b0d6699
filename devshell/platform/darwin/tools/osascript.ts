/** osascript cannot run a script here. The Dock's is answered as on a Mac whose Dock has no pinned tile. */
import type { ToolAnswer } from '../../machine.ts'

export default function osascript(args: string[]): ToolAnswer {
  if (args.some(text => text.includes('com.apple.dock')))
    return { stdout: '{"status":"not-pinned"}\n' }
  return { code: 1, stderr: 'not available in devshell: this script of osascript\n' }
}
