/** What another program does to hand the client a login: it encrypts the pair for this device. */
import { createCipheriv, createHash, createHmac, randomBytes, randomUUID } from 'node:crypto'
import { crc32 } from 'node:zlib'

export const SAMPLE_SALT = '000test_dev'

/** The serial is `ORVO_SN`, as the proxy command returns it. */
export function encryptLogin(pair: object | Buffer, serial: string): string {
  const iv = randomBytes(16)
  const cipher = createCipheriv('aes-128-cbc', deriveKey(serial), iv)
  const plain = Buffer.isBuffer(pair) ? pair : JSON.stringify(pair)
  return Buffer.concat([iv, cipher.update(plain), cipher.final()]).toString('base64')
}

/** For the standard input of `--import-qt-strict`. */
export function strictRequest(encryptedQt: string) {
  return { protocolVersion: 1, requestId: randomUUID(), source: 'ai_browser', encryptedQt } as const
}

function deriveKey(serial: string): Buffer {
  const shuffled = [...serial.toLowerCase()]
    .reverse()
    .join('')
    .replace(/(.)(.)/gu, '$2$1')
  const checksum = crc32(shuffled).toString(16).padStart(8, '0').toUpperCase()
  let text = createHash('sha256').update(`${shuffled}${checksum}`).digest('hex')
  let sum = 0n
  for (let round = 1; round <= 1024; round++) {
    text = createHmac('sha256', SAMPLE_SALT).update(text).digest('hex')
    sum ^= BigInt(`0x${text}`)
  }
  return createHash('sha256').update(sum.toString(16).padStart(64, '0')).digest().subarray(0, 16)
}
