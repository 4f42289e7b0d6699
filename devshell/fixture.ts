/** For devshell's own tests: small clients written down in place, and a secure server that they trust. */
import fs from 'node:fs'
import type { RequestListener } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import { endBrowsersIn } from './chromium/browser.ts'
import { type Client, type ClientOptions, startClient } from './driver.ts'

export function createHome(): string {
  const home = fs.mkdtempSync(path.join(os.tmpdir(), 'devshell-'))
  onTestFinished(() => removeHome(home))
  return home
}

/** Removes the folder once no browser writes into it any more. The crash reporter may be a little later still. */
export async function removeHome(home: string) {
  await endBrowsersIn(home)
  await fs.promises.rm(home, { recursive: true, force: true, maxRetries: 10 })
}

/** The main script sees `app` and `electron`. */
export function startScript(
  text: string,
  { home = createHome(), ...options }: Partial<ClientOptions> = {},
): Client {
  const script = path.join(home, 'main.js')
  fs.writeFileSync(path.join(home, 'package.json'), '{"name":"fixture","version":"1.2.3"}')
  fs.writeFileSync(
    script,
    `const electron = require('electron'); const { app } = electron; const log = console.log;\n${text}`,
  )
  const client = startClient(script, { home, ...options })
  onTestFinished(client.stop)
  return client
}

// Made for these tests; its hash is what the client is told to trust.
const KEY = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg7fFhASysB/ViaFl0
5rxJJ6pk0Z+mhODsoxQmYOo1hrOhRANCAARVHfU/xQrMZXV5umZv5Fq5ap4/NWC1
rNvwS1mKPp24Bvi9EzgdmumSTej/RJiNOKN5I5oLxE5Zqn7XwbWpViYq
-----END PRIVATE KEY-----`
const CERTIFICATE = `-----BEGIN CERTIFICATE-----
MIIBdjCCAR2gAwIBAgIUArWPcnsGnmnDd19U7rqAaV50mMAwCgYIKoZIzj0EAwIw
EDEOMAwGA1UEAwwFdGVzdHMwIBcNMjYxMjI2MDk0MzAxWhgPMjEyNjEyMDIwOTQz
MDFaMBAxDjAMBgNVBAMMBXRlc3RzMFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAE
VR31P8UKzGV1ebpmb+RauWqePzVgtazb8EtZij6duAb4vRM4HZrpkk3o/0SYjTij
eSOaC8ROWap+18G1qVYmKqNTMFEwHQYDVR0OBBYEFMJfMCAyZINN5iyUyUNryQhw
RHzGMB8GA1UdIwQYMBaAFMJfMCAyZINN5iyUyUNryQhwRHzGMA8GA1UdEwEB/wQF
MAMBAf8wCgYIKoZIzj0EAwIDRwAwRAIgWMsLveBcDTxYJJsfO52zShljx1cbm/oa
kCdltoX2YbwCIGYLVUwNiC5h81r57mS9x3+Iz8AM35jjV+oPScsKcdpK
-----END CERTIFICATE-----`
const KEY_HASH = 'YJqVHN9YDcQ+4BUbUPBVc0xtRd8o3Z/7NJB5/MIihGI='

/** Answers for every host under "example", for a client that is started with the switches. */
export async function startServer(answer: RequestListener) {
  const server = createServer({ key: KEY, cert: CERTIFICATE }, answer)
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  const { port } = server.address() as AddressInfo
  const hostRules = `--host-resolver-rules=MAP *.example 127.0.0.1:${port}`
  return {
    port,
    hostRules,
    switches: [hostRules, `--ignore-certificate-errors-spki-list=${KEY_HASH}`],
  }
}
