import { once } from 'node:events'
import fs from 'node:fs'
import net, { type AddressInfo } from 'node:net'
import path from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import { createHome, startScript, startServer } from '../fixture.ts'

test('cookies outlive the client where the session does', async () => {
  const home = createHome()
  const partitions = ['', 'persist:kept', 'forgotten']
  const first = startScript('', { home })
  await first.evaluate(async ({ session }, partitions) => {
    for (const partition of partitions) {
      const { cookies } = session.fromPartition(partition)
      const expirationDate = Date.now() / 1000 + 1000
      await cookies.set({ url: 'https://a.example', name: 'id', value: partition, expirationDate })
      await cookies.set({ url: 'https://a.example', name: 'passing', value: '' })
    }
  }, partitions)
  first.process.kill('SIGTERM')
  await first.ended

  const found = await startScript('', { home }).evaluate(
    ({ session }, partitions) =>
      Promise.all(
        partitions.map(async partition => {
          const cookies = await session.fromPartition(partition).cookies.get({})
          return cookies.map(({ name, value }) => `${name}=${value}`)
        }),
      ),
    partitions,
  )
  expect(found).toEqual([['id='], ['id=persist:kept'], []])
})

test('a killed client knows its last login again, not the one before', async () => {
  const home = createHome()
  const logIn = (client: ReturnType<typeof startScript>, value: string) =>
    client.evaluate(({ session }, value) => {
      const expirationDate = Date.now() / 1000 + 1000
      const login = { url: 'https://a.example', name: 'id', value, expirationDate }
      return session.defaultSession.cookies.set(login)
    }, value)
  const first = startScript('', { home })
  await logIn(first, 'earlier')
  await first.stop()

  const second = startScript('', { home })
  await logIn(second, 'last')
  await new Promise(resolve => setTimeout(resolve, 3000))
  second.process.kill('SIGKILL')
  await second.ended

  const found = await startScript('', { home }).evaluate(({ session }) =>
    session.defaultSession.cookies.get({}),
  )
  expect(found).toMatchObject([{ name: 'id', value: 'last' }])
})

/** So that the client outlives its last window. */
const STAYING = `app.on('window-all-closed', () => {})`

test('local storage outlives even a killed client, once it is flushed', async () => {
  const home = createHome()
  const page = path.join(home, 'page.html')
  fs.writeFileSync(page, '<p>')
  /** Runs the script in a new page of each session, and returns what their storage holds then. */
  const visit = (client: ReturnType<typeof startScript>, script: string) =>
    client.evaluate(
      ({ BrowserWindow }, { page, script }) =>
        Promise.all(
          ['persist:kept', 'persist:other', 'forgotten'].map(async partition => {
            const window = new BrowserWindow({ show: false, webPreferences: { partition } })
            await window.webContents.mainFrame.executeJavaScript('1') // it is blank at first
            await window.loadFile(page)
            const code = `${script}; ({ ...localStorage })`
            const held = await window.webContents.executeJavaScript(code)
            window.destroy()
            return held
          }),
        ),
      { page, script },
    )

  const first = startScript(STAYING, { home })
  await visit(first, `localStorage.a = 1; localStorage.b = 2; localStorage.removeItem('a')`)
  const userData = await first.evaluate(({ app, session }) => {
    session.fromPartition('persist:kept').flushStorageData()
    return app.getPath('userData')
  })
  const file = path.join(userData, 'Partitions', 'kept', 'local-storage.json')
  await expect.poll(() => fs.existsSync(file)).toBe(true)
  first.process.kill('SIGKILL')
  await first.ended
  const second = startScript(STAYING, { home })
  expect(await visit(second, '')).toEqual([{ b: '2' }, {}, {}])
})

test('a cleared session starts afresh', async () => {
  const { switches } = await startServer((_request, response) => response.end('<p>'))
  const seen = await startScript(STAYING, { args: switches }).evaluate(
    async ({ session, BrowserWindow }) => {
      const visit = async () => {
        const window = new BrowserWindow({ show: false, webPreferences: { partition: 'own' } })
        await window.loadURL('https://a.example/')
        const before = await window.webContents.executeJavaScript(
          `(held => { localStorage.a = 1; document.cookie = 'b=2'; return held })(localStorage.length + document.cookie)`,
        )
        window.destroy()
        return before
      }
      const seen = [await visit(), await visit()]
      await session.fromPartition('own').clearStorageData()
      return [...seen, await visit()]
    },
  )
  expect(seen).toEqual(['0', '1b=2', '0'])
})

test('tells how cookies change, whoever changes them', async () => {
  const { switches } = await startServer((_request, response) =>
    response.setHeader('set-cookie', 'seen=yes; Domain=b.example').end('<p>'),
  )
  const changes = await startScript('', { args: switches }).evaluate(
    async ({ session, BrowserWindow }) => {
      const { cookies } = session.defaultSession
      const changes: string[] = []
      const changed = new Promise<void>(resolve =>
        cookies.on('changed', (_event, { name, value, domain, hostOnly }, cause, removed) => {
          changes.push([name, value, domain, hostOnly, cause, removed].join(' '))
          if (name === 'seen') resolve()
        }),
      )
      const url = 'https://a.example/'
      await cookies.set({ url, name: 'own', value: '1' })
      await cookies.set({ url, name: 'own', value: '2' })
      await cookies.get({ url })
      cookies.on('changed', () => {}) // compares at once, and finds no change
      await cookies.set({ url, name: 'own', value: '2' })
      await cookies.set({ url, name: 'own', value: '2', httpOnly: true })
      await cookies.remove(url, 'own')
      await cookies.set({ url, name: 'old', value: '' })
      await cookies.set({ url, name: 'old', value: '', expirationDate: 1 })
      await new BrowserWindow({ show: false }).loadURL('https://www.b.example/')
      await changed
      return changes
    },
  )
  expect(changes).toEqual([
    'own 1 a.example true inserted false',
    'own 1 a.example true overwrite true',
    'own 2 a.example true inserted false',
    'own 2 a.example true overwrite true',
    'own 2 a.example true inserted-no-change-overwrite false',
    'own 2 a.example true overwrite true',
    'own 2 a.example true inserted-no-value-change-overwrite false',
    'own 2 a.example true explicit true',
    'old  a.example true inserted false',
    'old  a.example true expired-overwrite true',
    'seen yes .b.example false inserted false',
  ])
})

test("a domain's cookies are those sent to it, and a script's never replaces an HttpOnly one", async () => {
  const seen = await startScript('').evaluate(async ({ session }) => {
    const { cookies } = session.defaultSession
    const set = (details: object) =>
      cookies.set({ url: 'https://sub.a.example', ...details }).then(
        () => 'set',
        () => 'refused',
      )
    const outcomes = [
      await set({ name: 'sub' }),
      await set({ name: 'all', domain: 'a.example', httpOnly: true }),
      await set({ name: 'all', domain: 'a.example' }),
      await set({ name: 'all' }),
    ]
    const found = async (domain: string) =>
      (await cookies.get({ domain })).map(({ name, domain }) => `${name}@${domain}`).sort()
    return [outcomes, await found('a.example'), await found('sub.a.example')]
  })
  expect(seen).toEqual([
    ['set', 'set', 'refused', 'set'],
    ['all@.a.example'],
    ['all@.a.example', 'all@sub.a.example', 'sub@sub.a.example'],
  ])
})

describe('requests of a page', () => {
  test('go to the handler of their scheme, which can pass them on', async () => {
    const { switches } = await startServer(async (request, response) => {
      if (request.url === '/stream') {
        response.write('first')
        return // never ends
      }
      const body = (await request.toArray()).join('')
      response.setHeader('set-cookie', 'login=1; Secure; HttpOnly')
      response.end(`${request.method} ${request.url} ${request.headers.cookie ?? ''}${body}`.trim())
    })
    const seen = await startScript('', { args: switches }).evaluate(
      async ({ net, protocol, BrowserWindow }) => {
        protocol.handle('https', request =>
          request.url.endsWith('/own')
            ? new Response(`own ${request.method}`)
            : net.fetch(request, { bypassCustomProtocolHandlers: true }),
        )
        const window = new BrowserWindow({ show: false })
        await window.loadURL('https://a.example/page')
        return window.webContents.executeJavaScript(`(async () => {
          const text = (address, init) => fetch(address, init).then(response => response.text())
          const reader = (await fetch('/stream')).body.getReader()
          return [
            document.body.innerText,
            await text('/more', { method: 'POST', body: 'sent' }),
            await text('/own'),
            await text('https://b.example/own', { method: 'PUT', headers: { 'x-any': '1' } }),
            new TextDecoder().decode((await reader.read()).value),
          ]
        })()`)
      },
    )
    expect(seen).toEqual(['GET /page', 'POST /more login=1sent', 'own GET', 'own PUT', 'first'])
  })

  test('pass the first hook before a handler, which learns their initiator but not their cookies', async () => {
    const seen = await startScript('').evaluate(async ({ protocol, session, BrowserWindow }) => {
      const seen: unknown[] = []
      session.defaultSession.webRequest.onBeforeRequest(({ url, resourceType, frame }, answer) => {
        seen.push(`hook ${resourceType} ${Boolean(frame)}`)
        answer({ cancel: url.endsWith('/banned') })
      })
      protocol.handle('https', (request: Request & { initiatorOrigin?: string }) => {
        const hidden = [...request.headers.keys()].filter(name =>
          /^(cookie|origin|sec-fetch)/.test(name),
        )
        seen.push(`handler ${request.initiatorOrigin} [${hidden}]`)
        return new Response('<p>', { headers: { 'content-type': 'text/html' } })
      })
      await session.defaultSession.cookies.set({ url: 'https://a.example', name: 'a', value: '1' })
      const window = new BrowserWindow({ show: false })
      await window.loadURL('https://a.example/')
      await window.webContents.executeJavaScript(
        `fetch('https://b.example/').then(() => fetch('/banned')).catch(() => {})`,
      )
      return seen
    })
    expect(seen).toEqual([
      'hook mainFrame true',
      'handler undefined []',
      'hook xhr true',
      'handler https://a.example []',
      'hook xhr true',
    ])
  })

  test("get a handler's redirect's status and headers with the final answer", async () => {
    const seen = await startScript('').evaluate(async ({ protocol, net, BrowserWindow }) => {
      protocol.handle('https', ({ url }) => {
        const { pathname } = new URL(url)
        const headers = { 'x-from': pathname, 'content-type': 'text/html' }
        const location = { '/first': '/second', '/second': '/last' }[pathname]
        return location
          ? new Response(null, { status: 302, headers: { ...headers, location } })
          : new Response('<p>last', { headers })
      })
      const window = new BrowserWindow({ show: false })
      await window.loadURL('https://a.example/first')
      const answer = await net.fetch('https://a.example/first')
      return [
        await window.webContents.executeJavaScript(`fetch('/first', { method: 'POST', body: 'a' })
          .then(async answer => [answer.status, answer.headers.get('x-from'), await answer.text()])`),
        await window.webContents.executeJavaScript('[location.pathname, document.body.innerText]'),
        [answer.status, answer.headers.get('x-from'), await answer.text()],
      ]
    })
    const mixed = [302, '/first', '<p>last']
    expect(seen).toEqual([mixed, ['/last', 'last'], mixed])
  })

  test('are not prepared: a preconnect hint opens no connection', async () => {
    let connections = 0
    const hinted = net.createServer(() => connections++).listen(0, '127.0.0.1')
    onTestFinished(() => void hinted.close())
    await once(hinted, 'listening')
    const { port } = hinted.address() as AddressInfo
    const { hostRules, switches } = await startServer((_request, response) =>
      response
        .setHeader('content-type', 'text/html')
        .end('<link rel="preconnect" href="https://hinted.test">'),
    )
    const args = [`${hostRules}, MAP hinted.test 127.0.0.1:${port}`, ...switches.slice(1)]
    await startScript('', { args }).evaluate(async ({ BrowserWindow }) => {
      const { webContents } = new BrowserWindow({ show: false })
      await webContents.loadURL('https://a.example/')
      // Takes longer than the connection would.
      for (let count = 0; count < 20; count++)
        await webContents.executeJavaScript(`fetch('/').then(answer => answer.text())`)
    })
    expect(connections).toBe(0)
  })

  test('reach handlers of own schemes too', async () => {
    const client = startScript(`
      electron.protocol.registerSchemesAsPrivileged([{ scheme: 'own', privileges: { standard: true } }])
      app.whenReady().then(() => electron.protocol.handle('own', ({ url }) =>
        new Response('<p>' + url, { headers: { 'content-type': 'text/html' } })))`)
    const seen = await client.evaluate(async ({ BrowserWindow }) => {
      const window = new BrowserWindow({ show: false })
      await window.loadURL('own://host/page?a=b')
      return window.webContents.executeJavaScript(
        `fetch('/next').then(async next => [document.body.innerText, await next.text()])`,
      )
    })
    expect(seen).toEqual(['own://host/page?a=b', '<p>own://host/next'])
  })

  test('reach an own scheme of another origin only where both the scheme and the answer allow it', async () => {
    const client = startScript(`
      electron.protocol.registerSchemesAsPrivileged([
        { scheme: 'own', privileges: { standard: true } },
        { scheme: 'shared', privileges: { standard: true, corsEnabled: true } },
      ])
      const serve = ({ url }) => new Response('<p>', { headers: {
        'content-type': 'text/html',
        ...(url.endsWith('/open') && { 'access-control-allow-origin': '*' }),
      } })
      app.whenReady().then(() => {
        for (const scheme of ['own', 'shared']) electron.protocol.handle(scheme, serve)
      })`)
    const seen = await client.evaluate(async ({ BrowserWindow }) => {
      const window = new BrowserWindow({ show: false })
      await window.loadURL('shared://a/')
      return window.webContents.executeJavaScript(`Promise.all(
        ['b.own.devshell/open', 'b.shared.devshell/closed', 'b.shared.devshell/open'].map(place =>
          fetch('https://' + place).then(() => 'reached', () => 'refused')))`)
    })
    expect(seen).toEqual(['refused', 'refused', 'reached'])
  })

  test('reach only what the client answers when the proxy leads nowhere', async () => {
    const { switches } = await startServer((_request, response) => response.end('<p>'))
    const seen = await startScript('', { args: switches }).evaluate(async ({ BrowserWindow }) => {
      const window = new BrowserWindow({ show: false, webPreferences: { partition: 'closed' } })
      const { session } = window.webContents
      const nowhere = { proxyRules: 'http://127.0.0.1:9', proxyBypassRules: '<-loopback>' }
      await session.setProxy(nowhere)
      session.protocol.handle('own', () => new Response('<p>'))
      const load = (url: string) =>
        window.loadURL(url).then(
          () => 'reached',
          () => 'refused',
        )
      return [await load('https://a.example/'), await load('own://a/')]
    })
    expect(seen).toEqual(['refused', 'reached'])
  })

  test('pass the hooks, of which the last one set counts', async () => {
    const { switches } = await startServer((request, response) => {
      response.setHeader('content-type', 'text/html')
      response.end(`<p>${request.url} ${request.headers['x-added']}`)
    })
    const seen = await startScript('', { args: switches }).evaluate(
      async ({ session, BrowserWindow }) => {
        const { webRequest } = session.defaultSession
        const all = { urls: ['https://*.example/*'] }
        webRequest.onBeforeRequest(() => {
          throw new Error('replaced')
        })
        webRequest.onBeforeRequest(all, ({ url }, answer) => {
          const redirectURL = url.endsWith('/old') ? url.replace('/old', '/new') : undefined
          answer({ redirectURL, cancel: url.endsWith('/banned') })
        })
        webRequest.onBeforeSendHeaders(all, ({ requestHeaders }, answer) =>
          answer({ requestHeaders: { ...requestHeaders, 'X-Added': 'yes' } }),
        )
        const window = new BrowserWindow({ show: false })
        await window.loadURL('https://a.example/old')
        return window.webContents.executeJavaScript(`(async () => {
          const frame = document.body.appendChild(document.createElement('iframe'))
          frame.src = '/frame'
          await new Promise(resolve => { frame.onload = resolve })
          return [
            document.querySelector('p').innerText,
            frame.contentDocument?.body.innerText,
            await fetch('/banned').catch(error => error.message),
          ]
        })()`)
      },
    )
    expect(seen).toEqual(['/new yes', '/frame yes', 'Failed to fetch'])
  })
})
