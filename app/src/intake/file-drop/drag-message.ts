/** What the native drag hook says when a drag starts or ends. Any program of the user can send one. */
import { decodeCanonicalBase64 } from '../../lib/canonical-base64'
import { type Fields, fieldsOf, parseJson } from '../../lib/values'

export const MAX_COPYDATA_BYTES = 65_536
const MAX_STATE_EVENT_LENGTH = 512

export interface DragDetails {
  cursor?: { x: number; y: number; coordinateSpace: 'physical' | 'dip' }
  fileCount?: number
  totalBytes?: number
}

export interface FileDropDragMessage extends DragDetails {
  type: 'start' | 'end'
  /** The name of the event that the hook holds open while the drag lasts. */
  stateEvent: string
  exts: string[]
  protocolVersion?: 1
}

export function parseFileDropMessagePayload(
  payload: Uint8Array | string,
): FileDropDragMessage | undefined {
  const fields = fieldsOf(decodePayload(payload))
  const { type, stateEvent, protocolVersion = null } = fields
  if (type !== 'start' && type !== 'end') return
  if (typeof stateEvent !== 'string' || !stateEvent || stateEvent.length > MAX_STATE_EVENT_LENGTH)
    return
  if (protocolVersion !== null && protocolVersion !== 1) return
  const version = protocolVersion === 1 ? ({ protocolVersion } as const) : {}
  if (type === 'end') return { type, stateEvent, exts: [], ...version }

  const exts = readExtensions(fields.exts)
  const details = protocolVersion === 1 ? readDetails(fields) : {}
  return exts.length && details ? { type, stateEvent, exts, ...version, ...details } : undefined
}

export const normalizeExtension = (extension: string) => extension.replace(/^\./, '').toLowerCase()

/** Bytes may end like a C string, and the text may lack its padding. */
function decodePayload(payload: Uint8Array | string): unknown {
  const untrimmed =
    typeof payload === 'string'
      ? payload
      : Buffer.from(payload).toString('utf8', 0, payload.findLastIndex(Boolean) + 1)
  const text = untrimmed.trim()
  const digits = text.length <= MAX_COPYDATA_BYTES && /^([A-Za-z0-9+/]+)={0,2}$/.exec(text)?.[1]
  if (!digits) return
  const bytes = decodeCanonicalBase64(digits.padEnd(Math.ceil(digits.length / 4) * 4, '='))
  return bytes && parseJson(bytes.toString('utf8'))
}

function readExtensions(list: unknown): string[] {
  if (!Array.isArray(list) || list.some(entry => typeof entry !== 'string')) return []
  return [...new Set(list.map(entry => normalizeExtension(entry.trim())))].filter(Boolean)
}

function readDetails({ fileCount, totalBytes, cursor }: Fields): DragDetails | undefined {
  const { x, y, coordinateSpace } = fieldsOf(cursor)
  if (!isInteger(fileCount) || fileCount < 1 || !isInteger(totalBytes) || totalBytes < 0) return
  if (!isInteger(x) || !isInteger(y)) return
  if (coordinateSpace !== 'physical' && coordinateSpace !== 'dip') return
  return { fileCount, totalBytes, cursor: { x, y, coordinateSpace } }
}

function isInteger(value: unknown): value is number {
  return Number.isSafeInteger(value)
}
