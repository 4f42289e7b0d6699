/** ditto: `-x -k ARCHIVE FOLDER` unpacks a ZIP file with its links and permissions. */
import type { ToolAnswer } from '../../machine.ts'

export default function ditto([extract, zip, archive, folder]: string[]): ToolAnswer {
  if (extract !== '-x' || zip !== '-k' || !archive || !folder)
    return { code: 1, stderr: 'ditto: No destination\n' }
  return { run: ['/bin/sh', '-c', 'unzip -q -o "$0" -d "$1" || exit 1', archive, folder] }
}
