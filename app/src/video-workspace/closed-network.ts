/** A second wall around the pages that show a film, should the film's own content policy have a hole. */
import type { WebContents } from 'electron'

/** Nothing answers there. Without the implicit exception it also stands before the ports of this computer. */
const NOWHERE = { proxyRules: 'http://127.0.0.1:9', proxyBypassRules: '<-loopback>' }

/** To be called as soon as the page exists; it may load once this resolves. */
export async function closeNetwork(page: WebContents): Promise<void> {
  page.setWebRTCIPHandlingPolicy('disable_non_proxied_udp')
  await page.session.setProxy(NOWHERE)
}
