/** The commands by which another program asks the client for something: the device's data, or access to files. */
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { startClient } from '../devshell/driver.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { openWorkspace, quit, type Workspace } from './client.ts'
import {
  devices,
  grantRequest,
  PROXY_ENVELOPE,
  sampleFile,
  shareLink,
  takeReceived,
} from './launch-content.ts'

const resultLine = (code: number | string, data: object = { error: code }) =>
  `${JSON.stringify({ code, data: JSON.stringify(data) })}\n`

/** Runs the command without the test's switches for Chromium, which it would refuse. */
async function askProxy({ home, platform, env }: Workspace, ...args: string[]) {
  const command = startClient(path.join(BUILD_FOLDER, 'index.js'), { home, platform, env, args })
  let stdout = ''
  command.process.stdout!.on('data', chunk => {
    stdout += chunk
  })
  return [await command.ended, stdout]
}

/** Listens as a caller does before it starts the client. */
async function prepareGrant({ platform, machine }: Workspace, paths: string[]) {
  const { requestId, args } = grantRequest(paths)
  const name = `orvodesk-file-grants-${requestId}`
  const endpoint =
    platform === 'win32' ? machine.pipeAddress(`\\\\.\\pipe\\${name}`) : `/tmp/${name}.sock`
  const server = net.createServer().listen(endpoint)
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const reply = once(server, 'connection').then(([socket]) => text(socket))
  return { args, reply: reply.then(line => line.replace(requestId, 'ID')) }
}

test('the proxy command answers with one line and its exit code', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const answers = await Promise.all([
    askProxy(workspace, '--orvodesk-proxy', PROXY_ENVELOPE),
    askProxy(workspace, `--orvodesk-proxy=${PROXY_ENVELOPE.replace('GetDeviceData', 'AppCmd')}`),
    askProxy(workspace, '--orvodesk-proxy', '{'),
  ])
  const identity = path.join(workspace.stateFolder, 'identity', 'device.json')
  const { ORVO_SN, mid } = JSON.parse(fs.readFileSync(identity, 'utf8'))
  const [ORVO_SN_SRC] = `${answers[0]![1]}`.match(`${mid}_\\d+`) ?? []
  expect(answers).toEqual([
    [0, resultLine(0, { ORVO_SN, ORVO_SN_SRC })],
    [0, resultLine('METHOD_NOT_ALLOWED')],
    [2, resultLine('INVALID_JSON')],
  ])
})

test.for(['darwin', 'win32'] as const)(
  'as %s, a start that only grants files replies and exits, without a window',
  async platform => {
    const workspace = await openWorkspace({ platform })
    const { path: file } = sampleFile(path.join(workspace.home, 'a.txt'), 'text')
    // The played Windows has no drive letters, so it refuses every path.
    const [code, outcome] =
      platform === 'darwin'
        ? [0, '"ok":true,"grantedCount":1']
        : [2, '"ok":false,"grantedCount":0,"error":"INVALID_FILE_PATH"']
    const { args, reply } = await prepareGrant(workspace, [file, file])
    const launch = await workspace.launch(...args)
    expect([launch.code, await reply]).toEqual([code, `{"requestId":"ID",${outcome}}\n`])
    expect(launch.output).not.toContain('stage=app-ready duration_ms')
  },
)

test('a launch that comes before the reply makes a client of that start, which then serves later grants', async () => {
  const workspace = await openWorkspace({ platform: 'darwin', devices })
  const [first, second] = ['a.txt', 'b.txt'].map(
    name => sampleFile(path.join(workspace.home, name), name).path,
  ) as [string, string]
  const cold = await prepareGrant(workspace, [first])
  // A slow disk: the check of the file goes on only when the test says so.
  const slowDisk = sampleFile(
    path.join(workspace.home, 'slow-disk.cjs'),
    `const files = require('node:fs').promises, { lstat } = files
    const released = require('node:events').once(process, 'disk-released')
    files.lstat = (file, ...rest) => (file === ${JSON.stringify(first)} ? released : Promise.resolve()).then(() => lstat(file, ...rest))`,
  )
  const env = { NODE_OPTIONS: `--require ${JSON.stringify(slowDisk.path)}` }
  const client = workspace.open({ args: cold.args, env, signedIn: true })
  await client.written('outcome=acquired')
  await workspace.launch(shareLink('card'))
  const page = await client.devicePage()
  expect(await takeReceived(page, 1)).toMatchObject([{ title: 'card' }])
  await client.evaluate(() => void process.emit('disk-released' as never))
  expect(await cold.reply).toContain('"ok":true')

  await client.evaluate(({ mainWindow }) => mainWindow().close())
  const refused = await prepareGrant(workspace, [second, `${second}.gone`])
  expect((await workspace.launch(...refused.args)).code).toBe(0)
  expect(await refused.reply).toBe(
    '{"requestId":"ID","ok":false,"grantedCount":0,"error":"FILE_NOT_FOUND","failedIndex":1}\n',
  )
  const sizeOf = (file: string) => page.run(`external.GetLocalFileSize(${JSON.stringify(file)})`)
  expect([await sizeOf(first), await sizeOf(second)]).toEqual([5, null])
  expect(await client.evaluate(({ mainWindow }) => mainWindow().isVisible())).toBe(false)
  expect(await quit(client)).toBe(0)
})
