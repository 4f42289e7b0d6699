/** The files of cloud tasks as the gateway keeps them: versions, downloads by ticket, and uploads with their operations. */
import { createHash, randomBytes, randomUUID } from 'node:crypto'

/**
 * Counts decoded bytes, not base64 letters. A download chunk is cut to this size, while an upload
 * chunk above it is refused.
 */
const CHUNK_BYTES = 256 * 1024
export const SAMPLE_SESSION = 'sample-task'

interface Artifact {
  name: string
  /** Undefined once the task has removed its file. */
  content?: Buffer
  revision: number
}

interface Params {
  session_id: string
  id: number
  base_version: string
  operation_id: string
  upload_id: string
  ticket: string
  offset: number
  sha256: string
  data: string
}

// biome-ignore lint/suspicious/noExplicitAny: each method has a result of its own
export type Reply = { ok: boolean; result?: any; error?: { code: string } }

const sha256 = (content: Buffer) => createHash('sha256').update(content).digest('hex')

export function createArtifactStore() {
  const files = new Map<number, Artifact>()
  // Each ticket holds the buffer as it was at `prepare`. `put` stores a new buffer instead of
  // writing into the old one, so a download that has begun keeps its content when the file
  // changes.
  const tickets = new Map<string, Buffer>()
  const uploads = new Map<string, Params & { received: Buffer }>()
  const operations = new Map<string, object>()

  const store = {
    files,
    /** The methods asked so far, without their common prefix. */
    calls: [] as string[],
    /** By method: answers in the gateway's place. `proceed` does the method's own work. */
    interfere: {} as Record<string, (proceed: () => Reply) => Reply | Promise<Reply>>,

    /** As the task does when it writes its file. Returns the new version. */
    put(id: number, name: string, content: string | Buffer) {
      // A file's first revision is 1. An entry whose content was removed still counts on from its
      // old revision.
      const revision = (files.get(id)?.revision ?? 0) + 1
      files.set(id, { name, content: Buffer.from(content), revision })
      return describe({ session_id: SAMPLE_SESSION, id }).base_version
    },

    async call(method: string, params: object): Promise<Reply> {
      const name = method.replace('artifact.edit.', '')
      store.calls.push(name)
      const proceed = () => attempt(name, params as Params)
      // An entry in `interfere` decides whether and when the method runs, since nothing happens
      // until it calls `proceed`. Without an entry, the method runs directly.
      return store.interfere[name]?.(proceed) ?? proceed()
    },
  }

  const methods: Record<string, (params: Params) => object> = {
    inspect: describe,

    prepare(params) {
      const [description, ticket] = [describe(params), randomBytes(32).toString('hex')]
      // `describe` has thrown by now if the file or its content is missing, so the `!` holds.
      tickets.set(ticket, files.get(params.id)!.content!)
      return { ...description, download_url: `/api/filesystem/artifacts/download/${ticket}` }
    },

    downloadChunk({ ticket, offset }) {
      const content = tickets.get(ticket) ?? fail('ARTIFACT_TICKET_INVALID')
      // `subarray` stops at the end of the content: 600,000 bytes come as 262,144, 262,144 and
      // 75,712. An offset at the end gives an empty part.
      const part = content.subarray(offset, offset + CHUNK_BYTES)
      return { offset, size: part.length, total: content.length, data: part.toString('base64') }
    },

    uploadBegin(params) {
      // Refuses an outdated base before any data is sent. `uploadCommit` checks again, as the file
      // may change between the two.
      requireCurrentBase(params)
      const upload_id = randomUUID()
      uploads.set(upload_id, { ...params, received: Buffer.alloc(0) })
      return { upload_id, offset: 0 }
    },

    uploadChunk({ upload_id, offset, data }) {
      const upload = uploads.get(upload_id) ?? fail('ARTIFACT_UPLOAD_NOT_FOUND')
      const part = Buffer.from(data, 'base64')
      // Chunks must arrive in order without gaps: after 100 bytes only offset 100 is accepted, so
      // a chunk sent twice fails instead of being added twice.
      if (offset !== upload.received.length || part.length > CHUNK_BYTES) fail('INVALID_CHUNK')
      upload.received = Buffer.concat([upload.received, part])
      return { offset: upload.received.length }
    },

    uploadCommit({ upload_id }) {
      const upload = uploads.get(upload_id) ?? fail('ARTIFACT_UPLOAD_NOT_FOUND')
      // Removed before the checks, so a commit that fails uses up the upload too, and the caller
      // has to start again with `uploadBegin`.
      uploads.delete(upload_id)
      const { file_name } = requireCurrentBase(upload)
      if (sha256(upload.received) !== upload.sha256) fail('ARTIFACT_HASH_MISMATCH')
      const new_version = store.put(upload.id, file_name, upload.received)
      const new_url = `https://storage.velk-cloud.test/artifacts/${upload.id}/${upload.sha256}`
      const operation = { status: 'succeeded', result: { new_version, new_url } }
      // Kept under the caller's own id, so `operation` can still tell the result if the reply to
      // the commit got lost. A failed commit leaves no entry.
      operations.set(upload.operation_id, operation)
      return operation
    },

    operation: ({ operation_id }) =>
      operations.get(operation_id) ?? fail('ARTIFACT_OPERATION_NOT_FOUND'),
  }
  return store

  function attempt(name: string, params: Params): Reply {
    try {
      // `fail` throws, and the message of whatever is thrown becomes the error code of the reply.
      return { ok: true, result: (methods[name] ?? fail('UNKNOWN_METHOD'))(params) }
    } catch (error) {
      return { ok: false, error: { code: (error as Error).message } }
    }
  }

  function describe({ session_id, id }: Pick<Params, 'session_id' | 'id'>) {
    const file = (session_id === SAMPLE_SESSION && files.get(id)) || fail('ARTIFACT_NOT_FOUND')
    const content = file.content ?? fail('ARTIFACT_FILE_NOT_FOUND')
    const content_sha256 = sha256(content)
    // With the revision in it, writing the same bytes again still makes a new version: the hash
    // stays, but `r1` becomes `r2`.
    const base_version = `r${file.revision}:${content_sha256}`
    return {
      id,
      session_id,
      file_name: file.name,
      size: content.length,
      base_version,
      content_sha256,
    }
  }

  function requireCurrentBase(upload: Params) {
    const current = describe(upload)
    return current.base_version === upload.base_version
      ? current
      : fail('ARTIFACT_VERSION_CONFLICT')
  }
}

export type ArtifactStore = ReturnType<typeof createArtifactStore>

/**
 * Returning `never` lets it stand after `??` or `||`, where the value before it then counts as
 * present.
 */
function fail(code: string): never {
  throw new Error(code)
}
