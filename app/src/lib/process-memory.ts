import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { macTool, windowsTool } from './system-tools'

const run = promisify(execFile)

/** In bytes, of all these processes together. One that has ended takes none. */
export async function memoryOf(
  pids: number[],
  platform: NodeJS.Platform = process.platform,
): Promise<number> {
  const read = platform === 'win32' ? readTaskList : readProcessTable
  const kilobytes = await Promise.all(pids.map(pid => read(pid).catch(() => 0)))
  return kilobytes.reduce((sum, one) => sum + one, 0) * 1024
}

async function readProcessTable(pid: number): Promise<number> {
  const { stdout } = await run(macTool('ps'), ['-o', 'rss=', '-p', String(pid)])
  return Number(stdout)
}

/** The last column, such as "35,120 K"; each language groups the digits in its own way. */
async function readTaskList(pid: number): Promise<number> {
  const args = ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']
  const { stdout } = await run(windowsTool('tasklist.exe'), args, { windowsHide: true })
  return Number(stdout.split('","').at(-1)!.replace(/\D/g, ''))
}
