/** taskkill.exe: `/pid N [/T] /F`, over the real processes. */
import fs from 'node:fs'
import type { ToolAnswer } from '../../machine.ts'

export default function taskkill(args: string[]): ToolAnswer {
  const options = args.map(argument => argument.toLowerCase())
  const pid = options[options.indexOf('/pid') + 1] ?? ''
  if (!/^\d+$/.test(pid) || !fs.existsSync(`/proc/${pid}`))
    return { code: 128, stderr: `ERROR: The process "${pid}" not found.\r\n` }
  // Without /F Windows only asks windows to close, and the client's children have none.
  if (!options.includes('/f'))
    return { code: 1, stderr: 'ERROR: This process can only be terminated forcefully.\r\n' }
  const doomed = options.includes('/t') ? treeOf(pid) : [pid]
  return { run: ['/bin/sh', '-c', 'kill -9 "$@"; exit 0', 'taskkill', ...doomed] }
}

function treeOf(root: string): string[] {
  const all = fs.readdirSync('/proc').filter(name => /^\d+$/.test(name))
  const children = Map.groupBy(all, parentOf)
  const below = (pid: string): string[] => [pid, ...(children.get(pid) ?? []).flatMap(below)]
  return below(root)
}

function parentOf(pid: string): string | undefined {
  try {
    return /^PPid:\s*(\d+)/m.exec(fs.readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]
  } catch {
    return undefined // it has ended meanwhile
  }
}
