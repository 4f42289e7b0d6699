/** One installation is one device and one running client, whatever happens to its starts. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openWorkspace, quit } from './client.ts'

const identityOf = ({ stateFolder }: { stateFolder: string }) =>
  fs.readFileSync(path.join(stateFolder, 'identity', 'device.json'), 'utf8')

test('ended at any moment of its start, the client starts again as the same device', async () => {
  const workspace = await openWorkspace({ platform: 'darwin', answers: { '/': { hang: true } } })
  const identities = new Set<string>()
  for (const moment of ['stage=single-instance', 'stage=app-ready duration_ms', 'createWindow'])
    for (const [signal, end] of [
      ['SIGKILL', 'SIGKILL'],
      ['SIGTERM', 0],
    ] as const) {
      const client = workspace.open()
      await client.written(moment)
      client.process.kill(signal)
      expect(await client.ended, `${signal} at ${moment}`).toBe(end)
      if (moment !== 'stage=single-instance') identities.add(identityOf(workspace))
    }

  workspace.behaviour.answers = {}
  await workspace.start()
  expect([...identities]).toEqual([identityOf(workspace)])
})

test('of several starts at the same moment one becomes the client, and the others end well', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const starts = [workspace.open(), workspace.open(), workspace.open()]
  await Promise.all(starts.map(start => start.written('stage=single-instance')))
  const [client, ...rivals] = starts.filter(start => start.output().includes('outcome=acquired'))
  expect(rivals).toEqual([])
  const others = starts.filter(start => start !== client)
  expect(await Promise.all(others.map(start => start.ended))).toEqual([0, 0])
  const handedOver = () => workspace.records.logs.filter(({ ext1 }) => ext1 === 'second-instance')
  await expect.poll(handedOver).toHaveLength(2)
  expect(await quit(client!)).toBe(0)
})
