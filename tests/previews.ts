/** For tests and measurements of local previews. */
import fs from 'node:fs'
import path from 'node:path'
import { sampleDevice } from '../sandbox/samples.ts'
import type { Client } from './harness/running-client.ts'
import type { Workspace } from './harness/workspace.ts'

export const OWN_DEVICE = sampleDevice({ id: 'ab'.repeat(16), type: 4 })

/** Makes the sample service list a device as bound to the computer on which this client runs. */
export async function bindOwnDevice({ behaviour }: Workspace, client: Client) {
  await client.settled()
  const { ORVO_SN_SRC } = await (await client.devicePage()).command('GetDeviceData')
  behaviour.devices = [...behaviour.devices, { ...OWN_DEVICE, box_sn: ORVO_SN_SRC }]
}

/** Writes a file into the folder for agents' results, and returns its path. */
export function writeArtifact({ home }: Workspace, name: string, content: string | Uint8Array) {
  const file = path.join(home, 'Downloads', 'AI_OutPut', name)
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, content)
  return file
}
