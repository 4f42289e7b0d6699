/** screencapture: `-x -o -l WINDOW FILE`, of the played desktop's other windows. */
import fs from 'node:fs'
import type { ToolAnswer } from '../../machine.ts'
import { findOtherWindow, pictureOfOtherWindow } from '../../other-windows.ts'

export default function screencapture(args: string[]): ToolAnswer {
  const window = findOtherWindow(Number(args[args.indexOf('-l') + 1]))
  if (!window) return { code: 1, stderr: 'could not create image from window\n' }
  fs.writeFileSync(args.at(-1)!, pictureOfOtherWindow(window))
  return {}
}
