/*
 * Checks which events a page tells during a navigation, in which order, where the page ends up and
 * how the promise of `loadURL` settles. Most tests start a local server and a client, and run
 * their steps inside the client through `evaluate`, where a wrapped `emit` notes events in a
 * shared list. The table of ways drives the main test: they run one after the other in a single
 * page, so each first loads the start page and empties the list. The last two tests need no
 * client: they call the handlers of `createFrames` and `createNavigations` directly, in an order
 * that the test chooses.
 */
import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createHome, startScript, startServer } from '../fixture.ts'
import { createFrames } from './frames.ts'
import { createNavigations } from './navigation.ts'
import type { Page } from './page.ts'

/**
 * Types only: `SCRIPT` creates both globals in the client, so they may be used just inside
 * functions passed to `evaluate`.
 */
declare const page: import('electron').WebContents
declare const told: string[]

/** Notes the events about navigations, with the address and the error that they tell. */
const SCRIPT = `
  globalThis.told = []
  app.whenReady().then(() => {
    globalThis.page = new electron.BrowserWindow({ show: false }).webContents
    const { emit } = page
    page.emit = (name, ...args) => {
      const address = args.find(argument => /^\\w+:/.test(argument))?.replace(/^(blob:).*|https:..a.example/, '$1')
      const error = args.find(argument => argument < -1)
      if (/^(did|will|dom)/.test(name)) told.push([name, address, error].filter(Boolean).join(' '))
      return emit.call(page, name, ...args)
    }
  })`

/**
 * A load that fails ends with these four as well, after its `did-fail-load`.
 */
const LOADED = ['dom-ready', 'did-frame-finish-load', 'did-finish-load', 'did-stop-loading']
const arrived = (path: string) => [`did-frame-navigate ${path}`, `did-navigate ${path}`, ...LOADED]
/**
 * For navigations that a page's script starts. `will-navigate` is left out, as it is told for the
 * top frame but not for a child frame.
 */
const asked = (path: string) => [`did-start-navigation ${path}`, `will-frame-navigate ${path}`]

interface Way {
  /** What the client loads, or else the script with which the page leaves. */
  load?: string
  /**
   * Ignored when `load` is given. Its result is not looked at.
   */
  run?: string
  /** The event that a listener prevents. */
  refused?: string
  /**
   * Without the leading `did-start-loading`, which the test puts before each list.
   */
  told: string[]
  outcome?: string
  /** Where the page is in the end. */
  at: string
}

const WAYS: Record<string, Way> = {
  'of the client': {
    load: 'https://a.example/page',
    told: ['did-start-navigation /page', ...arrived('/page')],
    at: '/page',
  },
  'of the page itself': {
    run: 'location.href = "/page"',
    told: [
      'did-start-navigation /page',
      'will-frame-navigate /page',
      'will-navigate /page',
      ...arrived('/page'),
    ],
    at: '/page',
  },
  'that a listener refuses': {
    run: 'location.href = "/page"',
    refused: 'will-navigate',
    told: [
      'did-start-navigation /page',
      'will-frame-navigate /page',
      'will-navigate /page',
      'did-stop-loading',
    ],
    at: '/start',
  },
  'that the server redirects': {
    load: 'https://a.example/old',
    told: [
      'did-start-navigation /old',
      'will-redirect /page',
      'did-redirect-navigation /page',
      ...arrived('/page'),
    ],
    at: '/page',
  },
  'that the next one overtakes': {
    load: 'https://a.example/hasty',
    told: [
      'did-start-navigation /hasty',
      'did-frame-navigate /hasty',
      'did-navigate /hasty',
      'did-start-navigation /page',
      'will-frame-navigate /page',
      'will-navigate /page',
      ...arrived('/page'),
    ],
    outcome: 'ERR_ABORTED -3',
    at: '/page',
  },
  'without a page at its end': {
    load: 'https://a.example/nothing',
    told: ['did-start-navigation /nothing', 'did-stop-loading'],
    outcome: 'ERR_FAILED -2',
    at: '/start',
  },
  'that turns into a download': {
    run: 'location.href = "/file"',
    told: [...asked('/file'), 'will-navigate /file', 'did-stop-loading'],
    at: '/start',
  },
  'to a mail address': {
    run: 'location.href = "mailto:a@a.example"',
    refused: 'will-navigate',
    told: [...asked('mailto:a@a.example'), 'will-navigate mailto:a@a.example', 'did-stop-loading'],
    at: '/start',
  },
  'of a child frame': {
    run: 'frames[0].location.href = "/page"',
    told: [
      ...asked('/page'),
      'did-frame-navigate /page',
      'did-frame-finish-load',
      'did-stop-loading',
    ],
    at: '/start',
  },
  'of a child frame that a listener refuses': {
    run: 'frames[0].location.href = "/page"',
    refused: 'will-frame-navigate',
    told: [...asked('/page'), 'did-stop-loading'],
    at: '/start',
  },
  'of a child frame that turns into a download': {
    run: 'frames[0].location.href = "/file"',
    told: [...asked('/file'), 'did-stop-loading'],
    at: '/start',
  },
  'that fails': {
    load: 'https://a.example/broken',
    told: [
      'did-start-navigation /broken',
      'did-fail-provisional-load /broken -324',
      'did-fail-load /broken -324',
      ...LOADED,
    ],
    outcome: 'ERR_EMPTY_RESPONSE -324',
    at: '/broken',
  },
  'within the page': {
    run: 'history.pushState(null, "", "/pushed")',
    told: ['did-start-navigation /pushed', 'did-navigate-in-page /pushed', 'did-stop-loading'],
    at: '/pushed',
  },
}

/**
 * Other paths get a bare `<p>`. The start page needs its frame for the ways that use `frames[0]`,
 * and `/hasty` leaves by script while it is still loading, so its load ends with `ERR_ABORTED`.
 */
const PAGES: Record<string, string> = {
  '/start': '<iframe src="/child"></iframe>',
  '/hasty': '<script>location.href = "/page"</script>',
}

async function startClient() {
  const { switches } = await startServer((request, response) => {
    if (request.url === '/old') return response.writeHead(302, { location: '/page' }).end()
    // A 204 has no document to show, so the page stays at `/start`.
    if (request.url === '/nothing') return response.writeHead(204).end()
    if (request.url === '/broken') return response.destroy()
    // No return here: the header turns the ordinary answer below into a download.
    if (request.url === '/file') response.setHeader('content-disposition', 'attachment')
    response.setHeader('content-type', 'text/html').end(PAGES[request.url!] ?? '<p>')
  })
  const client = startScript(SCRIPT, { args: switches })
  return (way: Pick<Way, 'load' | 'run' | 'refused'>) =>
    client.evaluate(async (_electron, { load, run, refused }) => {
      // The listener is set when this is called, so call it before the step that causes the event.
      // `setImmediate` lets the remaining listeners of the event run first.
      const stopped = () =>
        new Promise<void>(resolve => page.once('did-stop-loading', () => setImmediate(resolve)))
      const before = stopped()
      await page.loadURL('https://a.example/start')
      // `loadURL` alone is not enough: a `did-stop-loading` of the start page that came later
      // would end the wait for the next navigation too early.
      await before
      told.length = 0
      const end = stopped()
      if (refused) page.once(refused as 'will-navigate', event => event.preventDefault())
      // A load that succeeds gives undefined, a failed one a text such as `ERR_FAILED -2`. The
      // script's promise is dropped, because it may never settle once its document has been left.
      const outcome = load
        ? page.loadURL(load).catch(error => `${error.code} ${error.errno}`)
        : void page.executeJavaScript(run!)
      await end
      const at = page.getURL().replace('https://a.example', '')
      // The list is copied before `outcome` is awaited, so events that come during that wait are
      // not in the result.
      return { told: [...told], outcome: await outcome, at }
    }, way)
}

test('tells the way of each navigation as Electron does', async () => {
  const go = await startClient()
  const seen: Record<string, unknown> = {}
  // One at a time, since all ways share the page and its list.
  for (const [name, { load, run, refused }] of Object.entries(WAYS))
    seen[name] = await go({ load, run, refused })
  // Ways without an outcome have it undefined here, which `toEqual` treats like a missing
  // property.
  const expected = Object.entries(WAYS).map(([name, { told, outcome, at }]) => [
    name,
    { told: ['did-start-loading', ...told], outcome, at },
  ])
  expect(seen).toEqual(Object.fromEntries(expected))
})

test('a navigation to a blob, which needs no request, can be refused too', async () => {
  const go = await startClient()
  const run = `location.href = URL.createObjectURL(new Blob([''], { type: 'text/html' }))`
  const { told, at } = await go({ run, refused: 'will-frame-navigate' })
  // `SCRIPT` cuts a blob's address after the scheme, as the rest differs from run to run.
  expect(told).toContain('will-frame-navigate blob:')
  expect(told).not.toContain('did-navigate blob:')
  expect(at).toBe('/start')
})

test('a load replaces the one before it, also that of the same address, and waits for a blocked page', async () => {
  const { switches } = await startServer((_request, response) => response.end())
  const home = createHome()
  const preload = path.join(home, 'preload.js')
  fs.writeFileSync(
    preload,
    `onpagehide = () => require('electron').ipcRenderer.sendSync('leaving')`,
  )
  const client = startScript('', { home, args: switches })
  const ends = await client.evaluate(async ({ BrowserWindow, ipcMain }, preload) => {
    ipcMain.on('leaving', event => {
      // `sendSync` blocks the page that is being left until this value is set.
      event.returnValue = true
    })
    const { webContents } = new BrowserWindow({ webPreferences: { preload } })
    const load = () => webContents.loadURL('https://a.example/').catch(error => error.code)
    // Puts a page with the `onpagehide` handler in place, so that the loads below have to wait for
    // it.
    await load()
    // All 40 start without waiting for each other: 39 are replaced by their successor, and just
    // the last one arrives.
    return Promise.all(Array.from({ length: 40 }, load))
  }, preload)
  expect(ends).toEqual([...Array(39).fill('ERR_ABORTED'), undefined])
})

test('going to a part of the same page is over at once, and a load ends with its window', async () => {
  const { switches } = await startServer(() => {}) // never answers
  const client = startScript(SCRIPT, { args: switches })
  const ends = await client.evaluate(async () => {
    const document = 'data:text/html,<p>one</p>'
    await page.loadURL(document)
    // Only the fragment differs, so no new document is loaded, and the promise must resolve
    // without one.
    await page.loadURL(`${document}#part`)
    // Waits as long as the page loads.
    const element = page.executeJavaScript('[document.querySelector("p")]')
    // An array that holds an element can't be cloned. This very message shows that the script did
    // run.
    const refusal = await element.catch((error: Error) => error.message)
    const lost = page.loadURL('https://a.example/').catch((error: Error) => error.message)
    // The server never answers, so closing the page is what ends this load.
    page.close()
    return { refusal, lost: await lost }
  })
  expect(ends).toEqual({
    refusal: 'An object could not be cloned.',
    lost: expect.stringContaining('ERR_FAILED'),
  })
})

test('a reload during the first load asks for that page again', async () => {
  const first = Promise.withResolvers<void>()
  let requests = 0
  const { switches } = await startServer((_request, response) => {
    // The first request stays open, so `did-finish-load` can come only from the reload.
    if (++requests > 1) response.end()
    else first.resolve() // and never answers
  })
  const client = startScript(SCRIPT, { args: switches })
  const end = client.evaluate(async () => {
    page.loadURL('https://a.example/').catch(() => {})
    await new Promise<void>(resolve => page.once('did-finish-load', resolve))
    return page.getURL()
  })
  // Reloading before the request has reached the server would not test a load under way.
  await first.promise
  await client.evaluate(() => page.reload())
  expect(await end).toBe('https://a.example/')
})

/** A load in a page whose Chromium tells what the test lets it tell. */
function startLoad(answer: object) {
  // Collects the handlers of both modules by event name, so that a test can call them like
  // Chromium's events.
  const told: Record<string, (params: object) => unknown> = {}
  const page = {
    handle: (handlers: typeof told) => void Object.assign(told, handlers),
    // Every command gets this same answer, whatever its method.
    send: async () => answer,
    caughtUp: async () => {},
  } as object as Page
  const frames = createFrames(page)
  const options = { page, frames, refreshHistory: async () => {}, events: new EventEmitter() }
  const loading = createNavigations(options).load('https://a.example/')
  const frame = { frameId: 'top', loaderId: 'next', url: 'https://a.example/' }
  // Gives the main frame its id. Before this, events for `top` would find no frame.
  told.attached!({ targetId: 'top' })
  told['Page.frameStartedNavigating']!(frame)
  return { loading, told, frame }
}

test('a late end of the last page does not end the load of the next one', async () => {
  const { loading, told, frame } = startLoad({ loaderId: 'next' })
  // The order in which a busy Chromium was seen to tell it.
  told['Page.frameStoppedLoading']!(frame)
  await told['Page.frameNavigated']!({ frame: { id: 'top', securityOrigin: frame.url, ...frame } })
  // Carries the loader id `next`, the one that the answer to the load named.
  told['Page.lifecycleEvent']!({ ...frame, name: 'load' })
  await expect(loading).resolves.toBeUndefined()
})

test('a load that Chromium gives up without a further event fails', async () => {
  const { loading, told } = startLoad({ loaderId: 'next', errorText: 'net::ERR_ABORTED' })
  // The request id equals the loader id, which marks this as the request for the document itself.
  told['Network.loadingFailed']!({ requestId: 'next', errorText: 'net::ERR_ABORTED' })
  await expect(loading).rejects.toThrow('ERR_FAILED')
})
