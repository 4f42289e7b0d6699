/** The maker's login system: its gateway signs the sample user in, and ends on the jump page that tells the parent window. */
import deployment from '../../app/deployment.json' with { type: 'json' }
import { html, type Sandbox } from '../routes.ts'
import { LOGIN_COOKIES } from './workspace.ts'

const { webDomain, mainWebHost, workHost, bootstrapEntryHost } = deployment

const JUMP_PAGE = `<!doctype html>
<html>
<meta charset="utf-8">
<!-- The rules of psp_jump_white_list.js, for the one kind of callback that the sample knows. -->
<script>
  const validateCallback = name => /^parent\\.(VkUserJsonp\\d+)$/.exec(name)?.[1]
  const query = new URLSearchParams(location.search)
  parent[validateCallback(query.get('fun'))]?.(Object.fromEntries(query))
</script>
</html>
`

export default function loginGateway({ route }: Sandbox) {
  route(`POST login.${webDomain}/login`, ({ url, headers }) => ({
    status: 302,
    headers: {
      location: `//${workHost}/psp_jump.html${url.search}&errno=0`,
      'set-cookie': LOGIN_COOKIES,
      'access-control-allow-origin': headers.origin ?? '',
      'access-control-allow-credentials': 'true',
    },
  }))
  for (const host of [mainWebHost, workHost, bootstrapEntryHost])
    route(`* ${host}/psp_jump.html`, () => html(JUMP_PAGE))
}
