/** A small site to visit in the embedded browser. It lies under the product's domain, so it gets the login cookies. */
import deployment from '../../app/deployment.json' with { type: 'json' }
import { html, type Sandbox } from '../routes.ts'

const HOST = `sites.${deployment.webDomain}`
export const SAMPLE_SITE = `https://${HOST}`
export const SAMPLE_DOWNLOAD = '季度,收入\n一,100\n'

const page = (title: string, content: string) =>
  html(
    `<!doctype html><title>${title}</title><body style="font-family: sans-serif"><h1>${title}</h1>${content}`,
  )

export default function browsing({ route }: Sandbox) {
  route(`GET ${HOST}/`, ({ isLoggedIn }) =>
    page(
      '示例网站',
      `<p id="login">${isLoggedIn ? '已登录' : '未登录'}</p>
      <p><a id="next" href="/search">搜索</a> <a href="/report">下载报表</a>`,
    ),
  )
  route(`GET ${HOST}/search`, ({ url }) =>
    page(
      url.searchParams.has('q') ? '搜索结果' : '搜索',
      '<form><input name="q"> <button>搜索</button></form>',
    ),
  )
  route(`GET ${HOST}/report`, () => ({ status: 302, headers: { location: '/report.csv' } }))
  route(`GET ${HOST}/report.csv`, () => ({
    headers: { 'content-type': 'text/csv', 'content-disposition': 'attachment' },
    body: SAMPLE_DOWNLOAD,
  }))
}
