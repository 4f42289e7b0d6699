import type { BrowserWindow } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { broadcastOpenUrlCallback } from './open-url-callback'

test('a frame that fails or returns nothing is logged, and the other frames are still asked', async () => {
  const lines: string[] = []
  onTestFinished(() => void vi.restoreAllMocks())
  for (const level of ['log', 'warn'] as const) {
    vi.spyOn(console, level).mockImplementation(line => void lines.push(line))
  }
  const fail = () => {
    throw new Error('gone')
  }
  const isDestroyed = () => false
  const framesInSubtree = [
    fail,
    async () => fail(),
    async () => null,
    async () => ({ hasOpenUrlCallback: true, href: 'https://page.test/' }),
  ].map(executeJavaScript => ({ isDestroyed, executeJavaScript }))
  const window = { isDestroyed, webContents: { isDestroyed, mainFrame: { framesInSubtree } } }

  expect(
    broadcastOpenUrlCallback(window as unknown as BrowserWindow, 'https://link.test/'),
  ).toEqual({ succ: true })
  await vi.waitFor(() =>
    expect(lines.slice(1).map(line => line.split('frame#')[1])).toEqual([
      '0 threw: gone',
      '1 failed: gone',
      '2 href=unknown hasOpenUrlCallback=false',
      '3 href=https://page.test/ hasOpenUrlCallback=true',
    ]),
  )
})
