/** What the interception adds to a request, beside a handler that only passes it on, and what large bodies cost in memory. */
import { Readable } from 'node:stream'
import deployment from '../app/deployment.json' with { type: 'json' }
import { startConnectProxy } from '../sandbox/connect-proxy.ts'
import { html, json } from '../sandbox/routes.ts'
import { signedInEnvironment } from '../sandbox/sample-login.ts'
import { loginOf, SAMPLE_USER } from '../sandbox/samples.ts'
import type { Client } from '../tests/harness/running-client.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import type { Bench } from './harness/bench.ts'

const SITE = `https://${deployment.workHost}`
const REQUESTS = 50
const MIB = 1024 ** 2

const ASK_OFTEN = `(async () => {
  for (let count = 0; count < ${REQUESTS}; count++) await (await fetch('/bench/small')).text()
})()`
const DOWNLOAD = `fetch('/bench/large').then(answer => answer.body.pipeTo(new WritableStream()))`

export default async function ({ compare, report }: Bench) {
  const workspace = await createWorkspace({ platform: 'win32' })
  const proxy = await startConnectProxy(workspace.port)
  try {
    workspace.route(`GET ${SITE}/bench/page.html`, () => html('<!doctype html>'))
    workspace.route(`GET ${SITE}/bench/small`, () => json({ code: 0 }))
    workspace.route(`GET ${SITE}/bench/large`, () => ({
      body: Readable.from(Array(1024).fill(Buffer.alloc(MIB))),
    }))
    const client = await workspace.start({ env: signedInEnvironment(loginOf(SAMPLE_USER)) })
    await client.evaluate(async ({ BrowserWindow, session }, address) => {
      const bare = session.fromPartition('bare')
      bare.protocol.handle('https', request =>
        bare.fetch(request, { bypassCustomProtocolHandlers: true }),
      )
      await new BrowserWindow({ show: false }).loadURL(`${address}?ours`)
      await new BrowserWindow({ show: false, webPreferences: { session: bare } }).loadURL(
        `${address}?bare`,
      )
    }, `${SITE}/bench/page.html`)
    const [ours, bare] = [await client.page(/\?ours$/), await client.page(/\?bare$/)]

    await compare(`${REQUESTS} requests on the plain route`, {
      ours: () => ours.run(ASK_OFTEN),
      bare: () => bare.run(ASK_OFTEN),
      rounds: 15,
      limit: { ratio: 1.1 },
    })
    const memory = { bare: 0, unit: 'MB', limit: { value: 100 } }
    report('growth for an upload of 1 GiB', {
      ...memory,
      ours: await growth(client, () => upload(client, proxy.rule)),
    })
    report('growth for a download of 1 GiB', {
      ...memory,
      ours: await growth(client, () => ours.run(DOWNLOAD)),
    })
  } finally {
    proxy.close()
    await workspace.remove()
  }
}

/** Straight into the forwarder: devshell would hold a page's whole body itself. */
function upload(client: Client, rule: string) {
  return client.evaluate(
    async ({ load, session }, { url, rule }) => {
      type Forwarder = (request: object) => Promise<{ status: number }>
      type Module = { createDiskUploadForwarder(session: object, options: object): Forwarder }
      const forward = load<Module>('src/interception/forwarders/upload').createDiskUploadForwarder(
        {
          cookies: session.defaultSession.cookies,
          login: {
            hasLeftSince: () => false,
            rightsOfAnswer: () => ({ maySignIn: true, maySignOut: true }),
          },
          resolveProxy: async () => rule,
        },
        { allowDevCertificate: () => true },
      )
      let pieces = 16 * 1024
      const body = new ReadableStream({
        pull: stream =>
          pieces-- ? stream.enqueue(new Uint8Array(64 * 1024).fill(1)) : stream.close(),
      })
      const { status } = await forward({ url, method: 'POST', headers: {}, body })
      if (status !== 200) throw new Error(`the upload ended with ${status}`)
    },
    { url: `${SITE}/api/s3/upload`, rule },
  )
}

/** How much larger the main process becomes during the work, in MB. */
async function growth(client: Client, work: () => Promise<unknown>): Promise<number> {
  const measure = () => client.evaluate(() => process.memoryUsage.rss())
  const before = await measure()
  const sizes = [Promise.resolve(before)]
  const watch = setInterval(() => sizes.push(measure()), 50)
  await work().finally(() => clearInterval(watch))
  return (Math.max(...(await Promise.all(sizes))) - before) / 1e6
}
