/** Trouble of every kind in any order. Afterwards the client works, for the account that is signed in, and rests. */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import deployment from '../app/deployment.json' with { type: 'json' }
import { startConnectProxy } from '../sandbox/connect-proxy.ts'
import { loginOf, OTHER_USER, SAMPLE_USER, SAMPLE_USERS } from '../sandbox/samples.ts'
import { createChance, seed, stepsOr } from './chance.ts'
import { openWorkspace, until } from './client.ts'
import { withSampleCore } from './core.ts'
import { devices, shareLink, takeReceived } from './launch-content.ts'
import { loginAtCore, loginInBrowser, setLogin, signOut } from './login.ts'

const steps = stepsOr(40)

/** A core that hangs or dies is replaced in seconds. */
const HASTE = {
  'supervision:HEALTH_INTERVAL_MS': 1000,
  RUNTIME_HEALTH_TIMEOUT_MS: 1000,
  RESTART_BASE_DELAY_MS: 100,
  RESTART_WINDOW_MS: 5000,
  STARTUP_LIMIT_MS: 10_000,
}

test.each(['win32', 'darwin'] as const)(
  `on %s, seed ${seed}, ${steps} steps`,
  async platform => {
    const workspace = await openWorkspace({ platform, devices, renewsLogin: true })
    const core = withSampleCore(workspace)
    const client = await workspace.start({ signedIn: true, hurry: HASTE })
    await client.settled()
    const stalled = new Set<number>()
    const wake = () => {
      for (const pid of stalled) signal(pid, 'SIGCONT')
      stalled.clear()
    }
    onTestFinished(wake)
    await client.evaluate(() => {
      const { now } = Date
      const fs = process.getBuiltinModule('node:fs')
      const { openSync } = fs
      const trouble = Object.assign(globalThis, { clockOffset: 0, isDiskFull: false })
      Date.now = () => now() + trouble.clockOffset
      fs.openSync = (file, flags, mode) => {
        if (trouble.isDiskFull && flags && flags !== 'r')
          throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' })
        return openSync(file, flags, mode)
      }
    })
    const setTrouble = (trouble: { clockOffset?: number; isDiskFull?: boolean }) =>
      client.evaluate((_electron, trouble) => void Object.assign(globalThis, trouble), trouble)
    const emit = (event: string) =>
      client.evaluate(({ powerMonitor }, event) => void powerMonitor.emit(event), event)
    const reload = () => client.evaluate(({ mainWindow }) => mainWindow().webContents.reload())
    const arrive = (title: string) =>
      client.evaluate(({ app }, link) => {
        if (process.platform === 'darwin') app.emit('open-url', { preventDefault() {} }, link)
        else app.emit('second-instance', {}, ['app', link], '')
      }, shareLink(title))
    /** Returns undefined also while the core hangs. */
    const findCore = async () => (await Promise.race([core.health(), delay(500)]))?.pid
    const { behaviour } = workspace
    const chance = createChance(seed)

    const troubles: (() => unknown)[] = [
      async () => signal(await findCore(), 'SIGKILL'),
      async () => {
        const pid = await findCore()
        if (pid && signal(pid, 'SIGSTOP')) stalled.add(pid)
      },
      wake,
      () => {
        behaviour.offline = !behaviour.offline
      },
      () => {
        behaviour.answers = new Proxy({}, { get: () => ({ hang: true }) })
      },
      () => {
        behaviour.answers = new Proxy({}, { get: () => ({ status: 503 }) })
      },
      () => {
        behaviour.answers = {}
      },
      () => {
        behaviour.loggedOut = !behaviour.loggedOut
      },
      () => setTrouble({ clockOffset: Math.round((chance() - 0.5) * 2 * 365 * 86_400_000) }),
      () => setTrouble({ isDiskFull: chance() < 0.5 }),
      () => setLogin(client, loginOf(chance() < 0.5 ? SAMPLE_USER : OTHER_USER)),
      () => setLogin(client, loginOf({ uid: `${SAMPLE_USER.uid}&renewed=${chance()}` })),
      () =>
        client.evaluate(async ({ session }) => {
          for (const name of ['Q', 'T'])
            await session.defaultSession.cookies.remove('https://work.orvodesk.test/', name)
        }),
      () => emit(chance() < 0.5 ? 'suspend' : 'resume'),
      () => emit(chance() < 0.5 ? 'lock-screen' : 'unlock-screen'),
      () => arrive('of an earlier account'),
      reload,
    ]
    for (let step = 0; step < steps; step++) {
      await troubles[Math.floor(chance() * troubles.length)]!()
      await delay(chance() * 100)
    }

    wake()
    Object.assign(behaviour, { offline: false, loggedOut: false, answers: {} })
    await setTrouble({ isDiskFull: false })
    for (const event of ['resume', 'unlock-screen']) await emit(event)
    await until('the core', core.health)
    await setLogin(client, loginOf(SAMPLE_USER)) // whoever was signed in before
    await client.show(devices[0]!.url)
    await signOut(workspace, client)
    const { Q } = loginOf(OTHER_USER)
    await setLogin(client, loginOf(OTHER_USER))
    await until('the login at the core', async () =>
      (await loginAtCore(workspace)).cookie?.includes(Q),
    )
    const page = await client.show(devices[0]!.url)
    await arrive('of this account')
    expect((await takeReceived(page, 1)).map(({ title }) => title)).toEqual(['of this account'])
    expect(await page.run(`fetch('/api/user/info').then(answer => answer.json())`)).toMatchObject({
      data: { uid: OTHER_USER.uid },
    })

    for (const name of ['desktop-qt-recovery.json', 'computer-use.json']) {
      const file = path.join(workspace.stateFolder, 'runtime', name)
      const { port } = await until(name, () => JSON.parse(fs.readFileSync(file, 'utf8')))
      expect((await fetch(`http://127.0.0.1:${port}`)).status).toBe(403)
    }
    await until('a client that rests', () =>
      client.evaluate(async () => {
        const before = process.cpuUsage()
        await new Promise(resolve => setTimeout(resolve, 3000))
        const { user, system } = process.cpuUsage(before)
        return user + system < 300_000
      }),
    )
  },
  600_000,
)

/** How long the slowest answer takes. */
const SLOWEST_MS = 400

test.each(['win32', 'darwin'] as const)(
  `on %s, seed ${seed}, accounts come and go while the service renews their login with slow answers`,
  async platform => {
    const workspace = await openWorkspace({ platform, devices, renewsLogin: true })
    withSampleCore(workspace)
    const client = await workspace.start({ signedIn: true })
    await client.settled()
    const proxy = await startConnectProxy(workspace.port)
    onTestFinished(proxy.close)
    await client.evaluate(({ session }, rule) => {
      session.defaultSession.resolveProxy = async () => rule
    }, proxy.rule)
    const chance = createChance(seed)
    workspace.behaviour.answers = new Proxy({}, { get: () => ({ delayMs: chance() * SLOWEST_MS }) })
    const page = await client.show(devices[0]!.url)
    await page.run(work => {
      const ask = (url: string, init?: RequestInit) => void fetch(url, init).catch(() => {})
      setInterval(() => {
        ask('/api/user/info')
        ask(`${work}/api/user/info`, { mode: 'no-cors' })
        ask('/api/vude/my', { method: 'POST' })
      }, 1000)
      Object.assign(window, {
        upload: (uid: string) =>
          ask(`/api/s3/upload?of=${uid}`, {
            method: 'POST',
            body: new Blob([new Uint8Array(1e6)]),
          }),
      })
    }, `https://${deployment.workHost}`)

    /** The service's answer brings both cookies at once, while late answers still renew the last user's. */
    const signIn = ({ uid }: { uid: string }) =>
      page.run(
        address => fetch(address, { method: 'POST', mode: 'no-cors' }).then(() => {}),
        `https://${deployment.workHost}/login?uid=${uid}`,
      )
    const accountIn = (text = '') => /qid%3D(\d+)/.exec(text)?.[1] ?? null
    /** The accounts that the browser and the service know; null for none. */
    async function whoIsSignedIn() {
      const { Q, T } = await loginInBrowser(client)
      const known = await page.run<{ data?: { uid: string } }>(
        `fetch('/api/user/info').then(answer => answer.json())`,
      )
      return [Q && T ? accountIn(Q) : (Q ?? T ?? null), known.data?.uid ?? null]
    }

    /** What reaches the client only after the next user has signed in can't be told from his own requests. */
    const watchForUpload = () =>
      client.evaluate(() => {
        const folder = process.getBuiltinModule('node:os').tmpdir()
        const uploadArrived = new Promise<void>(resolve => {
          const watcher = process.getBuiltinModule('node:fs').watch(folder, (_event, name) => {
            if (!name?.startsWith('orvo-upload-')) return
            watcher.close()
            resolve()
          })
        })
        Object.assign(globalThis, { uploadArrived })
      })

    const outcomes = []
    for (let step = 0; step < steps; step += 4) {
      const [user, next] = chance() < 0.5 ? SAMPLE_USERS : SAMPLE_USERS.toReversed()
      await signIn(user!)
      await delay(chance() * 500)
      await watchForUpload()
      await page.run(`upload('${user!.uid}')`)
      await client.evaluate(() => (globalThis as { uploadArrived?: unknown }).uploadArrived)
      await delay(chance() * 50)
      await page.command('ClearOrvoDeskAuthCookies')
      const now = chance() < 0.5 ? next!.uid : null
      if (now) await signIn(next!)
      await delay(2 * SLOWEST_MS)
      outcomes.push({ now, known: await whoIsSignedIn() })
      await expect.poll(async () => accountIn((await loginAtCore(workspace)).cookie)).toBe(now)
    }
    expect(outcomes).toEqual(outcomes.map(({ now }) => ({ now, known: [now, now] })))
    const strayed = workspace.requests.filter(({ url, headers: { cookie = '' } }) => {
      const of = url.searchParams.get('of')
      return of && /qid%3D/.test(cookie) && !cookie.includes(`qid%3D${of}`)
    })
    expect(strayed).toEqual([])
  },
  600_000,
)

/** Returns whether there was such a process. */
function signal(pid: number | undefined, name: NodeJS.Signals): boolean {
  try {
    return !!pid && process.kill(pid, name)
  } catch {
    return false // it has just ended
  }
}
