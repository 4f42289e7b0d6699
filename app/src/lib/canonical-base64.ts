/** Strict base64 for what other programs send. Node.js's own decoder skips whatever it doesn't understand. */
import { codedError } from './coded-error'

/** Undefined unless the text is exactly what encoding its bytes gives. */
export function decodeCanonicalBase64(encoded: unknown): Buffer | undefined {
  if (typeof encoded !== 'string' || !encoded) return
  const bytes = Buffer.from(encoded, 'base64')
  return bytes.toString('base64') === encoded ? bytes : undefined
}

/** Throws INVALID_BASE64 or INVALID_UTF8. A leading byte-order mark is dropped. */
export function decodeCanonicalBase64Utf8(encoded: unknown): string {
  const bytes = decodeCanonicalBase64(encoded)
  if (!bytes) throw codedError('INVALID_BASE64')
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    throw codedError('INVALID_UTF8')
  }
}
