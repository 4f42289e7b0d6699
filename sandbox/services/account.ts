/**
 * The account service: who a login belongs to, which computers are bound to whom, and their credentials. A computer
 * belongs to one user, and each of its refresh tokens serves once.
 */
import { createDecipheriv, randomBytes } from 'node:crypto'
import { json as jsonOf } from 'node:stream/consumers'
import deployment from '../../app/deployment.json' with { type: 'json' }
import { keepJson, readJson } from '../core/behaviour.ts'
import { type Answer, forUser, json, type Question, type Sandbox } from '../routes.ts'
import { SAMPLE_USERS, sampleDevice } from '../samples.ts'

const { workHost, mainWebHost, bootstrapEntryHost } = deployment
const LOGIN_LIFETIME_MS = 3600_000
const TOKEN_LIFETIME_MS = 30 * 24 * 3600_000

export interface Binding {
  uid: string
  mid: string
  /** The device list's `box_sn`. */
  source: string
  server_q: string
  server_t: string
  refresh_token: string
  tokenExpiresAt: number
}

export default function account({ route, behaviour }: Sandbox) {
  const { credentialKey = '', stateFile = '' } = behaviour.binding ?? {}
  const state = {
    bindings: readJson<Binding[]>(stateFile) ?? [],
    /** While false, bound computers are missing from the device list. */
    listsBound: true,
    /** That many of the next credentials have expired when they are issued. */
    issuesExpired: 0,
  }

  route(`GET ${workHost}/api/user/info`, question => forUser(question, userOf(question)))
  route(`GET ${workHost}/api/vude/my`, question => forUser(question, { list: devices(question) }))
  route(`POST ${workHost}/api/pylon/bind`, question => aboutDevice(question, bind))
  route(`POST ${mainWebHost}/api/pylon/refresh_token`, question => aboutDevice(question, refresh))
  route(`POST ${bootstrapEntryHost}/sample/unbind`, () => {
    store([])
    return { status: 204 }
  })
  return state

  function devices(question: Question) {
    const { uid } = userOf(question)
    const { mid, vm_id } = question.headers
    // A sample computer without a serial counts as the one on which its page is shown.
    const samples = behaviour.devices.map(device =>
      device.id === vm_id && !device.box_sn ? { ...device, box_sn: `${mid}_${uid}` } : device,
    )
    const bound = state.bindings
      .filter(binding => state.listsBound && binding.uid === uid)
      .map(({ mid, source }) =>
        sampleDevice({ id: mid, type: 4, name: '这台电脑', box_sn: source }),
      )
    return [...samples, ...bound]
  }

  async function aboutDevice(question: Question, serve: typeof refresh): Promise<Answer> {
    const { sn, box_type, refresh_token } = (await jsonOf(question.request)) as never
    if (!question.isLoggedIn) return forUser(question, {})
    const device = openCredential(sn, credentialKey)
    const wantsOwnLogin = question.headers['x-orvodesk-qt-token-version'] === 'server-cookie-v1'
    if (!device || box_type !== 2 || !wantsOwnLogin) return refuse(332001, '设备信息无效')
    return serve({ ...device, uid: userOf(question).uid }, refresh_token)
  }

  function bind(claim: Claim) {
    const owner = bindingOf(claim)?.uid ?? claim.uid
    return owner === claim.uid ? issue(claim) : refuse(332003, '设备已绑定到其他账号')
  }

  function refresh(claim: Claim, token: string) {
    const binding = bindingOf(claim)
    if (binding?.uid !== claim.uid || binding.refresh_token !== token)
      return refuse(332002, '刷新凭据无效')
    return Date.now() < binding.tokenExpiresAt ? issue(claim) : refuse(332004, '刷新凭据已过期')
  }

  function issue(claim: Claim) {
    const issuedAt = state.issuesExpired-- > 0 ? 0 : Date.now()
    const expires = issuedAt + LOGIN_LIFETIME_MS
    const credentials = {
      server_q: encodeURIComponent(`qid=${claim.uid}&expires=${expires}&id=${secret()}`),
      server_t: secret(),
      refresh_token: secret(),
    }
    store([
      ...state.bindings.filter(({ source }) => source !== claim.source),
      { ...claim, ...credentials, tokenExpiresAt: issuedAt + TOKEN_LIFETIME_MS },
    ])
    return json({ code: 0, msg: '', data: { ...credentials, vm_id: claim.mid } })
  }

  function store(bindings: Binding[]) {
    state.bindings = bindings
    if (stateFile) keepJson(stateFile, bindings)
  }

  function bindingOf({ source }: Claim) {
    return state.bindings.find(binding => binding.source === source)
  }
}

type Claim = Pick<Binding, 'uid' | 'mid' | 'source'>

/** A login that names no account is the first user's. */
export function userOf({ headers }: Question) {
  const uid = /\bQ=qid%3D(\d+)/.exec(headers.cookie ?? '')?.[1]
  return SAMPLE_USERS.find(user => user.uid === uid) ?? SAMPLE_USERS[0]
}

function openCredential(sn: string, key: string) {
  try {
    const bytes = Buffer.from(sn, 'base64url')
    const cipher = createDecipheriv('aes-256-gcm', Buffer.from(key, 'hex'), bytes.subarray(0, 12))
    cipher.setAuthTag(bytes.subarray(-16))
    const text = Buffer.concat([cipher.update(bytes.subarray(12, -16)), cipher.final()]).toString()
    return { mid: text.split(':')[0]!, source: text.replace(':', '_') }
  } catch {
    // Not sealed with this service's key.
  }
}

const refuse = (code: number, msg: string) => json({ code, msg })
const secret = () => randomBytes(16).toString('hex')
