/** open: `-a BUNDLE` starts the application on its own, with the caller's environment, and returns. */
import fs from 'node:fs'
import path from 'node:path'
import type { ToolAnswer } from '../../machine.ts'

export default function open([option, bundle = '']: string[]): ToolAnswer {
  const executable = path.join(bundle, 'Contents', 'MacOS', path.basename(bundle, '.app'))
  if (option !== '-a' || !fs.existsSync(executable))
    return { code: 1, stderr: `Unable to find application named '${bundle}'\n` }
  return { run: ['/bin/sh', '-c', 'setsid "$0" </dev/null >/dev/null 2>&1 &', executable] }
}
