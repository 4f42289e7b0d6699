/** The probes of computer use, against a real process and a real window. */
import { expect, test } from 'vitest'
import { shareWindows } from '../devshell/wine/fixture.ts'

const windows = await shareWindows()

test('a process is running with its identity, and exited once it has ended', async () => {
  const states = await windows.run(async ({ load, require }) => {
    const { getWindowsProcessState } = load<
      typeof import('../app/src/computer-use/probes/windows-probes.ts')
    >('src/computer-use/probes/windows-probes')
    const child = require('node:child_process').spawn(process.execPath, [
      '-e',
      'setInterval(() => {}, 1000)',
    ])
    const running = getWindowsProcessState(child.pid)
    child.kill()
    await require('node:events').once(child, 'exit')
    return [running, getWindowsProcessState(child.pid), getWindowsProcessState(0x7ffffff0)]
  })
  expect(states).toMatchObject([
    {
      status: 'running',
      identity: expect.stringMatching(/^[a-z]:\\.*node\.exe$/),
      startToken: expect.stringMatching(/^\d{18}$/),
    },
    { status: 'exited' },
    { status: 'exited' },
  ])
})

test('a window is followed from hidden over minimised to destroyed', async () => {
  const states = await windows.run(async ({ load, require }) => {
    const { getWindowsWindowState, showWindowsWindow } = load<
      typeof import('../app/src/computer-use/probes/windows-probes.ts')
    >('src/computer-use/probes/windows-probes')
    const user32 = require('koffi').load('user32.dll')
    const create = user32.func(
      'intptr_t CreateWindowExW(int, str16, str16, int, int, int, int, int, void *, void *, void *, void *)',
    )
    const window = create(0, 'STATIC', 'probe', 0xcf0000, 0, 0, 200, 100, null, null, null, null)
    const look = () => {
      const { pid, ...state } = { pid: 0, ...getWindowsWindowState(window) }
      return { ...state, isOwn: pid === process.pid }
    }
    const seen = [look()]
    user32.func('int ShowWindow(intptr_t, int)')(window, 2)
    seen.push(look())
    showWindowsWindow(window, 9)
    seen.push(look())
    user32.func('int DestroyWindow(intptr_t)')(window)
    return [...seen, look()]
  })
  expect(states).toMatchObject([
    { exists: true, isOwn: true, visible: false },
    { visible: true, iconic: true },
    { visible: true, iconic: false },
    { exists: false },
  ])
})
