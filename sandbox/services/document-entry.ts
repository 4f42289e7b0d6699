/** The page that takes a document from the system while nobody is signed in. */
import deployment from '../../app/deployment.json' with { type: 'json' }
import { page } from '../pages.ts'
import { html, type Sandbox } from '../routes.ts'

const CONTENT = `
<main>
  <h1>文档</h1>
  <form method="post" action="/login"><button>以示例用户登录</button></form>
  <div id="sections"></div>
</main>`

export default function documentEntry({ route }: Sandbox) {
  route(`GET ${deployment.bootstrapEntryHost}/chat`, () =>
    html(page(CONTENT, ['sections/document-panel.js', 'sections/system-documents.js'])),
  )
}
