/**
 * A selected picture reaches the agent as a file in the temporary folder. A queued request may read it much later,
 * so it outlives the request, the view and the client.
 */
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { ATTACHMENT_READY_RETENTION_MS } from '../../../intake/image-handoff/constants'
import { lazy } from '../../../lib/lazy'
import { fieldsOf } from '../../../lib/values'
import { MAX_IMAGE_URL_LENGTH } from './records'
import { isText } from './selection-config'

const FOLDER_PREFIX = 'orvo-office-selection-image-'
const FOLDER_NAME = new RegExp(`^${FOLDER_PREFIX}[A-Za-z0-9]{6}$`)
const PNG_URL = /^data:image\/png;base64,([A-Za-z0-9+/]+={0,2})$/
const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
const MAX_IMAGE_BYTES = 20 * 1024 * 1024

/** Undefined unless the snapshot's picture is a PNG within the limits. */
export function decodeSelectionImage(image: unknown): Buffer | undefined {
  const { mimeType, dataUrl } = fieldsOf(image)
  if (mimeType !== 'image/png' || !isText(dataUrl, MAX_IMAGE_URL_LENGTH)) return
  const bytes = Buffer.from(PNG_URL.exec(dataUrl)?.[1] ?? '', 'base64')
  const isPng = bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)
  return isPng && bytes.length <= MAX_IMAGE_BYTES ? bytes : undefined
}

export function createSelectionImages(temporaryFolder = os.tmpdir()) {
  const sweepOnce = lazy(() => sweepExpiredImages().catch(() => {})) // the next run sweeps again

  return {
    async saveSelectionImage(bytes: Buffer) {
      sweepOnce()
      const folder = await fs.mkdtemp(path.join(temporaryFolder, FOLDER_PREFIX))
      const localPath = path.join(folder, 'selection.png')
      const remove = () => removeFolder(folder)
      try {
        await fs.writeFile(localPath, bytes, { flag: 'wx', mode: 0o600 })
      } catch (error) {
        await remove()
        throw error
      }
      setTimeout(remove, ATTACHMENT_READY_RETENTION_MS).unref()
      return { image: { mimeType: 'image/png', localPath, sizeBytes: bytes.length }, remove }
    },
  }

  async function sweepExpiredImages() {
    const names = (await fs.readdir(temporaryFolder)).filter(name => FOLDER_NAME.test(name))
    const removals = names.map(async name => {
      const folder = path.join(temporaryFolder, name)
      const stats = await fs.lstat(folder)
      const isExpired = Date.now() - stats.mtimeMs > ATTACHMENT_READY_RETENTION_MS
      if (stats.isDirectory() && isExpired) await removeFolder(folder)
    })
    await Promise.allSettled(removals)
  }
}

/** What can't be removed now is left to a later sweep. */
function removeFolder(folder: string): Promise<void> {
  return fs.rm(folder, { recursive: true, force: true }).catch(() => {})
}
