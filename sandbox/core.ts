#!/usr/bin/env node
/**
 * A sample of the local core, as far as the client's health question goes:
 * `core.ts daemon --host H --port P --parent-pid N --run-mode child`, and `core.ts --version`.
 */
import http from 'node:http'
import { parseArgs } from 'node:util'

const VERSION = '1.0.0'

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    version: { type: 'boolean' },
    host: { type: 'string', default: '127.0.0.1' },
    port: { type: 'string', default: '19798' },
    'parent-pid': { type: 'string' },
    'run-mode': { type: 'string', default: 'standalone' },
  },
})

if (values.version) console.log(`ovcore ${VERSION}`)
else if (positionals[0] === 'daemon') runDaemon()
else {
  console.error(`unknown command: ${positionals.join(' ')}`)
  process.exitCode = 2
}

function runDaemon() {
  const parentPid = Number(values['parent-pid'])
  const health = {
    ok: true,
    status: 'live',
    pid: process.pid,
    version: VERSION,
    runMode: values['run-mode'],
  }
  http
    .createServer((request, response) => {
      const isHealth = request.method === 'GET' && request.url === '/desktop/health'
      response.writeHead(isHealth ? 200 : 404, { 'content-type': 'application/json' })
      response.end(isHealth ? JSON.stringify(health) : undefined)
    })
    .listen(Number(values.port), values.host)
  if (parentPid) setInterval(() => isRunning(parentPid) || process.exit(), 1000)
}

function isRunning(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM' // it runs, but not for us to signal
  }
}
