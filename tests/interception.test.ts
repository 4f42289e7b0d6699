/** Requests of real pages through the interception, against the sample service. */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { brotliCompressSync, gzipSync } from 'node:zlib'
import { describe, expect, onTestFinished, test } from 'vitest'
import deployment from '../app/deployment.json' with { type: 'json' }
import { startConnectProxy } from '../sandbox/connect-proxy.ts'
import { SAMPLE_PNG } from '../sandbox/image-viewer.ts'
import { html, json, ranged } from '../sandbox/routes.ts'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import storage from '../sandbox/services/storage.ts'
import { hurry, shareClient } from './client.ts'

const WORK = `https://${deployment.workHost}`
const DEVICE = SAMPLE_DEVICES[0]!.url
/** Long, so that these routes win over the workspace's own pages. */
const PROBES = '/interception/tests/probe'
const FOREIGN = 'https://elsewhere.velk.test'

const { workspace, client } = await shareClient({
  platform: 'darwin',
  signedIn: true,
  hurry: { VKPASS_PSP_JUMP_TIMEOUT_MS: 2000, MAX_BUFFERED_BODY_BYTES: 1e6 },
})
const { files } = workspace.stateOf(storage)
const lastRequest = (path: string) =>
  workspace.requests.findLast(({ url }) => url.pathname === path)
const loginCookies = () =>
  client.evaluate(
    async ({ session }, url) =>
      (await session.defaultSession.cookies.get({ url })).map(({ name }) => name),
    WORK,
  )

/** In the client: those of the requests, in order. */
declare let priorities: string[]

/** Resolves when the client has let go of the latest event stream. */
let streamEnded: Promise<unknown>
const probe = (path: string, endpoint: Parameters<typeof workspace.route>[1]) =>
  workspace.route(`* *${PROBES}/${path}`, endpoint)
probe('page.html', () => html('<!doctype html><body>'))
probe('echo', async ({ method, headers, request }) => {
  const body = (await buffer(request)).toString().replace(/-+WebKit\w+/g, '')
  const { referer, 'x-own': own, 'transfer-encoding': chunked } = headers
  return json({
    method,
    body,
    own,
    chunked,
    referer,
    cookie: /\bnote=\w+/.exec(headers.cookie ?? '')?.[0],
  })
})
probe('status', ({ url }) => ({
  status: Number(url.search.slice(1)),
  headers: { 'x-note': 'a' },
  body: 'why',
}))
probe('redirect', ({ url }) => ({
  status: Number(url.searchParams.get('status')),
  headers: { location: url.searchParams.get('to') ?? 'echo' },
}))
probe('cookie', ({ url }) => ({
  headers: { 'set-cookie': `note=${decodeURIComponent(url.search.slice(1))}; Path=/; Secure` },
}))
probe('gzip', () => ({
  headers: { 'content-encoding': 'gzip', 'content-type': 'text/css' },
  body: gzipSync('a{}'.repeat(500)),
}))
probe('brotli', () => ({ headers: { 'content-encoding': 'br' }, body: brotliCompressSync('3') }))
probe('range', question => ranged(question, Buffer.from('0123456789')))
probe('name', () => ({
  headers: { 'x-name': Buffer.from('名').toString('latin1') },
  body: 'named',
}))
probe('refused.json', (_question, response) => void response.destroy())
probe(
  'cut.json',
  (_question, response) =>
    void response.writeHead(200, { 'content-length': 99 }).write('a', () => response.destroy()),
)
probe('events', (_question, response) => {
  streamEnded = once(response, 'close')
  response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: first\n\n')
  return undefined
})

let opened = 0

/** Opens a page in its own window. With a partition it is outside the interception. */
async function openPage(origin: string, partition?: string) {
  const address = `${origin}${PROBES}/page.html?n=${++opened}`
  const id = await client.evaluate(
    async ({ BrowserWindow }, { address, partition }) => {
      const window = new BrowserWindow({ show: false, webPreferences: { partition } })
      await window.loadURL(address)
      return window.id
    },
    { address, partition },
  )
  const close = () =>
    client.evaluate(({ BrowserWindow }, id) => BrowserWindow.fromId(id)?.destroy(), id)
  onTestFinished(close)
  return { ...(await client.page(RegExp(`\\?n=${opened}$`))), close }
}

/** Runs in a page. */
async function askEverything() {
  const form = new FormData()
  form.append('file', new File(['内容'], 'a.txt'))
  const requests: [string, RequestInit?][] = [
    ['echo', { headers: { 'x-own': '1' } }],
    ['echo', { method: 'HEAD' }],
    ['echo', { method: 'DELETE' }],
    ['echo', { method: 'PUT', body: 'text' }],
    ['echo', { method: 'POST', body: form }],
    ['echo', { method: 'POST' }],
    ['redirect?status=302'],
    ['redirect?status=303', { method: 'POST', body: 'dropped' }],
    ['redirect?status=307', { method: 'POST', body: 'kept' }],
    ['cookie?one'],
    ['echo'],
    ['cookie?two', { method: 'POST' }],
    ['echo'],
    ['gzip'],
    ['brotli'],
    ['range', { headers: { range: 'bytes=2-4' } }],
    ['name'],
    ['status?204'],
    ['status?404'],
    ['status?500'],
    ['refused.json'],
    ['cut.json'],
  ]
  const seen = []
  for (const [path, init] of requests) {
    const result = fetch(path, init).then(async answer => {
      const headers = ['content-type', 'content-range', 'x-note'].map(name =>
        answer.headers.get(name),
      )
      return [
        answer.status,
        answer.statusText,
        ...headers,
        (await answer.text()).replace(/n=\d+/, ''),
      ]
    })
    seen.push([path, init?.method, await result.catch(error => error.name)])
  }
  return seen
}

describe('a page behaves as it does without the interception', () => {
  test.each([
    ['on the plain route', WORK],
    ['on a device host', DEVICE],
  ])('%s', async (_route, origin) => {
    const direct = await (await openPage(origin, 'direct')).run(askEverything)
    expect(direct.filter(([, , result]) => result === 'TypeError')).toHaveLength(2)
    expect(await (await openPage(origin)).run(askEverything)).toEqual(direct)
  })

  test.each([
    ['is cancelled', WORK],
    ['leaves', DEVICE],
  ])('an event stream arrives at once, and ends when the page %s', async (how, origin) => {
    const page = await openPage(origin)
    const first = await page.run(`new Promise(resolve => {
      window.events = new EventSource('events')
      events.onmessage = event => resolve(event.data)
    })`)
    expect(first).toBe('first')
    await (how === 'leaves' ? page.close() : page.run('events.close()'))
    await streamEnded
  })
})

test('another origin reads an answer only when its CORS header allows it, but may embed it', async () => {
  probe('cors', ({ url, headers }) => ({
    headers: { 'access-control-allow-origin': url.searchParams.get('for') ?? headers.origin ?? '' },
    body: 'open',
  }))
  probe('script.js', () => ({
    headers: { 'content-type': 'text/javascript' },
    body: 'window.ran = true',
  }))
  const page = await openPage(FOREIGN)
  const read = (url: string) =>
    page.run(
      url =>
        fetch(url).then(
          answer => (answer.ok ? answer.text() : `${answer.status}`),
          error => error.name,
        ),
      url,
    )

  for (const site of [WORK, DEVICE]) {
    expect(await read(`${site}/api/user/info`)).toBe('403')
    expect(await read(`${site}${PROBES}/cors?for=${WORK}`)).toBe('403')
    expect(await read(`${site}${PROBES}/cors?for=*`)).toBe('open')
    expect(await read(`${site}${PROBES}/cors`)).toBe('open')
  }
  expect(await read(`redirect?status=302&to=${WORK}/api/user/info`)).toBe('403')
  await expect(
    page.run(`import('${WORK}/api/user/info', { with: { type: 'json' } })`),
  ).rejects.toThrow()
  await page.run(
    `document.body.appendChild(document.createElement('script')).src = '${WORK}${PROBES}/script.js'; 0`,
  )
  await page.waitFor('window.ran')
})

test('a page reads what CORS lets it read, also where the server keeps embedding to itself', async () => {
  probe('own', ({ url, headers: { origin = '' } }) => ({
    headers: {
      'cross-origin-resource-policy': url.search.slice(1),
      'access-control-allow-origin': origin,
      'x-note': 'a',
    },
    body: 'open',
  }))
  const ask = `Promise.all([${[WORK, DEVICE].map(site => `'${site}${PROBES}/own'`)}].flatMap(url =>
    ['same-origin', 'same-site'].map(policy => fetch(url + '?' + policy).then(
      async answer => answer.headers.get('x-note') + await answer.text(), String))))`
  expect(await (await openPage(FOREIGN)).run(ask)).toEqual(Array(4).fill('aopen'))
})

test('an untrusted site cannot read another server through a redirect that the client follows', async () => {
  probe('private', () => ({ body: 'private' }))
  // A file name in the query takes the download route, and with a range the media route.
  const read = `Promise.all([['a.png', {}], ['a.mp4', { range: 'bytes=0-' }]].map(([name, headers]) =>
    fetch('redirect?status=302&to=${DEVICE}${PROBES}/private&attname=' + name, { headers })
      .then(answer => answer.ok ? answer.text() : answer.status)))`
  expect(await (await openPage(`https://${deployment.webOfficeHost}`)).run(read)).toEqual([
    403, 403,
  ])
  expect(await (await openPage(WORK)).run(read)).toEqual(['private', 'private'])
})

test('an untrusted site cannot command a program on this computer through a redirect', async () => {
  const arrived: string[] = []
  const program = createServer(({ method, headers }, response) => {
    arrived.push(`${method} from ${headers.origin}`)
    response.end()
  }).listen(0, '127.0.0.1')
  await once(program, 'listening')
  onTestFinished(() => void program.close())
  const to = `http://127.0.0.1:${(program.address() as AddressInfo).port}/`
  workspace.route(`* */typ${PROBES}/leave`, () => ({ status: 307, headers: { location: to } }))
  const ask = `Promise.all([
    { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{}' },
    { headers: { range: 'bytes=0-' } },
    {},
  ].map(request => fetch('/typ${PROBES}/leave', request).then(({ status }) => status, () => 'failed')))`
  const stranger = `https://${deployment.webOfficeHost}`
  await (await openPage(stranger)).run(ask)
  // The question comes before an unusual request, and is refused. The others any page may send, under its own name.
  expect(arrived.sort()).toEqual([
    `GET from ${stranger}`,
    `GET from ${stranger}`,
    `OPTIONS from ${stranger}`,
  ])
  arrived.length = 0
  // Chromium decides which requests may reach this computer, even for the workspace's own pages.
  await (await openPage(WORK)).run(ask)
  expect(arrived.filter(line => !line.startsWith('OPTIONS'))).not.toContain('GET from undefined')
})

describe('a page acts as the user only where it may', () => {
  const STRANGER = `https://${deployment.webOfficeHost}`
  const ALL = 'lax none strict'
  const load = (tag: string, attributes = {}) =>
    `(url => new Promise(resolve => {
      const attributes = ${JSON.stringify(attributes)}
      const element = Object.assign(document.createElement('${tag}'), attributes, { onload: resolve, onerror: resolve })
      element['${tag}' === 'link' ? 'href' : 'src'] = url
      document.body.appendChild(element)
    }).then(({ type }) => type))`
  const send = (init: RequestInit) =>
    `(url => fetch(url, ${JSON.stringify({ credentials: 'include', ...init })})
      .then(answer => answer.type, error => error.name))`
  const json = { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{}' }
  const postForm = `(url => new Promise(resolve => {
    document.body.innerHTML = '<iframe name="target"></iframe><form method="post" target="target"></form>'
    document.forms[0].action = url
    document.querySelector('iframe').onload = () => resolve('done')
    document.forms[0].submit()
  }))`

  /** What an untrusted page does, what it learns, and what its target gets. */
  const CASES: [string, string, string, string[]][] = [
    ['a picture', load('img'), 'error', ['GET none']],
    ['a script', load('script'), 'load', ['GET none']],
    ['a prefetch', load('link', { rel: 'prefetch' }), 'load', ['GET none']],
    ['a report', send({ mode: 'no-cors', method: 'POST', body: 'a' }), 'opaque', ['POST none']],
    ['a form', postForm, 'done', ['POST none']],
    ['JSON', send(json), 'TypeError', ['OPTIONS']],
    ['PUT', send({ method: 'PUT' }), 'TypeError', ['OPTIONS']],
    ['DELETE', send({ method: 'DELETE' }), 'TypeError', ['OPTIONS']],
    ['a header', send({ headers: { 'x-own': '1' } }), 'TypeError', ['OPTIONS']],
    ['JSON where it may', send(json), 'cors', ['OPTIONS', 'POST none']],
  ]

  probe('seen', ({ method, url, headers: { origin = '' } }) => {
    if (!url.search.includes('may')) return { status: method === 'OPTIONS' ? 405 : 200 }
    return {
      headers: {
        'access-control-allow-origin': origin,
        'access-control-allow-credentials': 'true',
        'access-control-allow-headers': 'content-type',
      },
    }
  })

  async function plantCookies(partition = '') {
    await client.evaluate(
      async ({ session }, { url, domain, partition }) => {
        const { cookies } = session.fromPartition(partition)
        const sites = { none: 'no_restriction', lax: 'lax', strict: 'strict' } as const
        for (const [name, sameSite] of Object.entries(sites))
          await cookies.set({ url, domain, name, value: '1', sameSite, secure: true })
      },
      { url: WORK, domain: deployment.workHost, partition },
    )
  }

  /** Does something in a page. Returns what the server gets: method, cookies, and any wrong Origin or Referer. */
  async function act(page: Awaited<ReturnType<typeof openPage>>, target: string, code: string) {
    const query = `?${encodeURIComponent(target)}&${++opened}`
    const result = await page.run<string>(
      `${code}('${new URL(target).origin}${PROBES}/seen${query}')`,
    )
    const own = await page.run<string[]>('[origin, location.origin]')
    const arrived = workspace.requests
      .filter(({ url }) => url.search === query)
      .map(({ method, headers: { cookie = '', origin, referer } }) => {
        const cookies = ['lax', 'none', 'strict'].filter(name => cookie.includes(`${name}=1`))
        const claimed = [origin, referer && new URL(referer).origin].filter(
          site => site && !own.includes(site),
        )
        return [method, ...cookies, ...claimed].join(' ')
      })
    return { result, arrived }
  }

  test.each([
    ['the plain route', WORK],
    ['a device host', DEVICE],
  ])('an untrusted page, on %s, does what it can in plain Chromium', async (_route, site) => {
    const seen = async (partition?: string) => {
      await plantCookies(partition)
      const page = await openPage(STRANGER, partition)
      const table = []
      for (const [name, code] of CASES) {
        const { result, arrived } = await act(page, `${site}/${name}`, code)
        table.push([name, result, arrived])
      }
      return table
    }
    const expected = CASES.map(([name, , result, arrived]) => [name, result, arrived])
    expect(await seen()).toEqual(expected)
    expect(await seen('direct')).toEqual(expected)

    // An outside identity provider comes back to the login by a document.
    const frame = await act(await openPage(STRANGER), site, load('iframe'))
    expect(frame.arrived).toEqual([expect.stringContaining(`GET ${ALL}`)])
  })

  test('a trusted page needs no preflight, and keeps its login on other sites', async () => {
    await plantCookies()
    for (const site of [WORK, DEVICE]) {
      const { arrived } = await act(await openPage(FOREIGN), site, send(json))
      expect(arrived).toEqual([`POST ${ALL}`])
    }
  })

  test('a sandboxed frame gets the pictures of its own host, and no more', async () => {
    await plantCookies()
    const page = await openPage(DEVICE)
    await page.run(src => {
      const frame = Object.assign(document.createElement('iframe'), {
        src,
        sandbox: 'allow-scripts',
      })
      document.body.appendChild(frame)
    }, `${DEVICE}${PROBES}/page.html?sandboxed`)
    const sandboxed = { ...(await client.page(/\?sandboxed$/)), close: page.close }
    expect((await act(sandboxed, DEVICE, load('img'))).arrived).toEqual([
      expect.stringContaining(`GET ${ALL}`),
    ])
    expect((await act(sandboxed, DEVICE, send(json))).arrived).toEqual(['OPTIONS'])
    expect((await act(sandboxed, WORK, load('img'))).arrived).toEqual(['GET none'])
  })
})

test('a redirected document of a device host runs under the address it was sent to', async () => {
  const page = await openPage(WORK)
  const target = `${FOREIGN}${PROBES}/page.html?landed`
  await page.run(address => {
    document.body.appendChild(document.createElement('iframe')).src = address
  }, `${DEVICE}${PROBES}/redirect?status=302&to=${target}`)
  const landed = await client.page(/^https:\/\/elsewhere[^?]*\?landed$/)
  expect(await landed.run('origin')).toBe(FOREIGN)
})

test('a redirected document gets no policy of the redirect', async () => {
  probe('strict', () => ({
    status: 302,
    headers: { location: 'script.html', 'content-security-policy': "script-src 'none'" },
  }))
  probe('script.html', () => html('<!doctype html><script>document.title = "run"</script>'))
  await (await openPage(WORK)).run(`location = 'strict'`)
  expect(await (await client.page(/script\.html$/)).run('document.title')).toBe('run')
})

test.each([
  [WORK, `/typ${PROBES}/report`],
  [DEVICE, `/typ${PROBES}/report`],
  [WORK, `${PROBES}/report.csv`],
  [WORK, `${PROBES}/plan.dwg`],
])('a link of %s that leads to the file %s saves it, and the page stays', async (site, file) => {
  workspace.route(`GET *${file}`, () => ({
    headers: {
      'content-type': 'text/plain',
      'content-disposition': 'attachment; filename=a.txt',
    },
    body: 'report',
  }))
  const page = await openPage(site)
  const saved = client.evaluate(
    ({ session }) =>
      new Promise(resolve =>
        session.defaultSession.once('will-download', (event, item) => {
          event.preventDefault()
          resolve(item.getFilename())
        }),
      ),
  )
  await page.run(`location = 'redirect?status=302&to=${file}'`)
  expect(await saved).toBe('a.txt')
  expect(await page.run('location.pathname')).toBe(`${PROBES}/page.html`)
})

test.each([
  ['a login with a code for one use', 'callback.jhtml', 302, 'GET'],
  ['a form', 'order.json', 307, 'POST'],
])('%s goes to the address of a redirect once', async (_, target, status, method) => {
  const asked: unknown[] = []
  probe(target, ({ method }) => {
    asked.push(method)
    return html('<!doctype html><title>done</title>')
  })
  const page = await openPage(WORK)
  await page.run(form => {
    document.body.innerHTML = form
    document.forms[0]!.submit()
  }, `<form method=post action="redirect?status=${status}&to=${target}"></form>`)
  await client.page(RegExp(`${target}$`))
  expect(asked).toEqual([method])
})

test("a redirect's target neither gets nor sets the workspace's cookies", async () => {
  const page = await openPage(DEVICE)
  await page.run(
    to => fetch(`redirect?status=302&to=${to}`).then(() => {}),
    `${FOREIGN}${PROBES}/cookie?planted`,
  )
  expect(lastRequest(`${PROBES}/redirect`)?.headers.cookie).toContain('Q=')
  expect(lastRequest(`${PROBES}/cookie`)?.headers.cookie).toBeUndefined()
  expect(await page.run('document.cookie')).not.toContain('planted')
  expect(await (await openPage(FOREIGN)).run('document.cookie')).toContain('note=planted')
})

test('what a page needs first is asked for with the higher priority', async () => {
  const page = await openPage(WORK)
  await client.evaluate(({ net }) => {
    const { request } = net
    priorities = []
    net.request = options => {
      const { url = '', priority = 'idle' } = options as Electron.ClientRequestConstructorOptions
      priorities.push(`${url.split('?')[1]} ${priority}`)
      return request(options)
    }
  })
  await page.run(() =>
    Promise.all([
      fetch('echo?read'),
      ...(['link', 'script', 'img', 'iframe'] as const).map(name => {
        const element = document.createElement(name)
        const address = `echo?${name}`
        Object.assign(element, { rel: 'stylesheet', href: address, src: address })
        return new Promise(resolve => {
          element.onload = element.onerror = resolve
          document.body.append(element)
        })
      }),
    ]).then(() => {}),
  )
  expect((await client.evaluate(() => priorities)).sort()).toEqual([
    'iframe highest',
    'img lowest',
    'link highest',
    'read medium',
    'script medium',
  ])
})

test('a reload asks the server again, however long it lets the page be kept', async () => {
  let count = 0
  probe('kept.html', () => {
    const body = `<!doctype html><body>${++count}`
    const kept = { 'cache-control': 'max-age=1000', 'content-length': String(body.length) }
    return { headers: { ...html('').headers, ...kept }, body }
  })
  await (await openPage(WORK)).run(`location = 'kept.html'`)
  const page = await client.page(/kept\.html$/)
  await page.waitFor(`document.body.innerText === '1'`)
  await page.run('location.reload()')
  await page.waitFor(`document.body.innerText === '2'`)
})

test('a reconnect closes the connections of every route', async () => {
  probe('connection', ({ request }) => json(request.socket.remotePort))
  const pages = [await openPage(WORK), await openPage(DEVICE)]
  const connections = () =>
    Promise.all(
      pages.map(page => page.run<number>(`fetch('connection').then(answer => answer.json())`)),
    )
  const before = await connections()
  expect(await connections()).toEqual(before)
  await client.evaluate(({ load, session }) =>
    load<typeof import('../app/src/offline-page/recovery.ts')>(
      'src/offline-page/recovery',
    ).cleanupSessionConnections(session.defaultSession),
  )
  for (const connection of await connections()) expect(before).not.toContain(connection)
})

test('a server may delete its HttpOnly cookie', async () => {
  const page = await openPage(DEVICE)
  const receive = (cookie: string) =>
    page.run(url => fetch(url).then(answer => answer.text()), `cookie?${cookie}`)
  const { hostname } = new URL(DEVICE)
  const isHeld = () =>
    client.evaluate(async ({ session }, domain) => {
      const found = await session.defaultSession.cookies.get({ domain, name: 'note' })
      return found.map(({ httpOnly }) => httpOnly)
    }, hostname)
  await receive('1;HttpOnly')
  expect(await isHeld()).toEqual([true])
  await receive(';Expires=Thu,%2001%20Jan%201970%2000:00:00%20GMT')
  expect(await isHeld()).toEqual([])
})

describe('the login', () => {
  const logIn = `new Promise(resolve => {
    window.VkUserJsonp7 = resolve
    document.body.innerHTML = '<iframe name="login"></iframe><form method="post" target="login"></form>'
    document.forms[0].action = 'https://login.${deployment.webDomain}/login?fun=parent.VkUserJsonp7&secret=<s>&constructor=c'
    document.forms[0].submit()
  })`

  test('has both cookies stored before the page follows its redirect', async () => {
    const page = await openPage(WORK)
    await client.evaluate(async ({ session }, url) => {
      for (const name of ['Q', 'T']) await session.defaultSession.cookies.remove(url, name)
    }, WORK)
    expect(await page.run(logIn)).toMatchObject({ errno: '0', secret: '<s>' })
    expect(lastRequest('/psp_jump.html')?.headers.cookie).toMatch(/Q=sample-Q.*T=sample-T/)
    expect(await loginCookies()).toEqual(expect.arrayContaining(['Q', 'T']))
  })

  test('ends on the fallback page when the jump page stalls, and its parameters are never reported', async () => {
    workspace.route(`GET ${deployment.workHost}/psp_jump.html`, (_question, response) => {
      response.writeHead(200, { 'content-type': 'text/html' }).write('<html>')
      return undefined
    })
    const result = await (await openPage(WORK)).run(logIn)
    expect(result).toEqual({ fun: 'parent.VkUserJsonp7', secret: 's', errno: '0' })
    await expect
      .poll(() => workspace.records.logs.map(({ attr }) => attr))
      .toContain('fallback_success')
    expect(JSON.stringify(workspace.records.logs) + client.output()).not.toContain('secret')
  })
})

test('an upload goes through a CONNECT proxy with TLS, with its length', async () => {
  const proxy = await startConnectProxy(workspace.port)
  onTestFinished(proxy.close)
  await client.evaluate(({ session }, rule) => {
    session.defaultSession.resolveProxy = async () => rule
  }, proxy.rule)
  const size = 3_000_000
  const answer = await (await openPage(WORK)).run(
    size =>
      fetch('/api/s3/upload', {
        method: 'POST',
        body: new Blob([new Uint8Array(size).fill(7)]),
      }).then(answer => answer.json()),
    size,
  )
  const sha256 = createHash('sha256').update(Buffer.alloc(size, 7)).digest('hex')
  expect(answer).toMatchObject({ data: { size, sha256 } })
  expect(proxy.tunnels).toEqual([`${deployment.workHost}:443`])
})

test('media from the storage plays inline and seeks by segments', async () => {
  files.set('录音.wav', silence(600))
  const page = await openPage(DEVICE)
  const position = await page.run(`new Promise((resolve, reject) => {
    const audio = window.audio = new Audio('/typ/录音.wav')
    audio.onloadedmetadata = () => { audio.currentTime = 590 }
    audio.onseeked = () => resolve([audio.duration, audio.currentTime])
    audio.onerror = () => reject(new Error(audio.error.message))
  })`)
  expect(position).toEqual([600, 590])
  const ranges = workspace.requests
    .filter(({ url }) => url.pathname.startsWith('/files/'))
    .map(({ headers }) => headers.range!.match(/\d+/g)!.map(Number))
  expect(ranges.every(([from, to]) => to! - from! < 2 * 1024 ** 2)).toBe(true)
  expect(ranges.some(([, to]) => to! > 590 * 16_000)).toBe(true)
  expect(client.output()).not.toContain('signature')
})

test('an attachment is an image where it is shown, and keeps its name where it is fetched', async () => {
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>'
  const disposition = Buffer.from('attachment; filename=名.svg').toString('latin1')
  probe('picture', () => ({
    headers: { 'content-type': 'image/svg+xml', 'content-disposition': disposition },
    body: picture,
  }))
  const seen = await (await openPage(WORK)).run(`(async () => {
    const image = Object.assign(new Image(), { src: 'picture?attname=shown.svg' })
    await image.decode()
    return [image.width, (await fetch('picture?attname=saved.svg')).headers.get('content-disposition')]
  })()`)
  expect(seen).toEqual([7, 'attachment; filename=%E5%90%8D.svg'])
  await client.written('imageForwarder (inline)')
})

test('the help centre, the preview CDN and the push platform answer through their forwarders', async () => {
  const help = await openPage(deployment.faqPageOrigin)
  const askJson = (url: string) => fetch(url).then(answer => answer.json())
  expect(await help.run(askJson, `https://${deployment.faqApiHost}/list`)).toMatchObject({
    errno: 0,
  })

  const page = await openPage(DEVICE)
  expect(await page.run(askJson, `https://${deployment.pushPlatformHosts[0]}/a?text=好`)).toEqual({
    summary: '摘要：好',
  })
  const script = `https://${deployment.webOfficeHost}/weboffice/weboffice-static/a.js`
  await page.run(`document.body.appendChild(document.createElement('script')).src = '${script}'; 0`)
  await page.waitFor('window.sampleViewerLoaded')
  await client.written(`web-office forward GET ${script} -> 200`)
})

test("the business APIs get the install channel, and the page learns the server's address", async () => {
  const address = await (await openPage(DEVICE)).run(
    `fetch('/orvo/api/vude/my').then(answer => answer.headers.get('x-remote-address'))`,
  )
  expect(address).toBe('127.0.0.1')
  expect(lastRequest('/orvo/api/vude/my')?.headers['x-orvodesk-channel']).toBeTruthy()
})

test('a body too large to hold goes out in chunks, whole', async () => {
  probe('count', async ({ request, headers }) =>
    json([(await buffer(request)).length, headers['transfer-encoding']]),
  )
  const seen = await (await openPage(WORK)).run(
    `fetch('count', { method: 'PUT', body: new Blob([new Uint8Array(2e6)]) }).then(answer => answer.json())`,
  )
  expect(seen).toEqual([2e6, 'chunked'])
})

/** A WAV file of 16 000 one-byte samples a second. */
function silence(seconds: number): Buffer {
  const file = Buffer.alloc(44 + seconds * 16_000, 128)
  file.write('RIFF----WAVEfmt \x10\0\0\0\x01\0\x01\0--------\x01\0\x08\0data', 'latin1')
  const sizes = { 4: file.length - 8, 24: 16_000, 28: 16_000, 40: file.length - 44 }
  for (const [offset, size] of Object.entries(sizes)) file.writeUInt32LE(size, Number(offset))
  return file
}

test("the client's own requests that hang don't keep it from the host for ever", async () => {
  probe('hang', () => undefined)
  await hurry(client, { OWN_REQUEST_LIMIT_MS: 500 })
  const answer = await client.evaluate(async ({ net }, site) => {
    const giveUp = AbortSignal.timeout(50)
    const hanging = Array.from({ length: 6 }, () =>
      net.fetch(`${site}/hang`, { signal: giveUp }).catch(() => 'given up'),
    )
    const given = await Promise.all(hanging)
    const next = await net.fetch(`${site}/status?204`, { bypassCustomProtocolHandlers: true })
    return [...given, next.status]
  }, `${WORK}${PROBES}`)
  expect(answer).toEqual([...Array(6).fill('given up'), 204])
})

test.each([WORK, new URL(DEVICE).origin, `https://${deployment.bootstrapEntryHost}`])(
  'requests to %s that hang end when their page gives them up, navigates again or closes',
  async origin => {
    probe('hang', () => undefined)
    const [page, other] = [await openPage(origin), await openPage(origin)]
    const ask = () => other.run(`fetch('status?404').then(answer => answer.status)`)
    await page.run(`Promise.all(
      Array.from({ length: 6 }, () =>
        fetch('hang', { signal: AbortSignal.timeout(50) }).catch(() => {})))`)
    expect(await ask()).toBe(404)

    await page.run(`(async () => {
      for (let times = 0; times < 7; times++) {
        location.assign('hang')
        await new Promise(resolve => setTimeout(resolve, 50))
      }
      window.stop()
    })()`)
    expect(await ask()).toBe(404)

    // No connection is left for the next page.
    const hang = `void Array.from({ length: 8 }, () => fetch('hang').catch(() => {}))`
    await page.run(hang)
    await page.run(`location.assign('page.html?left')`)
    const left = await client.page(/\?left$/)
    expect(await ask()).toBe(404)

    await left.run(hang)
    await page.close()
    expect(await ask()).toBe(404)
  },
)

describe('a page with a service worker', () => {
  const javascript = { 'content-type': 'text/javascript' }
  probe('worker.js', () => ({
    headers: javascript,
    body: `
      addEventListener('install', () => skipWaiting())
      addEventListener('activate', event => event.waitUntil(clients.claim()))
      addEventListener('fetch', event => {
        if (!event.request.url.startsWith(location.origin)) event.respondWith(fetch(event.request))
      })`,
  }))

  async function openPageWithWorker(origin: string) {
    const page = await openPage(origin)
    await page.run(`(async () => {
      const controlled = new Promise(resolve => {
        navigator.serviceWorker.oncontrollerchange = resolve
      })
      await navigator.serviceWorker.register('worker.js')
      await controlled
    })()`)
    return page
  }

  test('gets the pictures and scripts of other sites', async () => {
    probe('picture', () => ({ headers: { 'content-type': 'image/png' }, body: SAMPLE_PNG }))
    probe('title.js', () => ({ headers: javascript, body: 'document.title = "run"' }))
    const page = await openPageWithWorker(WORK)
    const seen = await page.run(async others => {
      const load = (name: 'img' | 'script', path: string) =>
        new Promise(resolve => {
          const element = document.createElement(name)
          element.onload = element.onerror = event => resolve((event as Event).type)
          element.src = `${others}/${path}`
          document.body.append(element)
        })
      return [await load('img', 'picture'), await load('script', 'title.js'), document.title]
    }, `${FOREIGN}${PROBES}`)
    expect(seen).toEqual(['load', 'load', 'run'])
  })

  test('of an untrusted site still cannot read the workspace', async () => {
    const page = await openPageWithWorker(`https://${deployment.webOfficeHost}`)
    const ask = `fetch('${WORK}/api/user/info').then(answer => answer.status)`
    expect(await page.run(ask)).toBe(403)
  })
})
