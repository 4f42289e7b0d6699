/** What pages and the main process tell each other about the pages' connections to the local core. */
import { notice, push, request } from '../../lib/messages'

export interface SocketCommand {
  id: string
  action: 'open' | 'send' | 'close'
  /** The frame to send. */
  data?: string
}

export type SocketEvent =
  | { type: 'open' | 'error' }
  | { type: 'message'; data: string }
  | { type: 'close'; code: number; reason: string; wasClean: boolean }

export type SocketRecord = SocketEvent & { id: string }

export const SOCKET_COMMAND = notice<SocketCommand>('local-core-ws:command')
export const SOCKET_EVENT = push<SocketRecord>('local-core-ws:event')

/** The frame is about to connect to a gateway. Its own address says to which VM. */
export const CURRENT_VM = notice('bridge:current-vm')
/** Whether the core's port accepts connections. */
export const CORE_HEALTH = request<void, boolean>('bridge:core-health')

/** The two socket channels, as a page's own world gets them. */
export interface SocketTransport {
  createId(): string
  open(id: string): void
  send(id: string, data: string): void
  close(id: string): void
  onEvent(callback: (record: SocketRecord) => void): void
}
