/** A page on any host that notes what its first script finds, under the strictest content security policy. */
import { randomUUID } from 'node:crypto'
import deployment from '../../app/deployment.json' with { type: 'json' }
import { html } from '../../sandbox/routes.ts'
import type { Client, Page, Workspace } from '../client.ts'

const POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  'frame-src *',
  'connect-src * ws: wss:',
  "require-trusted-types-for 'script'",
].join('; ')

const FIRST_SCRIPT = `
  window.found = {
    objects: Object.keys(window).filter(name => name.startsWith('orvo')),
    external: Object.keys(external),
    hasOwnSocket: String(WebSocket).includes('[native code]'),
    version: external.GetVersion?.(),
    settings: origin !== 'null' && localStorage['dizevozo.control.settings.v1'],
    peerConnection: typeof RTCPeerConnection,
  }
  window.links = []
  window.openUrlCallback = link => links.push(link)`

/** Before the client starts. Every host under "test" and "invalid" then leads to the sample service. */
export function serveProbePage({ route, args, env, port }: Workspace) {
  env.OFFLINE_CACHE = '0' // the cache would answer with the workspace's own page
  const { headers, body } = html('<!doctype html><body><script src="/probe.js"></script>')
  for (const host of ['*', `*.${deployment.workHost}`]) {
    route(`GET ${host}/probe`, () => ({
      headers: { ...headers, 'content-security-policy': POLICY },
      body,
    }))
    route(`GET ${host}/probe.js`, () => ({
      headers: { 'content-type': 'text/javascript' },
      body: FIRST_SCRIPT,
    }))
  }
  args[0] += `, MAP *.test 127.0.0.1:${port}, MAP *.invalid* 127.0.0.1:${port}`
  args.push('--ignore-certificate-errors')
}

/** Shows the probe page in the main window, or in a new child frame of a page, which may be sandboxed. */
export async function openProbePage(
  client: Client,
  site: string,
  parent?: Page,
  { query = '', sandbox }: { query?: string; sandbox?: string } = {},
) {
  const id = randomUUID()
  const address = `${site}/probe?${id}&${query}`
  if (parent) {
    await parent.run(
      attributes => {
        document.body.append(Object.assign(document.createElement('iframe'), attributes))
      },
      { src: address, ...(sandbox && { sandbox }) },
    )
  } else {
    await client.show(address)
  }
  return client.page(new RegExp(id))
}
