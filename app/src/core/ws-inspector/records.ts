/** What the traffic store keeps and the inspector page shows. */

export type Direction = 'send' | 'receive'

export interface FrameDigest {
  /** The frame's size before redaction. */
  bytes: number
  /** The redacted frame as compact JSON, or a notice in its place. */
  raw: string
  type: string
  method?: string
  requestId?: string
}

export interface MessageRecord extends FrameDigest {
  sequence: number
  connection: string
  direction: Direction
  at: number
  monotonic: number
  storageBytes: number
}

export interface ConnectionDetails {
  openedAt?: number
  error?: string
  closedAt?: number
  code?: number
  reason?: string
  wasClean?: boolean
}

export interface ConnectionRecord extends ConnectionDetails {
  id: string
  url: string
  state: 'connecting' | 'open' | 'error' | 'closed'
  createdAt: number
}

export interface StoreLimits {
  messages: number
  connections: number
}

export interface Snapshot {
  revision: number
  /** The last sequence given out so far. */
  cursor: number
  firstSequence: number
  enabled: boolean
  connections: ConnectionRecord[]
  /** Only those above the cursor that was asked with. */
  messages: MessageRecord[]
  dropped: number
  totalBytes: number
  limits: StoreLimits
}
