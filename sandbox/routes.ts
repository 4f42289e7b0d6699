/** What the sample service answers, by host and path. */
import { gunzipSync } from 'node:zlib'
import deployment from '../app/deployment.json' with { type: 'json' }
import { devicePage, launcherPage, loginPage } from './pages.ts'
import { SAMPLE_USER, type SampleDevice } from './samples.ts'

/** What a test may change at any time; the next request sees it. */
export interface Behaviour {
  /** By path: another status or body, a late answer, or with `hang` none at all. */
  answers: Record<string, { status?: number; body?: string; delayMs?: number; hang?: boolean }>
  /** Every request breaks off without an answer, as when the network goes. */
  offline: boolean
  /** The login cookies no longer count. */
  loggedOut: boolean
  devices: SampleDevice[]
  cloudConfig: Record<string, object>
  /** With `silent` the device page sends no heartbeat; with `blank` no page shows anything. */
  pages: 'normal' | 'silent' | 'blank'
}

/** What the client reported, decoded. */
export interface Records {
  logs: Record<string, string>[]
  statistics: {
    header: Record<string, unknown>
    event: { time: number; key: string; acc: number; seg: Record<string, unknown> }[]
  }[]
  beacons: Record<string, string>[]
}

interface Question {
  method: string
  url: URL
  cookies: string
  body: string
}

interface Answer {
  status?: number
  headers?: Record<string, string | string[]>
  body?: string
}

const { webDomain, workHost, bootstrapEntryHost, statisticsHost, beaconHost } = deployment
const LOG_URL = new URL(deployment.logEndpoint)
const API_HOST = new URL(deployment.apiBase).hostname

export function createRoutes(behaviour: Behaviour, records: Records) {
  const services: Record<string, (question: Question) => Answer> = {
    [`GET ${workHost}/api/vude/my`]: question => forUser(question, { list: behaviour.devices }),
    [`GET ${workHost}/api/user/info`]: question => forUser(question, SAMPLE_USER),
    [`GET ${API_HOST}/api/config/cloud`]({ url }) {
      const key = url.searchParams.get('key') ?? ''
      return json({ code: 0, msg: '', data: { [key]: behaviour.cloudConfig[key] } })
    },
    [`POST ${LOG_URL.hostname}${LOG_URL.pathname}`]({ body }) {
      records.logs.push(...JSON.parse(body).__logs__)
      return {}
    },
    [`POST ${statisticsHost}/pstat/plog.php`]({ body }) {
      const content = body.replace('p=cssdk&content=', '')
      records.statistics.push(JSON.parse(gunzipSync(Buffer.from(content, 'base64')).toString()))
      return {}
    },
    [`GET ${beaconHost}/tessal/p.htm`]({ url }) {
      records.beacons.push(Object.fromEntries(url.searchParams))
      return {}
    },
    [`POST ${workHost}/login`]: logIn,
    [`POST ${bootstrapEntryHost}/login`]: logIn,
  }

  const isLoggedIn = ({ cookies }: Question) =>
    !behaviour.loggedOut && /\bQ=[^;]/.test(cookies) && /\bT=[^;]/.test(cookies)

  function forUser(question: Question, data: object): Answer {
    return isLoggedIn(question)
      ? json({ code: 0, msg: '', data })
      : { ...json({ code: 401, msg: '请先登录' }), status: 401 }
  }

  function page(question: Question): string | undefined {
    const { hostname, searchParams } = question.url
    const isDevice = hostname.endsWith(`.${workHost}`)
    if (!isDevice && hostname !== workHost && hostname !== bootstrapEntryHost) return undefined
    if (behaviour.pages === 'blank') return '<!doctype html><title></title>'
    if (isDevice) return devicePage(behaviour.pages === 'normal')
    if (!isLoggedIn(question)) return loginPage()

    const wanted = searchParams.get('vm_id')?.toLowerCase()
    const { devices } = behaviour
    const device = devices.find(({ id, url }) => wanted && (id === wanted || url.includes(wanted)))
    return launcherPage(device ?? devices[0])
  }

  return function answer(question: Question): Answer {
    const { hostname, pathname } = question.url
    const isApi = /^\/(orvo|api)\//.test(pathname)
    // A device page reaches the work site's services through its own host.
    const place =
      hostname.endsWith(`.${workHost}`) && isApi
        ? `${workHost}${pathname.replace('/orvo/', '/')}`
        : `${hostname}${pathname}`
    const service = services[`${question.method} ${place}`]
    if (service) return service(question)
    const html = question.method === 'GET' && !isApi ? page(question) : undefined
    if (html === undefined) return { status: 404 }
    return { headers: { 'content-type': 'text/html; charset=utf-8' }, body: html }
  }
}

function logIn(): Answer {
  const cookie = (name: string) =>
    `${name}=sample-${name}; Domain=${webDomain}; Path=/; Max-Age=31536000; Secure; HttpOnly`
  return {
    status: 303,
    headers: { location: '/?vm_target=elec', 'set-cookie': [cookie('Q'), cookie('T')] },
  }
}

const json = (value: object): Answer => ({
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify(value),
})
