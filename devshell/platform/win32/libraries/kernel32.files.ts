/** Files of the played Windows. The new file takes over the mode, which stands for the old one's permissions. */
import fs from 'node:fs'

export function ReplaceFileW(replaced: string, replacement: string) {
  try {
    fs.chmodSync(replacement, fs.statSync(replaced).mode)
    fs.renameSync(replacement, replaced)
    return 1
  } catch {
    return 0
  }
}
