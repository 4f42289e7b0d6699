/**
 * Started by the agent's video skill with one JSON object on its standard input: says where the engine lies, or opens a
 * project's editor in a host of its own.
 */
import path from 'node:path'
import { errorMessage } from '../../lib/coded-error'
import { resolveSplitVideoRuntime } from '../runtime-layout'
import { SANDBOX_SETTING } from './browser-failure'
import { createStandaloneHost } from './host'

const MOST_INPUT = 65_536
const VIDEO_WORKSPACE = path.join(__dirname, '..')
const ROOT = path.join(VIDEO_WORKSPACE, '..')

async function run(text: string) {
  const input = JSON.parse(text)
  const layout = resolveSplitVideoRuntime(path.join(ROOT, 'common'), input.nativeRoot)
  if (process.env[SANDBOX_SETTING] === 'off') layout.withoutSandbox = true
  if (input.action === 'context') {
    return print({ status: 'ready', engineRoot: path.join(VIDEO_WORKSPACE, 'engine'), layout })
  }
  if (input.action !== 'open') throw new Error('独立编辑器启动动作无效')
  const host = await createStandaloneHost({ ...input, layout })
  const close = () => void host.close().catch(() => {}) // nobody is left to tell
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, close)
  print({
    success: true,
    url: host.url,
    pid: process.pid,
    mode: 'legacy',
    annotationMode: 'copy',
  })
}

const print = (value: object) => console.log(JSON.stringify(value))

async function readInput() {
  let text = ''
  for await (const chunk of process.stdin.setEncoding('utf8')) {
    text += chunk
    if (text.length > MOST_INPUT) return fail('启动参数过大')
  }
  await run(text).catch(error =>
    fail(JSON.stringify({ success: false, error: errorMessage(error) })),
  )
}

function fail(message: string) {
  console.error(message)
  process.exitCode = 1
}

void readInput()
