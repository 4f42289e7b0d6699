/*
 * Checks the sample service from outside, through real HTTPS requests to its local port. A fresh
 * service runs for each test, and `ask` turns an exchange into one string, the status and then the
 * body, which the expectations compare. The tests also reach into the running service: they read
 * what it has recorded and change its behaviour between requests.
 */
import https from 'node:https'
import { text } from 'node:stream/consumers'
import { gzipSync } from 'node:zlib'
import { beforeEach, expect, test } from 'vitest'
import deployment from '../app/deployment.json' with { type: 'json' }
import { startSandboxService } from './service.ts'

let service: Awaited<ReturnType<typeof startSandboxService>>
beforeEach(async () => {
  // Starting anew keeps records and changed behaviour from leaking into the next test. Vitest
  // calls the returned function as the cleanup.
  service = await startSandboxService()
  return () => service.close()
})

/** One request as any client that trusts the certificate sends it, the host's name checked. */
async function ask(address: string, options: https.RequestOptions = {}, body = '') {
  const { host, pathname, search } = new URL(address)
  const { port, certificate: ca } = service
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  // The connection goes to the loopback address, so no host name is looked up. The wanted host
  // travels as `servername`, against which the certificate is checked, and in the `host` header.
  https
    .request({ ...options, host: '127.0.0.1', port, path: pathname + search, ca, servername: host })
    .setHeader('host', host)
    .on('response', async response => resolve(`${response.statusCode} ${await text(response)}`))
    .on('error', reject)
    .end(body)
  return promise
}

test('its certificate stands for the hosts of the deployment and no other', async () => {
  const device = `https://n${'0'.repeat(32)}.${deployment.workHost}/`
  expect(await ask(device)).toContain('示例工作区')
  // A 404 is enough here: an HTTP status arrives only after the certificate has been accepted.
  expect(await ask(`https://${deployment.webDomain}/`)).toMatch(/^404/)
  await expect(ask('https://elsewhere.test/')).rejects.toThrow(/altnames/)
})

test('keeps log records, statistics and beacons as the client sends them', async () => {
  const record = { action: 'started', _ts: '1' }
  const report = {
    header: { vn: '1.0.0' },
    event: [{ time: 1, key: 'k', acc: 1, seg: { a: '>>?' } }],
  }
  // The Base64 text goes into the form unescaped, so a plus in it must survive, whereas the plus
  // in the beacon's `a+b` must become a space.
  const content = gzipSync(JSON.stringify(report)).toString('base64')
  const answers = await Promise.all([
    ask(
      `${deployment.logEndpoint}?APIVersion=0.6.0`,
      { method: 'POST' },
      JSON.stringify({ __logs__: [record], __tags__: { tags: 'tags' }, __topic__: 'topic' }),
    ),
    ask(
      `https://${deployment.statisticsHost}/pstat/plog.php`,
      { method: 'POST' },
      `p=cssdk&content=${content}`,
    ),
    ask(`https://${deployment.beaconHost}/tessal/p.htm?key=vude_public&name=a+b`),
  ])
  // The space at the end comes from `ask`: the body after it is empty.
  expect(answers).toEqual(['200 ', '200 ', '200 '])
  expect(service.records).toEqual({
    logs: [record],
    statistics: [report],
    beacons: [{ key: 'vude_public', name: 'a b' }],
  })
})

test('answers for the login it sees, until a test changes its mind', async () => {
  const devices = `https://${deployment.workHost}/api/vude/my?appsource=kx`
  const loggedIn = { headers: { cookie: 'Q=q; T=t' } }
  expect(await ask(devices)).toMatch(/^401/)
  expect(await ask(devices, loggedIn)).toContain('"type":4')

  service.behaviour.devices = []
  expect(await ask(devices, loggedIn)).toContain('"list":[]')
  service.behaviour.answers['/api/vude/my'] = { status: 502, body: 'no JSON' }
  expect(await ask(devices, loggedIn)).toBe('502 no JSON')
  // The fixed answer has to go first, or its 502 would hide the 401 expected next.
  service.behaviour.answers = {}
  service.behaviour.loggedOut = true
  expect(await ask(devices, loggedIn)).toMatch(/^401/)
})
