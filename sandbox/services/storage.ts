/** The file storage: the workspace's upload endpoint, its download paths, and the host behind their signed addresses. */
import { createHash } from 'node:crypto'
import deployment from '../../app/deployment.json' with { type: 'json' }
import { forUser, ranged, type Sandbox } from '../routes.ts'

const { workHost, downloadHosts } = deployment
const SIGNATURE = 'sample-signature'

const signedUrl = (name: string) =>
  `https://${downloadHosts[0]}/files/${encodeURIComponent(name)}?signature=${SIGNATURE}`

export default function storage({ route }: Sandbox) {
  const files = new Map<string, Uint8Array>()
  const nameIn = ({ pathname }: URL) => decodeURIComponent(pathname.split('/').at(-1)!)

  // Only size and digest of an upload are kept, so that it may be of any size.
  route(`POST ${workHost}/api/s3/upload`, async question => {
    if (!question.headers['content-length']) return { status: 413 } // as the real gateway, for a chunked body
    const hash = createHash('sha256')
    let size = 0
    for await (const chunk of question.request) {
      hash.update(chunk)
      size += chunk.length
    }
    return forUser(question, { size, sha256: hash.digest('hex') })
  })

  for (const host of [workHost, `*.${workHost}`])
    route(`GET ${host}/typ/*`, ({ url }) => ({
      status: 302,
      headers: { location: signedUrl(nameIn(url)) },
    }))

  route(`GET ${downloadHosts[0]}/files/*`, question => {
    const name = nameIn(question.url)
    const file = files.get(name)
    if (question.url.searchParams.get('signature') !== SIGNATURE) return { status: 403 }
    if (!file) return { status: 404 }
    return ranged(question, file, {
      'content-type': 'binary/octet-stream',
      // The name as raw UTF-8, which is how the real storage sends it.
      'content-disposition': Buffer.from(`attachment; filename="${name}"`).toString('latin1'),
    })
  })

  return { files }
}
