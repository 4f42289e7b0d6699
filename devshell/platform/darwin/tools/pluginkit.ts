/** pluginkit: match, add, remove and elect, over the machine's "extensions". A removed record takes its election along. */
import type { Machine, ToolAnswer } from '../../machine.ts'
import plutil from './plutil.ts'

type Extensions = Record<string, { id: string; version: string; mark: string }>

export default function pluginkit(args: string[], machine: Machine): ToolAnswer {
  const [command, subject = ''] = args
  const known = machine.read<Extensions>('extensions', {})
  const matching = Object.entries(known).filter(([, { id }]) => id === args.at(-1))
  if (command === '-m')
    return {
      stdout: matching
        .map(
          ([path, { id, version, mark }]) => `${mark}    ${id}(${version})\n\t    Path = ${path}\n`,
        )
        .join('\n'),
    }

  const read = (key: string) =>
    String(plutil(['-extract', key, `${subject}/Contents/Info.plist`]).stdout ?? '').trim()
  if (command === '-r') delete known[subject]
  if (command === '-a')
    known[subject] ??= {
      id: read('CFBundleIdentifier'),
      version: read('CFBundleShortVersionString'),
      mark: ' ',
    }
  if (command === '-e')
    for (const [, record] of matching) record.mark = subject === 'use' ? '+' : '-'
  machine.write('extensions', known)
  return {}
}
