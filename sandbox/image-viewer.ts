/** Plays an outside image viewer: it writes a request's folder, and reads the client's receipt there. */
import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'

export const SAMPLE_PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

type Reply<Content> = Promise<({ ok: true } & Content) | { ok: false; code: string }>

/** The built client's store, for those who play the work page against it. */
export interface StoreModule {
  createImageHandoffStore(options: { tempDir: string }): {
    accept(id: string): Reply<object>
    reissueAfterContext(id: string): Reply<{ context: object }>
    consume(context: object): Reply<{ bytes: Buffer }>
    dispose(): void
  }
}

/** `fields` replace those of a sound manifest. */
export function writeHandoffRequest(
  tempDir: string,
  { id = randomUUID() as string, bytes = SAMPLE_PNG as Buffer, fields = {} } = {},
) {
  const folder = path.join(tempDir, 'OrvoDesk', 'image-handoff', id)
  const manifest = {
    version: 1,
    requestId: id,
    sourceAction: 'ask_orvodesk',
    actionKey: 'image_zento_work_query',
    targetBehavior: 'new_task',
    createdAt: Date.now(),
    sizeBytes: bytes.length,
    sha256: createHash('sha256').update(bytes).digest('hex'),
    fileName: '海边.png',
    relativePath: 'image.png',
    mimeType: 'image/png',
    ...fields,
  }
  const image = path.join(folder, path.basename(manifest.relativePath))
  fs.mkdirSync(folder, { recursive: true })
  fs.writeFileSync(image, bytes)
  fs.writeFileSync(path.join(folder, 'manifest.json'), JSON.stringify(manifest))

  return {
    id,
    folder,
    image,

    /** Such as "accepted", or "failed SOURCE_GONE retryable"; empty without a receipt. */
    status(): string {
      const file = path.join(folder, 'receipt.json')
      if (!fs.existsSync(file)) return ''
      const { stage, errorCode, retryable } = JSON.parse(fs.readFileSync(file, 'utf8'))
      return [stage, errorCode, retryable && 'retryable'].filter(Boolean).join(' ')
    },
  }
}

/** The command line of a launch that brings the request, or withdraws it. */
export function handoffArguments(kind: 'request' | 'cancel', id: string): string[] {
  return ['--launch-intent', 'invoke_client_small', `--image-handoff-${kind}`, id]
}
