/** A second wall around the pages that show a film, should the film's own content policy have a hole. */
import type { Session, WebContents } from 'electron'

/** A proxy at which nothing answers. `<-loopback>` sends requests to this computer's own ports there too. */
const NOWHERE = { proxyRules: 'http://127.0.0.1:9', proxyBypassRules: '<-loopback>' }

/** To be called as soon as the page exists; it may load once this resolves. */
export async function closeNetwork(page: WebContents): Promise<void> {
  page.setWebRTCIPHandlingPolicy('disable_non_proxied_udp')
  await page.session.setProxy(NOWHERE)
}

const URLS = ['http://*/*', 'https://*/*', 'ws://*/*', 'wss://*/*', 'orvo-video://*/*']

/**
 * Of all requests only those that read a film's own files go on. The others have to be cancelled before they reach a
 * handler: Electron first puts the whole body into memory, and a film can send one large Blob many times over.
 */
export function refuseRequests({ webRequest }: Session) {
  webRequest.onBeforeRequest({ urls: URLS }, ({ url, method }, answer) =>
    answer({ cancel: !url.startsWith('orvo-video:') || !/^(GET|HEAD)$/.test(method) }),
  )
}
