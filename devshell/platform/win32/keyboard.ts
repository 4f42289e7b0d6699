/** The played Windows' keyboard under the hands of a person. */
import { setKey } from './libraries/user32.raw-input.ts'

/** Windows tells the two keys apart, and browsers' numbers don't. */
const ALT_KEYS: Record<string, number> = { AltLeft: 0xa4, AltRight: 0xa5 }

export function turnKey({ code, number }: { code: string; number: number }, isDown: boolean) {
  setKey(ALT_KEYS[code] ?? number, isDown)
}
