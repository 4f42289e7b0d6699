/** A router with its own cache folder, and a network that the test controls. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { deployment } from '../foundation/deployment'
import type { Owner } from './cache/cache-store'
import { type Forwarder, type RequestHeaders, readWhole } from './forwarder'
import { createRequestRouter, type RouterOptions } from './router'

export const WORK = `https://${deployment().workHost}`
export const vmPage = (letter: string) => `https://${letter.repeat(33)}.${deployment().workHost}`

export function setUpRouter(options: Partial<RouterOptions> = {}) {
  const cacheDir = fs.mkdtempSync(path.join(os.tmpdir(), 'offline-cache-'))
  const network = vi.fn<Forwarder>(() =>
    Promise.reject(new Error('net::ERR_INTERNET_DISCONNECTED')),
  )
  const signedIn: { account: Owner } = { account: 'first' }
  const readOwner = async () => signedIn.account
  const reports = {
    log: vi.fn(),
    slsLogger: { log: vi.fn(), setBaseData: vi.fn() },
    statisticClient: { setBaseData: vi.fn() },
    notifyUserInfoSet: vi.fn(),
  }
  const router = createRequestRouter({
    cacheDir,
    readOwner,
    fetchImpl: network,
    ...reports,
    ...options,
  })
  onTestFinished(async () => {
    await router.drain()
    fs.rmSync(cacheDir, { recursive: true, force: true })
  })

  /** "URL" or "METHOD URL". */
  function ask(line: string, headers: RequestHeaders = {}) {
    const [url, method = 'GET'] = line.split(' ').reverse()
    return router({ url: url!, method, headers })
  }

  return {
    ...reports,
    signedIn,
    cacheDir,
    network,
    router,
    ask,
    /** Sends a request that the network answers. For all others the network is down. */
    visit(line: string, type: string, body: string | Buffer = 'stored', status = 200) {
      const headers = { 'Content-Type': type, 'content-length': '1', 'content-encoding': 'gzip' }
      network.mockResolvedValueOnce({ status, headers, body: Buffer.from(body) })
      return ask(line)
    },
    /** What a navigation gets: the body as text, or the error's message. */
    text: (line: string) =>
      ask(line, { accept: 'text/html' }).then(
        async ({ body }) => String(await readWhole(body)),
        error => error.message as string,
      ),
  }
}
