/** killall ends nothing: the played system's programs do not run, and those of Linux must not be hit. */
import type { ToolAnswer } from '../../machine.ts'

export default function killall(): ToolAnswer {
  return { code: 0 }
}
