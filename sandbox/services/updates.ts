/**
 * The update service: the upgrade check, and the offered files with byte ranges. The client asks it
 * through Node.js, which knows nothing of Chromium's host rules; `updateEnvironment` shows it the way.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { type Endpoint, json, ranged, type Sandbox } from '../routes.ts'

/** Laid over the true MD5, size and address of the file. */
type Entry = { version: string; artifact?: string } & Record<string, unknown>

export default function updates({ route }: Sandbox) {
  const offers = new Map<string, Map<string, Entry & { file: string }>>()
  const files = new Map<string, Buffer>()
  const state = {
    /** Takes the place of the app's earlier offer of the same artifact. */
    offer(appName: string, content: Buffer, entry: Entry) {
      const { artifact = appName, version } = entry
      const file = `/updates/${artifact}-${version}`
      const md5 = createHash('md5').update(content).digest('hex')
      const entries = offers.get(appName) ?? new Map()
      offers.set(appName, entries.set(artifact, { file, md5, size: content.length, ...entry }))
      files.set(file, content)
    },
    /** A download stops after half of what it asked for: its connection is cut, or stays open in silence. */
    trouble: null as 'cut' | 'stall' | null,
  }

  const check: Endpoint = ({ url }) => {
    const offered = [...(offers.get(url.searchParams.get('app_name') ?? '')?.values() ?? [])]
    const resources = offered.map(({ file, ...entry }) => ({ url: url.origin + file, ...entry }))
    const data = resources.length
      ? { exists: true, schemaVersion: 1, resources }
      : { exists: false }
    return json({ code: 0, msg: '', data })
  }

  const download: Endpoint = (question, response) => {
    const file = files.get(question.url.pathname)
    if (!file) return { status: 404 }
    const { trouble } = state
    const answer = ranged(question, file)
    if (!trouble || !(answer.body instanceof Uint8Array)) return answer
    response.writeHead(answer.status ?? 200, answer.headers)
    response.write(answer.body.subarray(0, answer.body.length >> 1))
    if (trouble === 'cut') response.socket?.end()
  }

  for (const scheme of ['https', 'http']) {
    route(`GET ${scheme}://*/api/upgrade/check`, check)
    route(`GET ${scheme}://*/updates/*`, download)
  }
  return state
}

/** For a client's environment. The service's certificate is written into the folder. */
export function updateEnvironment(service: { port: number; certificate: string }, folder: string) {
  const certificate = path.join(folder, 'sample-service.pem')
  fs.writeFileSync(certificate, service.certificate)
  return {
    ORVODESK_UPDATE_URL: `https://localhost:${service.port}`,
    NODE_EXTRA_CA_CERTS: certificate,
  }
}
