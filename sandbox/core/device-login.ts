/**
 * The login that the sample core holds. One that came from a binding names its expiry; then the core asks the client
 * for a new one, as it has no login of the user to ask the service with.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { Params } from './gateway-methods.ts'

const RETRY_MS = 30_000

export function createDeviceLogin(stateDir: string) {
  let login: Params = {}
  let timer: NodeJS.Timeout | undefined

  return { get: () => login, set }

  /** The refresh token outlasts a change of the cookies, but not a sign-out. */
  function set(next: Params) {
    const { refresh_token } = login
    login = next
    if (refresh_token && readQ().has('qid')) login = { refresh_token, ...next }
    clearTimeout(timer)
    const expires = readQ().get('expires')
    if (expires && login.refresh_token) refreshIn(Number(expires) - Date.now())
  }

  function refreshIn(delayMs: number) {
    timer = setTimeout(refresh, Math.max(0, delayMs)).unref()
  }

  async function refresh() {
    const before = login
    const renewed = await askClient().catch(error =>
      console.log(`refresh failed: ${error.message}`),
    )
    if (login !== before) return
    if (!renewed) return refreshIn(RETRY_MS)
    const { server_q, server_t, refresh_token } = renewed
    set({ ...login, headers: { Cookie: `Q=${server_q}; T=${server_t}` }, refresh_token })
  }

  async function askClient() {
    const { port, token } = read('runtime', 'desktop-qt-recovery.json')
    const response = await fetch(`http://127.0.0.1:${port}/refresh`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}` },
      body: JSON.stringify({
        sn: read('identity', 'device.json').ORVO_SN,
        box_type: 2,
        refresh_token: login.refresh_token,
        qid: readQ().get('qid'),
      }),
    })
    const { data, error } = (await response.json()) as { data: Params; error?: string }
    if (error) throw new Error(error)
    return data
  }

  function readQ() {
    const { Cookie } = (login.headers ?? {}) as Params
    const Q = /(?:^|; )Q=([^;]*)/.exec(String(Cookie))?.[1]
    return new URLSearchParams(new URLSearchParams(`Q=${Q}`).get('Q')!)
  }

  function read(...file: string[]) {
    return JSON.parse(fs.readFileSync(path.join(stateDir, ...file), 'utf8'))
  }
}
