/** The workspace itself: its pages, its login form and its configuration. */
import deployment from '../../app/deployment.json' with { type: 'json' }
import { BUILT_SCRIPT, deviceShell, entryPage, launcherPage, loginPage, shell } from '../pages.ts'
import { type Answer, html, json, type Question, type Sandbox } from '../routes.ts'
import { loginOf } from '../samples.ts'

const { webDomain, workHost, bootstrapEntryHost } = deployment
const API_HOST = new URL(deployment.apiBase).hostname

const loginCookies = (login: object) =>
  Object.entries(login).map(
    ([name, value]) =>
      `${name}=${value}; Domain=${webDomain}; Path=/; Max-Age=31536000; Secure; HttpOnly`,
  )
export const LOGIN_COOKIES = loginCookies({ Q: 'sample-Q', T: 'sample-T' })

export default function workspace({ route, behaviour }: Sandbox) {
  route(`GET ${API_HOST}/api/config/cloud`, ({ url }) => {
    const key = url.searchParams.get('key') ?? ''
    return json({ code: 0, msg: '', data: { [key]: behaviour.cloudConfig[key] } })
  })

  route(`GET *.${workHost}/*`, question => page(question, deviceShell(behaviour)))
  for (const host of [workHost, bootstrapEntryHost]) {
    route(`GET ${host}/*`, question => {
      const { isLoggedIn, url } = question
      return page(
        question,
        shell({ home: isLoggedIn ? launcherPage(chosenDevice(url)) : loginPage() }),
      )
    })
    route(`POST ${host}/login`, ({ url }) => {
      const uid = url.searchParams.get('uid')
      const cookies = uid ? loginCookies(loginOf({ uid })) : LOGIN_COOKIES
      return { status: 303, headers: { location: '/?vm_target=elec', 'set-cookie': cookies } }
    })
  }
  if (behaviour.binding)
    route(`GET ${bootstrapEntryHost}/*`, question =>
      page(question, shell({ home: entryPage(question.isLoggedIn) })),
    )

  function page({ url }: Question, content: string): Answer {
    if (/^\/(orvo|api)\//.test(url.pathname)) return { status: 404 }
    if (url.pathname === BUILT_SCRIPT)
      return {
        headers: { 'content-type': 'text/javascript' },
        body: 'document.documentElement.dataset.built = ""',
      }
    return html(behaviour.pages === 'blank' ? '<!doctype html><title></title>' : content)
  }

  function chosenDevice({ searchParams }: URL) {
    const wanted = searchParams.get('vm_id')?.toLowerCase()
    const { devices } = behaviour
    const device = devices.find(({ id, url }) => wanted && (id === wanted || url.includes(wanted)))
    return device ?? devices[0]
  }
}
