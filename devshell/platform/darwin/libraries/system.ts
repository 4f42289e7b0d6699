/** The C library of the played Mac. */
import { spawnSync } from 'node:child_process'

const COPYFILE_METADATA = 0x7

export function copyfile(from: string, to: string, _state: null, flags: number) {
  if (flags !== COPYFILE_METADATA) throw new Error('not available in devshell: copyfile of content')
  const { status } = spawnSync('/usr/bin/cp', ['--attributes-only', '--preserve=all', from, to])
  return status === 0 ? 0 : -1
}
