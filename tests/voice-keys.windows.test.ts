/** The voice key against Windows' own raw input, with key events that pass through the system. */
import { expect, test } from 'vitest'
import { shareWindows } from '../devshell/wine/fixture.ts'

const windows = await shareWindows()

test('holds, chords, Escape and combinations arrive as raw input', async () => {
  const seen = await windows.run(async ({ load, require }) => {
    const { createWindowsVoiceInput } = load<
      typeof import('../app/src/desktop-voice/keys/windows-input.ts')
    >('src/desktop-voice/keys/windows-input')
    const user32 = require('koffi').load('user32.dll')
    const [ALT, TAB, ESCAPE, V] = [0xa4, 0x09, 0x1b, 0x56]
    const create = user32.func(
      'intptr_t CreateWindowExW(uint32_t, str16, str16, uint32_t, int, int, int, int, intptr_t, intptr_t, intptr_t, void *)',
    )
    const keyEvent = user32.func('void keybd_event(uint8_t, uint8_t, uint32_t, uintptr_t)')
    const peek = user32.func('int PeekMessageW(void *, intptr_t, uint32_t, uint32_t, uint32_t)')
    const hwnd = BigInt(create(0, 'STATIC', '', 0x80000000, 0, 0, 9, 9, 0, 0, 0, null))
    const hooks = new Map<number, (wParam: Buffer, lParam: Buffer) => void>()
    const message = Buffer.alloc(48)
    const pump = setInterval(() => {
      while (peek(message, 0, 0, 0, 1))
        hooks.get(message.readUInt32LE(8))?.(message.subarray(16, 24), message.subarray(24, 32))
    }, 2)
    function BrowserWindow() {
      return {
        getNativeWindowHandle: () => Buffer.from(BigInt64Array.of(hwnd).buffer),
        hookWindowMessage: hooks.set.bind(hooks),
        isDestroyed: () => true,
      }
    }

    const seen: unknown[] = []
    let wake = () => {}
    const note = (event: string) => {
      seen.push(event)
      wake()
    }
    /** Waits for the event that the key causes. */
    const setKey = (key: number, isDown: boolean) =>
      new Promise<void>(resolve => {
        wake = resolve
        keyEvent(key, 0, isDown ? 0 : 2, 0)
      })
    const input = createWindowsVoiceInput({ BrowserWindow, onKey: note } as never)
    input.registerAlt!('AltLeft', () => note('press'))

    void setKey(ALT, true)
    void setKey(ALT, false) // a tap
    await setKey(ALT, true)
    seen.push(input.shortcutPressed('AltLeft'))
    await setKey(TAB, true)
    void setKey(TAB, false)
    await setKey(ALT, false)
    await setKey(ESCAPE, true)
    void setKey(ESCAPE, false)
    void setKey(V, true)
    seen.push(input.shortcutPressed('Control+V'), input.isShortcutDown())
    await setKey(V, false)
    seen.push(
      input.isShortcutDown(),
      input.registerFn(() => {}),
    )
    input.dispose()
    clearInterval(pump)
    return seen.join(' ')
  })
  expect(seen).toBe('press true cancel release cancel true true release false false')
})
