/** Takes the secrets out of a gateway frame before the inspector stores it. */
import { fieldsOf, isRecord, parseJson } from '../../lib/values'
import type { FrameDigest } from './records'

const REDACTED = '[REDACTED]'
const MAX_DEPTH = 24
/** Whole files travel on these sockets; redacting a larger frame would hold up the main thread. */
const MAX_FRAME_BYTES = 1024 * 1024

const SECRET_MEMBER =
  /auth|token|cookie|password|passwd|secret|signature|nonce|credential|(?:api|private).?key/is
const BEARER = /\bBearer\s+[^\s"',;]+/gi
// A text may hold JSON of its own, whose quotes can be escaped: {\"token\":\"abc\"}.
const NAMED_SECRET =
  /((?:token|password|secret|signature|nonce|api[_-]?key|cookie)(?:\\*["'])?\s*[=:]\s*(?:\\*["'])?)[^\s&;,"']+/gi
// A Cookie header holds several values, so it is hidden up to the closing quote or the end of the line.
const COOKIE_HEADER =
  /(cookie(?:\\*["'])?[ \t]*:[ \t]*(?:\\*["'])?)(?:=\\*"[^"\r\n]*"(?=;)|[^"'\r\n])+/gi

export function sanitize(data: unknown): FrameDigest {
  const text = String(data)
  const bytes = Buffer.byteLength(text)
  if (bytes > MAX_FRAME_BYTES) return { bytes, raw: '[超大消息内容已隐藏]', type: 'text' }
  const parsed = parseJson(text)
  if (parsed === undefined) return { bytes, raw: '[非 JSON 消息内容已隐藏]', type: 'text' }

  const redacted = redact(parsed, 0)
  const { type, method, event, id } = fieldsOf(redacted)
  return {
    bytes,
    raw: JSON.stringify(redacted),
    type: type && typeof type !== 'object' ? String(type) : 'json',
    method: [method, event].find(name => typeof name === 'string') ?? '',
    requestId: typeof id === 'string' || typeof id === 'number' ? String(id) : '',
  }
}

export function redactText(text: string): string {
  return text
    .replace(BEARER, `Bearer ${REDACTED}`)
    .replace(COOKIE_HEADER, `$1${REDACTED}`)
    .replace(NAMED_SECRET, `$1${REDACTED}`)
}

function redact(value: unknown, depth: number): unknown {
  if (depth > MAX_DEPTH) return '[深层内容已省略]'
  if (typeof value === 'string') return redactText(value)
  if (Array.isArray(value)) return value.map(item => redact(item, depth + 1))
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [
      name,
      SECRET_MEMBER.test(name) ? REDACTED : redact(member, depth + 1),
    ]),
  )
}
