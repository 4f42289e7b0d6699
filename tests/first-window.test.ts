/** What the first window shows, and where, if things have changed since the last start. */
import { expect, test } from 'vitest'
import type { Behaviour } from '../sandbox/routes.ts'
import { openWorkspace, quit } from './client.ts'

const SERVICES = ['/api/vude/my', '/api/user/info', '/logstores/orvobot/track']

test('a signed-in user gets the launcher even when services stay silent or answer nonsense', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  // The keys are the reasons expected in the client's log. The second answer is valid JSON with
  // wrong types inside: an object as uid, and a list holding null, a number and an entry whose url
  // is a number.
  const answers: Record<string, Behaviour['answers'][string]> = {
    my_timeout: { hang: true },
    not_bound: { body: '{"data":{"uid":{},"list":[null,7,{"type":4,"url":5}]}}' },
  }
  for (const [reason, answer] of Object.entries(answers)) {
    // Replaces the whole table before the client opens, so nothing of the previous round's answers
    // remains when it asks.
    workspace.behaviour.answers = Object.fromEntries(SERVICES.map(service => [service, answer]))
    const client = workspace.open({ signedIn: true })
    await client.written(`SUMMARY decision=parent reason=${reason}`)
    await client.written('stage=window-ready')
    expect(await quit(client)).toBe(0)
  }
})

test('the window comes back where it was, and into view when its display is gone', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const place = { x: 100, y: 50, width: 1000, height: 700 }
  // Every call starts a new client on the same workspace, so it sees what the previous one stored.
  // The normal bounds are those of the window when not maximized, even while it is maximized.
  const look = async () => {
    const client = await workspace.start()
    const shape = await client.evaluate(({ mainWindow }) => {
      const window = mainWindow()
      const zoom = window.webContents.getZoomFactor()
      return { zoom, isMaximized: window.isMaximized(), ...window.getNormalBounds() }
    })
    return { client, shape }
  }
  const start = await look()
  expect(start.shape).toMatchObject({ zoom: 1, isMaximized: true, width: 1280, height: 800 })
  // The window is unmaximized first, so that the new bounds apply to its normal state.
  await start.client.evaluate(({ mainWindow }, place) => {
    const window = mainWindow()
    window.unmaximize()
    window.setBounds(place)
  }, place)
  await quit(start.client)

  const second = await look()
  expect(second.shape).toEqual({ zoom: 1, isMaximized: false, ...place })
  await second.client.evaluate(({ mainWindow }) => {
    const window = mainWindow()
    window.maximize()
    window.webContents.setZoomFactor(1.25)
  })
  await quit(second.client)

  const third = await look()
  // Maximized again, yet the normal bounds are still the earlier place: both are remembered side
  // by side.
  expect(third.shape).toEqual({ zoom: 1.25, isMaximized: true, ...place })
  await third.client.evaluate(({ mainWindow }) => {
    const window = mainWindow()
    window.unmaximize()
    window.setPosition(2500, 50) // on a second display
    window.webContents.setZoomFactor(1)
  })
  await quit(third.client)
  // The window was left unmaximized at x 2500, but the whole first shape returns, maximized state
  // included. The zoom had to be set back to 1 for this comparison to hold.
  expect((await look()).shape).toEqual(start.shape)
})
