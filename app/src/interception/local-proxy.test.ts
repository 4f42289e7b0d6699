import { expect, test } from 'vitest'
import { deployment } from '../foundation/deployment'
import { isLocalVmApiRequest, parseProxyConfig, resolveLocalProxyTarget } from './local-proxy'

const { workHost, parentPageHost, bootstrapEntryHost } = deployment()
const LABEL = 'a'.repeat(33)
const VM = `https://${LABEL}.${workHost}`
const UPDATER = `https://${LABEL}-update.${workHost}`
const ON = { STATIC_LOCAL_PROXY: '1' }
const ALL = {
  ...ON,
  STATIC_LOCAL_ORIGIN: 'http://localhost:1/',
  LAUNCHER_LOCAL_ORIGIN: 'http://localhost:2/base//',
  UPDATER_LOCAL_ORIGIN: 'http://127.0.0.1:3',
}

test.each([
  [{ ...ALL, STATIC_LOCAL_PROXY: 'true' }, `GET ${VM}/`, undefined],
  [{ ...ALL, STATIC_LOCAL_PROXY: '01' }, `GET ${VM}/`, undefined],
  [ON, `GET ${VM}/chat?sid=1`, 'subpage https://127.0.0.1:443/chat?sid=1'],
  [ON, `GET https://${workHost}/`, undefined],
  [ON, `GET ${UPDATER}/`, undefined],
  [{ ...ON, STATIC_LOCAL_ORIGIN: '//' }, `GET ${VM}/`, undefined],
  [{ ...ON, STATIC_LOCAL_ORIGIN: 'no origin' }, `GET ${VM}/`, undefined],
  [ALL, `HEAD ${VM}/orvox#a`, 'subpage http://localhost:1/orvox#a'],
  [ALL, `GET https://${bootstrapEntryHost}/`, 'subpage http://localhost:1/'],
  [ALL, `GET https://${LABEL}.${parentPageHost}/`, 'subpage http://localhost:1/'],
  [ALL, `GET https://${parentPageHost}/a`, 'launcher http://localhost:2/base/a'],
  [ALL, `POST ${UPDATER}/api`, 'updater http://127.0.0.1:3/api'],
  [ALL, `POST ${VM}/chat`, undefined],
  [ALL, `GET ${VM}/orvo`, undefined],
  [ALL, `GET https://a${LABEL}.${workHost}/`, undefined],
])('%j, %s', (env, request, expected) => {
  const [method, url] = request.split(' ')
  const target = resolveLocalProxyTarget(url!, method!, parseProxyConfig(env))
  expect(target && `${target.kind} ${target.url}`).toBe(expected)
})

test("only the APIs of the work site's devices go to the test gateway, and only with the switch on", () => {
  const urls = [`${VM}/api`, `${VM}/chat`, `https://${LABEL}.${parentPageHost}/api`]
  expect(urls.filter(url => isLocalVmApiRequest(url, parseProxyConfig(ON)))).toEqual([urls[0]])
  expect(isLocalVmApiRequest(urls[0]!, parseProxyConfig({}))).toBe(false)
  expect(parseProxyConfig(ALL).hosts).toEqual(['localhost', '127.0.0.1'])
})
