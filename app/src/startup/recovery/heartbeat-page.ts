/**
 * The workspace's shell page hosts the workspace in a child frame, whose heartbeat tells that it
 * came up. Both the main process and the page-side bridge script ask here which pages those are.
 */
import { deployment } from '../../foundation/deployment'

export interface HeartbeatPage {
  /** The same for every address of one computer's workspace. */
  key: string
  pageUrl: string
  vmId: string
}

/** Null for a page without heartbeat, which includes those of the other trusted domains. */
export function parseVudeEmbedUrl(text: string | null | undefined): HeartbeatPage | null {
  const url = URL.parse(text ?? '')
  if (url?.protocol !== 'https:' || !/^\/vude\/?$/.test(url.pathname)) return null
  if (!`.${url.hostname}`.endsWith(`.${deployment().webDomain}`)) return null
  const vmId = url.searchParams.get('vm_id')?.trim()
  if (!vmId) return null
  return { key: `${url.hostname}/${vmId.toLowerCase()}`, pageUrl: url.href, vmId }
}

/** Whether a message from the page's child frame is the heartbeat. A message without an action counts as one. */
export function isChildAliveMessage(pageUrl: string, action: unknown = 'dizevozo_alive'): boolean {
  return action === 'dizevozo_alive' && parseVudeEmbedUrl(pageUrl) !== null
}
