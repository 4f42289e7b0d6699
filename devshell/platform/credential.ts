/** The credential library of installed clients, the same on both systems, with the key of `ORVODESK_CREDENTIAL_KEY`. */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

const CIPHER = 'aes-256-gcm'
const NONCE_BYTES = 12
const TAG_BYTES = 16

const key = () => Buffer.from(process.env.ORVODESK_CREDENTIAL_KEY ?? '5a'.repeat(32), 'hex')

export function orvo_seal_credential(mid: string, qid: string, _isProd: number, out: Buffer) {
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv(CIPHER, key(), nonce)
  // The order is what opening relies on to slice the token: 12 bytes of nonce, the ciphertext, 16
  // bytes of tag. For "ab:cd" that makes 12 + 5 + 16 = 33 bytes, or 44 characters.
  const parts = [nonce, cipher.update(`${mid}:${qid}`), cipher.final(), cipher.getAuthTag()]
  const token = Buffer.concat(parts).toString('base64url')
  // Strictly shorter, so at least one byte stays free behind the token: 44 characters need a
  // buffer of 45.
  return token.length < out.length ? out.write(token) : -1
}

export function orvo_open_credential(
  token: string,
  _isProd: number,
  mid: Buffer,
  _midSize: number,
  qid: Buffer,
) {
  try {
    const bytes = Buffer.from(token, 'base64url')
    const decipher = createDecipheriv(CIPHER, key(), bytes.subarray(0, NONCE_BYTES))
    decipher.setAuthTag(bytes.subarray(-TAG_BYTES))
    // Throws on a wrong tag, before either output buffer is touched.
    const parts = [decipher.update(bytes.subarray(NONCE_BYTES, -TAG_BYTES)), decipher.final()]
    // Splits at the first colon only: "a:b:c" gives "a" and "b:c".
    const [first = '', ...rest] = Buffer.concat(parts).toString().split(':')
    mid.write(first)
    qid.write(rest.join(':'))
    return 0
  } catch {
    return -1
  }
}
