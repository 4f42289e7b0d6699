/** Sites beside the workspace that its pages use: the help centre, the document preview's CDN and the push platform. */
import deployment from '../../app/deployment.json' with { type: 'json' }
import { html, json, type Sandbox } from '../routes.ts'

const { faqApiHost, faqPageOrigin, webOfficeHost, pushPlatformHosts } = deployment

export default function outsideSites({ route }: Sandbox) {
  route(`GET ${faqPageOrigin}/*`, () =>
    html('<!doctype html><title>帮助中心</title><h1>帮助中心</h1>'),
  )
  route(`* ${faqApiHost}/*`, ({ headers }) => {
    const isFromPage = headers.origin === faqPageOrigin && headers['sec-fetch-site'] === 'same-site'
    const answer = json(isFromPage ? { errno: 0, data: ['如何登录？'] } : { errno: 40044 })
    return {
      ...answer,
      headers: { ...answer.headers, 'access-control-allow-origin': faqPageOrigin },
    }
  })

  route(`GET ${webOfficeHost}/weboffice/weboffice-static/*.js`, () => ({
    headers: { 'content-type': 'text/javascript' },
    body: 'globalThis.sampleViewerLoaded = true',
  }))

  // Plain http only, and without a CORS header.
  for (const host of pushPlatformHosts)
    route(`GET http://${host}/*`, ({ url }) =>
      json({ summary: `摘要：${url.searchParams.get('text') ?? ''}` }),
    )
}
