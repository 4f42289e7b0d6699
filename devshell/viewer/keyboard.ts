/**
 * The keyboard of the person at the viewer. The played system sees every key, wherever the focus is, and a global shortcut
 * takes its key before any page.
 */
import { shortcuts } from '../desktop/desktop.ts'

export interface PersonKey {
  /** Its place on the keyboard, as browsers name it. */
  code: string
  /** Windows' virtual key code. */
  number: number
  /** The key with the modifiers that are down, in Electron's notation. */
  accelerator: string
}

interface PlayedKeyboard {
  turnKey(key: PersonKey, isDown: boolean): void
  turnShortcut(accelerator: string, isDown: boolean): void
}

const held = new Map<string, PersonKey & { isTaken: boolean }>()
const played = await findKeyboard()

export function turnKey(key: PersonKey, isDown: boolean) {
  const { code, accelerator } = key
  if (!isDown) return release(code)
  if (held.has(code)) return
  const isTaken = shortcuts.has(accelerator)
  held.set(code, { ...key, isTaken })
  played.turnKey(key, true)
  if (isTaken) played.turnShortcut(accelerator, true)
}

/** Whether a shortcut has taken the key, so that no page gets it. */
export const isTaken = (code: string) => held.get(code)?.isTaken === true

/** The person's keys have gone elsewhere, and nobody will tell when they come up. */
export function releaseKeys() {
  for (const code of held.keys()) release(code)
}

function release(code: string) {
  const key = held.get(code)
  if (!key) return
  held.delete(code)
  played.turnKey(key, false)
  if (key.isTaken) played.turnShortcut(key.accelerator, false)
  // A Mac's browser doesn't tell when a key comes up while Command is down.
  if (code.startsWith('Meta')) releaseKeys()
}

async function findKeyboard(): Promise<PlayedKeyboard> {
  if (process.platform === 'darwin') return import('../platform/darwin/keyboard.ts')
  const { turnKey } =
    process.platform === 'win32' ? await import('../platform/win32/keyboard.ts') : { turnKey() {} }
  return {
    turnKey,
    turnShortcut(accelerator, isDown) {
      if (isDown) shortcuts.get(accelerator)?.()
    },
  }
}
