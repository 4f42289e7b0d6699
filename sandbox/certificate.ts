/** Makes a self-signed certificate in memory, so that no key lies in the repository. */
import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto'

const DAY_MS = 86_400_000

/** For DNS names, wildcards included; valid from yesterday for a year. */
export function createCertificate(dnsNames: string[]) {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const publicKeyInfo = publicKey.export({ type: 'spki', format: 'der' })
  const yesterday = Date.now() - DAY_MS
  const name = sequence(set(sequence(COMMON_NAME, utf8String('Orvodesk sandbox'))))
  const details = sequence(
    explicit(0, integer(Buffer.of(2))), // version 3
    integer(Buffer.concat([Buffer.of(1), randomBytes(8)])), // a positive serial number
    ECDSA_WITH_SHA256,
    name,
    sequence(utcTime(yesterday), utcTime(yesterday + 365 * DAY_MS)),
    name,
    publicKeyInfo,
    explicit(3, sequence(sequence(SUBJECT_ALT_NAME, octets(sequence(...dnsNames.map(dnsName)))))),
  )
  const signature = sign('sha256', details, privateKey)
  const certificate = sequence(details, ECDSA_WITH_SHA256, bits(signature))
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }) as string,
    cert: `-----BEGIN CERTIFICATE-----\n${certificate.toString('base64')}\n-----END CERTIFICATE-----\n`,
    /** What Chromium's `--ignore-certificate-errors-spki-list` takes. */
    fingerprint: createHash('sha256').update(publicKeyInfo).digest('base64'),
  }
}

/** One DER value: its tag, the length of its content in the fewest bytes, the content. */
function der(tag: number, ...content: Buffer[]): Buffer {
  const body = Buffer.concat(content)
  const size = body.length
  const length = size < 128 ? [size] : size < 256 ? [0x81, size] : [0x82, size >> 8, size & 255]
  return Buffer.concat([Buffer.of(tag, ...length), body])
}

const sequence = (...items: Buffer[]) => der(0x30, ...items)
const set = (...items: Buffer[]) => der(0x31, ...items)
const explicit = (index: number, item: Buffer) => der(0xa0 + index, item)
const integer = (bytes: Buffer) => der(0x02, bytes)
const bits = (bytes: Buffer) => der(0x03, Buffer.of(0), bytes)
const octets = (bytes: Buffer) => der(0x04, bytes)
const objectId = (hex: string) => der(0x06, Buffer.from(hex, 'hex'))
const utf8String = (text: string) => der(0x0c, Buffer.from(text))
const dnsName = (text: string) => der(0x82, Buffer.from(text))
const utcTime = (ms: number) =>
  der(0x17, Buffer.from(`${new Date(ms).toISOString().replace(/\D/g, '').slice(2, 14)}Z`))

const COMMON_NAME = objectId('550403')
const SUBJECT_ALT_NAME = objectId('551d11')
const ECDSA_WITH_SHA256 = sequence(objectId('2a8648ce3d040302'))
