/** lsregister: `-dump`, `-u PATH...` and `-f PATH`, over the machine's "applications": their identifiers by path. */
import type { Machine, ToolAnswer } from '../../machine.ts'
import plutil from './plutil.ts'

export default function lsregister([command, ...paths]: string[], machine: Machine): ToolAnswer {
  const known = machine.read<Record<string, string>>('applications', {})
  if (command === '-dump') {
    const records = Object.entries(known).map(
      ([path, id]) => `path:  ${path} (0x1a4)\nidentifier:  ${id}\n`,
    )
    return { stdout: records.join(`${'-'.repeat(80)}\n`) }
  }
  for (const path of paths) {
    if (command === '-u') delete known[path]
    else
      known[path] = String(
        plutil(['-extract', 'CFBundleIdentifier', `${path}/Contents/Info.plist`]).stdout ?? '',
      ).trim()
  }
  machine.write('applications', known)
  return {}
}
