/**
 * A sample of the services that the client talks to, on this computer alone: one https and one http server behind all
 * their hosts, which Chromium finds through the host rules. Every file in `services/` adds the endpoints of one subject.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import https from 'node:https'
import type { AddressInfo, Socket } from 'node:net'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { TLSSocket } from 'node:tls'
import deployment from '../app/deployment.json' with { type: 'json' }
import { createCertificate } from './certificate.ts'
import {
  type Behaviour,
  createRoutes,
  type Endpoint,
  type Question,
  type Sandbox,
  type Upgrade,
} from './routes.ts'
import { renewLogin } from './sample-login.ts'
import { SAMPLE_CLOUD_CONFIG, SAMPLE_DEVICES } from './samples.ts'
import telemetry from './services/telemetry.ts'

type Subject<State = unknown> = (sandbox: Sandbox) => State

const OWN_HOSTS = [deployment.webDomain, ...deployment.makerDomains].flatMap(domain => [
  domain,
  `*.${domain}`,
])

export async function startSandboxService(options: Partial<Behaviour> = {}) {
  const behaviour: Behaviour = {
    answers: {},
    offline: false,
    loggedOut: false,
    renewsLogin: false,
    devices: SAMPLE_DEVICES,
    cloudConfig: SAMPLE_CLOUD_CONFIG,
    startsInChat: false,
    pages: 'normal',
    ...options,
  }
  const endpoints = createRoutes<Endpoint>()
  const upgrades = createRoutes<Upgrade>()
  const sandbox: Sandbox = { behaviour, route: endpoints.add, upgrade: upgrades.add }
  const states = new Map((await loadSubjects()).map(subject => [subject, subject(sandbox)]))
  const stateOf = <State>(subject: Subject<State>) => states.get(subject) as State
  const requests: Pick<Question, 'method' | 'url' | 'headers'>[] = []
  const sockets = new Set<Socket>()

  const hosts = [...new Set([...OWN_HOSTS, ...endpoints.hosts, ...upgrades.hosts])]
  const { key, cert, fingerprint } = createCertificate([...hosts, 'localhost'])
  const servers = [https.createServer({ key, cert }), http.createServer()]
  const [port, plainPort] = (await Promise.all(servers.map(listen))) as [number, number]

  return {
    ...sandbox,
    port,
    plainPort,
    /** For a client in Node.js, as its `ca`. */
    certificate: cert,
    /** For Chromium's `--ignore-certificate-errors-spki-list`. */
    fingerprint,
    /** For Chromium's `--host-resolver-rules`. */
    hostRules: hosts
      .flatMap(host => [`MAP ${host}:80 127.0.0.1:${plainPort}`, `MAP ${host} 127.0.0.1:${port}`])
      .join(', '),
    /** What a file of `services/` returned, by its default export. */
    stateOf,
    /** What the client reported, decoded. */
    records: stateOf(telemetry),
    /** Every request so far, in the order of arrival. */
    requests,
    async close() {
      const closed = servers.map(server => new Promise(resolve => server.close(resolve)))
      for (const socket of sockets) socket.destroy()
      await Promise.all(closed)
    },
  }

  async function listen(server: http.Server): Promise<number> {
    server.on('connection', socket => {
      sockets.add(socket.on('close', () => sockets.delete(socket)))
    })
    server.on('request', (request, response) => {
      serve(request, response).catch(error => {
        if (response.headersSent) response.destroy()
        else response.writeHead(400).end(String(error))
      })
    })
    server.on('upgrade', (request, socket, head) => {
      if (behaviour.offline) return socket.destroy()
      const question = receive(request)
      const accept = upgrades.find(question)
      if (accept) accept(question, socket, head)
      else socket.on('error', () => {}).end('HTTP/1.1 404 Not Found\r\n\r\n')
    })
    await once(server.listen(0, '127.0.0.1'), 'listening')
    return (server.address() as AddressInfo).port
  }

  async function serve(request: IncomingMessage, response: ServerResponse) {
    if (behaviour.offline) return request.socket.destroy()
    const question = receive(request)
    const endpoint = endpoints.find(question)
    const usual = endpoint ? await endpoint(question, response) : { status: 404 }
    if (!usual) return
    const { delayMs, hang, ...changed } = behaviour.answers[question.url.pathname] ?? {}
    if (delayMs) await pause(delayMs, undefined, { ref: false })
    if (hang) return
    const { status = 200, headers, body = '' } = { ...usual, ...changed }
    if (behaviour.renewsLogin && question.isLoggedIn)
      response.setHeader('set-cookie', renewLogin(question))
    response.writeHead(status, headers)
    if (typeof body === 'string' || body instanceof Uint8Array) return response.end(body)
    response.flushHeaders()
    await pipeline(body, response)
  }

  function receive(request: IncomingMessage): Question {
    const { method = 'GET', headers, socket } = request
    const scheme = socket instanceof TLSSocket ? 'https' : 'http'
    const url = new URL(`${scheme}://${headers.host}${request.url}`)
    const hasLogin = [/\bQ=[^;]/, /\bT=[^;]/].every(cookie => cookie.test(headers.cookie ?? ''))
    requests.push({ method, url, headers })
    return { method, url, headers, request, isLoggedIn: hasLogin && !behaviour.loggedOut }
  }
}

async function loadSubjects(): Promise<Subject[]> {
  const names = fs
    .readdirSync(path.join(import.meta.dirname, 'services'))
    .flatMap(file => /^([\w-]+)\.ts$/.exec(file)?.[1] ?? [])
  const modules = await Promise.all(names.sort().map(name => import(`./services/${name}.ts`)))
  return modules.map(module => module.default)
}
