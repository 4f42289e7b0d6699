/** Opens a login that another program has encrypted for this device. The key is derived from the device's credential. */
import { createDecipheriv, createHash, createHmac } from 'node:crypto'
import { crc32 } from 'node:zlib'
import { deployment } from '../../foundation/deployment'
import type { LoginPair } from '../../foundation/login-cookie-names'
import { decodeCanonicalBase64 } from '../../lib/canonical-base64'
import { codedError } from '../../lib/coded-error'
import { fieldsOf, parseJson } from '../../lib/values'

const MAX_COOKIE_BYTES = 4096
const BLOCK_BYTES = 16
const KEY_ROUNDS = 1024
/** For unpackaged runs only; an installed client takes its salt from the deployment. */
const DEVELOPMENT_KEYGEN_SALT = '000test_dev'

export interface DecryptOptions {
  salt: string
  allowEmptyLogin?: boolean
}

/** `KEYGEN_SALT`, which must equal the core's. Empty in a package that was built without one: no import opens there. */
export function resolveKeygenSalt(isPackaged: boolean): string {
  return deployment().keygenSalt || (isPackaged ? '' : DEVELOPMENT_KEYGEN_SALT)
}

/** Undefined for an allowed empty pair. Throws DECRYPT_FAILED, INVALID_ARGUMENT or DEVICE_ID_NOT_READY. */
export function decryptLogin(
  encrypted: string,
  serial: string,
  { salt, allowEmptyLogin }: DecryptOptions,
): LoginPair | undefined {
  const bytes = decodePayload(encrypted)
  if (!salt) throw codedError('DECRYPT_FAILED')
  const key = Buffer.from(generateKeyHex(serial, salt).slice(0, 2 * BLOCK_BYTES), 'hex')
  const { Q, T, ...others } = fieldsOf(parseJson(decrypt(bytes, key)))
  const hasOthers = Object.keys(others).length > 0
  if (allowEmptyLogin && !hasOthers && Q === '' && T === '') return
  if (hasOthers || !validateCookieValue(Q) || !validateCookieValue(T))
    throw codedError('INVALID_ARGUMENT')
  return { Q, T }
}

/** The initialisation vector, followed by whole blocks of ciphertext. */
export function decodePayload(encrypted: string): Buffer {
  const bytes = decodeCanonicalBase64(encrypted)
  if (!bytes || bytes.length < 2 * BLOCK_BYTES || bytes.length % BLOCK_BYTES)
    throw codedError('DECRYPT_FAILED')
  return bytes
}

/** The core derives the same key, so every step must stay byte for byte. Each round hashes hex text, not bytes. */
function generateKeyHex(serial: string, salt: string): string {
  if (typeof serial !== 'string' || !serial) throw codedError('DEVICE_ID_NOT_READY')
  const reversed = [...serial.toLowerCase()].reverse()
  const swapped = reversed.map((character, index) => reversed[index ^ 1] ?? character).join('')
  let text = sha256(swapped + crc32(swapped).toString(16).toUpperCase().padStart(8, '0'))
  const mixed = Buffer.alloc(32)
  for (let round = 0; round < KEY_ROUNDS; round++) {
    const digest = createHmac('sha256', salt).update(text).digest()
    for (let index = 0; index < mixed.length; index++) mixed[index]! ^= digest[index]!
    text = digest.toString('hex')
  }
  return sha256(mixed.toString('hex'))
}

function decrypt(bytes: Buffer, key: Buffer): string {
  const plain: Buffer[] = []
  try {
    const cipher = createDecipheriv('aes-128-cbc', key, bytes.subarray(0, BLOCK_BYTES))
    plain.push(cipher.update(bytes.subarray(BLOCK_BYTES)))
    plain.push(cipher.final())
    const decoder = new TextDecoder('utf-8', { fatal: true })
    return decoder.decode(plain[0], { stream: true }) + decoder.decode(plain[1])
  } catch {
    throw codedError('DECRYPT_FAILED')
  } finally {
    for (const secret of [key, ...plain]) secret.fill(0)
  }
}

function validateCookieValue(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    /^[^;\r\n\0]+$/.test(value) &&
    Buffer.byteLength(value) <= MAX_COOKIE_BYTES
  )
}

function sha256(text: string): string {
  return createHash('sha256').update(text).digest('hex')
}
