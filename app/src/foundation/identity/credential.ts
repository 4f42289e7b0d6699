/**
 * Seals the device's mid and qid into one opaque token that the service can open, and opens such
 * tokens. The production key exists only inside a native library that ships with installed builds.
 * Without that library the same format is made here, under the key of a deployment setting.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { errorMessage } from '../../lib/coded-error'
import { resolveBundledNativeLib } from '../core/native-library'
import { loadNativeCredential, type NativeCredential } from './native-credential'

export type CredentialEnvironment = 'prod' | 'test' | 'dev'

interface CredentialOptions {
  /** Installed builds never replace the native library's production key by the setting's. */
  packaged: boolean
  env?: NodeJS.ProcessEnv
  platform?: NodeJS.Platform
  arch?: NodeJS.Architecture
  log?: (line: string) => void
}

export type Credential = ReturnType<typeof createCredential>

const LIBRARY_FILES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'liborvo_credential.dylib',
  win32: 'orvo_credential.dll',
}

export class MissingLibraryError extends Error {
  fileName: string
  constructor(fileName = '') {
    super('the production key is only in the native credential library')
    this.fileName = fileName
  }
}

const CIPHER = 'aes-256-gcm'
const NONCE_BYTES = 12
const TAG_BYTES = 16

export function createCredential({
  packaged,
  env = process.env,
  platform = process.platform,
  arch = process.arch,
  log = console.log,
}: CredentialOptions) {
  let library: NativeCredential | null | undefined // undefined until the first use

  return {
    sealCredential(mid: string, qid: string, environment: CredentialEnvironment = 'prod'): string {
      const native = nativeLibrary()
      if (native) {
        const out = Buffer.alloc(512)
        const length = native.seal(mid, qid, Number(environment === 'prod'), out, out.length)
        if (length > 0) return out.toString('latin1', 0, length)
        log(`[orvo-cred] 原生 seal 失败 rc= ${length}`)
      }
      return encryptCredential(mid, qid, settingKey(environment))
    },

    openCredential(token: string, environment: CredentialEnvironment = 'prod') {
      const native = nativeLibrary()
      if (!native) return decryptCredential(token, settingKey(environment))
      const mid = Buffer.alloc(1024)
      const qid = Buffer.alloc(1024)
      const isProd = Number(environment === 'prod')
      const code = native.open(token, isProd, mid, mid.length, qid, qid.length)
      if (code !== 0) throw new Error(`native open_credential failed rc=${code}`)
      return { mid: textUpToNul(mid), qid: textUpToNul(qid) }
    },

    isUsingNative: () => nativeLibrary() !== null,
  }

  function nativeLibrary(): NativeCredential | null {
    if (library === undefined) library = loadLibrary()
    return library
  }

  function loadLibrary(): NativeCredential | null {
    try {
      const fileName = LIBRARY_FILES[platform]
      const libraryPath = fileName && resolveBundledNativeLib(fileName, { platform, arch })
      if (!libraryPath) throw new Error(`orvo_credential 库不存在（platform=${platform}）`)
      const loaded = loadNativeCredential(libraryPath)
      log(`[orvo-cred] 原生凭证库加载成功: ${libraryPath}`)
      return loaded
    } catch (error) {
      log(
        `[orvo-cred] 原生凭证库不可用，改用内置实现（仅限开发和测试环境）: ${errorMessage(error)}`,
      )
      return null
    }
  }

  function settingKey(environment: CredentialEnvironment): Buffer {
    // Beside a loaded library the setting must not stand in for it: the library could never open
    // such a token again.
    if (environment === 'prod' && (packaged || library)) {
      throw new MissingLibraryError(LIBRARY_FILES[platform])
    }
    const key = env.ORVODESK_CREDENTIAL_KEY ?? ''
    if (!/^[0-9a-f]{64}$/i.test(key)) {
      throw new Error('no credential key: ORVODESK_CREDENTIAL_KEY must hold 64 hex digits')
    }
    return Buffer.from(key, 'hex')
  }
}

function textUpToNul(buffer: Buffer): string {
  const end = buffer.indexOf(0)
  return buffer.toString('utf8', 0, end < 0 ? buffer.length : end)
}

/** A token is the nonce, the ciphertext of "mid:qid" and the tag, in base64url without padding. */
function encryptCredential(mid: string, qid: string, key: Buffer): string {
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv(CIPHER, key, nonce)
  const ciphertext = [cipher.update(`${mid}:${qid}`, 'utf8'), cipher.final()]
  return Buffer.concat([nonce, ...ciphertext, cipher.getAuthTag()]).toString('base64url')
}

function decryptCredential(token: string, key: Buffer) {
  const bytes = Buffer.from(token, 'base64url')
  if (bytes.length < NONCE_BYTES + TAG_BYTES) throw new Error('token too short')
  // The decoder skips foreign characters and unused bits, which the tag cannot see.
  if (bytes.toString('base64url') !== token) throw new Error('malformed token')

  const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, NONCE_BYTES))
  decipher.setAuthTag(bytes.subarray(-TAG_BYTES))
  const ciphertext = bytes.subarray(NONCE_BYTES, -TAG_BYTES)
  const text = Buffer.concat([decipher.update(ciphertext), decipher.final()]).toString('utf8')

  const colon = text.indexOf(':')
  if (colon <= 0 || colon === text.length - 1) throw new Error('malformed credential payload')
  return { mid: text.slice(0, colon), qid: text.slice(colon + 1) }
}
