/** Another program starts the client to edit an image, given by its path or by a link. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { SAMPLE_PNG } from '../sandbox/image-viewer.ts'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { updateEnvironment } from '../sandbox/services/updates.ts'
import { type Client, openWorkspace } from './client.ts'

const edit = (source: string) => ['--launch-intent', 'image-edit', '--', source]
const listed = (...names: string[]) => names.map(name => `${name} ${SAMPLE_PNG.length}`).join('\n')
const dialogsOf = (client: Client) => client.evaluate(({ user }) => user.dialogs)

async function openWithImages(platform: 'darwin' | 'win32') {
  const workspace = await openWorkspace({ platform, devices: SAMPLE_DEVICES.slice(1) })
  const { NODE_EXTRA_CA_CERTS } = updateEnvironment(workspace, workspace.home)
  Object.assign(workspace.env, { NODE_EXTRA_CA_CERTS })
  workspace.route('GET localhost/linked.png', () => ({
    status: 200,
    headers: {},
    body: SAMPLE_PNG,
  }))
  return { workspace, site: `https://localhost:${workspace.port}` }
}

test('macOS: a path at a cold start comes after the notice of its failed login, and a link later', async () => {
  const { workspace, site } = await openWithImages('darwin')
  const file = path.join(workspace.home, '私人.png')
  fs.writeFileSync(file, SAMPLE_PNG)
  const client = await workspace.start({ signedIn: true, args: ['--import-qt=a', ...edit(file)] })
  const page = await client.devicePage()
  await expect.poll(() => page.text('#image-edit-images')).toBe(listed('私人.png'))
  expect(await dialogsOf(client)).toMatchObject([
    { windowId: expect.any(Number), message: expect.stringContaining('登录同步失败') },
  ])
  expect(client.output()).toContain('[image-edit] login failed code=UNSUPPORTED_PLATFORM')

  await workspace.launch(...edit(`${site}/linked.png`))
  await expect.poll(() => page.text('#image-edit-images')).toBe(listed('私人.png', 'linked.png'))
  expect(await page.run('Promise.all([orvoImageEdit.read("a"), orvoImageEdit.read()])')).toEqual([
    { succ: false, error: { code: 'FORBIDDEN' } },
    { succ: false, error: { code: 'UNSUPPORTED_METHOD' } },
  ])
  expect(JSON.stringify(workspace.records) + client.output()).not.toContain('私人')
})

test('Windows: a link reaches the running page, and the user is told of one that leads nowhere', async () => {
  const { workspace, site } = await openWithImages('win32')
  const client = await workspace.start({ signedIn: true })
  const page = await client.devicePage()
  await workspace.launch(...edit(`${site}/gone.png`))
  await expect
    .poll(() => dialogsOf(client))
    .toMatchObject([{ message: expect.stringContaining('文件下载失败') }])
  await workspace.launch(...edit(`${site}/linked.png`))
  await expect.poll(() => page.text('#image-edit-images')).toBe(listed('linked.png'))
})
