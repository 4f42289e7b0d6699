import type { RequestListener, ServerResponse } from 'node:http'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { startScript, startServer } from '../fixture.ts'

const echo: RequestListener = async (request, response) => {
  const { cookie = '', referer = '', 'user-agent': agent } = request.headers
  const body = (await request.toArray()).join('')
  response.end(`${request.method} ${request.url} [${cookie}] ${referer} ${agent} ${body}`)
}

test('requests carry the cookies of the session and leave theirs there', async () => {
  const { switches } = await startServer((request, response) => {
    if (request.url !== '/login') return echo(request, response)
    response
      .writeHead(302, { location: '/home', 'set-cookie': ['a=1', 'b=2; Path=/elsewhere'] })
      .end()
  })
  const seen = await startScript('', { args: switches }).evaluate(async ({ app, net }) => {
    app.userAgentFallback = 'Fixture/1'
    const text = async (path: string, init?: RequestInit) =>
      (await net.fetch(`https://a.example${path}`, init)).text()
    const headers = { Cookie: 'own=1', Referer: 'https://b.example/', 'User-Agent': 'Other/2' }
    return [
      await text('/login', { method: 'POST', body: 'x' }),
      await text('/omitted', { credentials: 'omit', headers }),
      await text('/sent', {
        method: 'PUT',
        body: new Blob(['piece ', 'by piece']).stream(),
        duplex: 'half',
      } as RequestInit),
    ]
  })
  expect(seen).toEqual([
    'GET /home [a=1]  Fixture/1 ',
    'GET /omitted [own=1] https://b.example/ Other/2 ',
    'PUT /sent [a=1]  Fixture/1 piece by piece',
  ])
})

test('an answer arrives piece by piece and can be given up, however much later', async () => {
  let givenUp: () => void
  const closed = new Promise<void>(resolve => {
    givenUp = resolve
  })
  const { switches } = await startServer((_request, response) => {
    response.write('first')
    response.on('close', givenUp)
  })
  const client = startScript('', { args: switches, env: { NODE_OPTIONS: '--expose-gc' } })
  const seen = await client.evaluate(async ({ net }) => {
    const controller = new AbortController()
    const { signal } = controller
    const reader = (await net.fetch('https://a.example/', { signal })).body!.getReader()
    const { value } = await reader.read()
    await new Promise(setImmediate)
    globalThis.gc!() // requests follow each other's signals only weakly
    controller.abort()
    const failures = [reader.read(), net.fetch('https://a.example/', { signal })]
    const names = failures.map(failure =>
      failure.then(
        () => '',
        error => error.name,
      ),
    )
    return [new TextDecoder().decode(value), ...(await Promise.all(names))]
  })
  expect(seen).toEqual(['first', 'AbortError', 'AbortError'])
  await closed
})

test('an answer is used again until its max-age is over, unless the request wants a new one', async () => {
  let count = 0
  const { switches } = await startServer((_request, response) => {
    const [text, lifetime] = [String(++count), count === 1 ? 1000 : 0]
    response.setHeader('cache-control', `max-age=${lifetime}`).setHeader('content-length', 1)
    response.end(text)
  })
  const seen = await startScript('', { args: switches }).evaluate(async ({ net }) => {
    const ask = (cache?: 'no-cache') =>
      new Promise<string>(resolve => {
        const request = net.request({ url: 'https://a.example/', cache })
        request.on('response', message => message.on('data', data => resolve(String(data)))).end()
      })
    return [await ask(), await ask(), await ask('no-cache'), await ask()]
  })
  expect(seen).toEqual(['1', '1', '2', '3'])
})

test('six requests to a server run at a time, and the most urgent of the others is next', async () => {
  const held: ServerResponse[] = []
  let next: (url?: string) => void
  const { switches } = await startServer(({ url }, response) => {
    if (url === '/held') held.push(response)
    else next(url)
  })
  const client = startScript('', { args: switches })
  const ask = (path: string, priority?: 'medium') =>
    client.evaluate(
      ({ net, session }, { url, priority }) =>
        new Promise<void>(resolve => {
          session.defaultSession.webRequest.onBeforeSendHeaders((_details, done) => {
            done({})
            setImmediate(resolve) // by then it waits
          })
          net.request({ url, priority }).end()
        }),
      { url: `https://a.example${path}`, priority },
    )
  for (let count = 0; count < 6; count++) await ask('/held')
  await expect.poll(() => held.length).toBe(6)
  await ask('/idle')
  await ask('/medium', 'medium')
  const urls = [
    await new Promise(resolve => {
      next = resolve
      held[0]!.end()
    }),
    await new Promise(resolve => {
      next = resolve
      held[1]!.end()
    }),
  ]
  expect(urls).toEqual(['/medium', '/idle'])
})

test('fails in the words of Chromium', async () => {
  const { port, hostRules } = await startServer(echo)
  const failures = {
    'https://a.example/': 'net::ERR_CERT_AUTHORITY_INVALID', // whose key is trusted by nobody here
    [`https://127.0.0.2:${port}/`]: 'net::ERR_CONNECTION_REFUSED',
    [pathToFileURL('/missing').href]: 'net::ERR_FILE_NOT_FOUND',
  }
  const client = startScript('', { args: [hostRules] })
  for (const [url, failure] of Object.entries(failures))
    await expect(client.evaluate(({ net }, url) => net.fetch(url), url)).rejects.toThrow(failure)
})

test("a manual redirect fails `net.fetch`, and shows its cookies only to the session's hook", async () => {
  const { switches } = await startServer((_request, response) =>
    response.writeHead(302, { location: '/next', 'set-cookie': ['a=1', 'b=2'] }).end(),
  )
  const seen = await startScript('', { args: switches }).evaluate(async ({ net, session }) => {
    const { webRequest, cookies } = session.defaultSession
    const url = 'https://a.example/'
    const seen: unknown[] = []
    webRequest.onHeadersReceived(({ responseHeaders }, done) => {
      seen.push(responseHeaders?.['set-cookie'])
      done({})
    })
    const request = net.request({ url, redirect: 'manual' })
    request.on('redirect', (status, _method, next, headers) =>
      seen.push([status, next, 'set-cookie' in headers]),
    )
    seen.push(
      await new Promise(resolve => request.on('error', error => resolve(error.message)).end()),
    )
    seen.push(await cookies.get({}))
    webRequest.onHeadersReceived(null)
    return [...seen, await net.fetch(url, { redirect: 'manual' }).catch(error => error.message)]
  })
  const cancelled = 'Redirect was cancelled'
  expect(seen).toEqual([
    ['a=1', 'b=2'],
    [302, 'https://a.example/next', false],
    cancelled,
    [],
    cancelled,
  ])
})
