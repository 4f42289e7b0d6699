/**
 * What the sample core answers about the native half of the video runtime. It puts the half together where a real core
 * downloads it, one state further with each question that waits.
 */
import fs from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import { json } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import lattice from '../../lattice/core/package.json' with { type: 'json' }
import { readBehaviour, readJson, stateDir, writeJson } from './behaviour.ts'
import { tokenFile } from './gateway.ts'

export const VIDEO_RUNTIME_PATH = /^\/desktop\/runtime-dependencies\/(prepare|get|wait)$/

const VERSION = `${lattice.version}-v1`
const PLATFORM = process.env.DEVSHELL_PLATFORM ?? process.platform
/** Each played system has programs of its own, as the same state directory serves one after the other. */
const ROOT = path.join(stateDir, 'runtimes', 'video-export', `${VERSION}-${PLATFORM}`)
const STEPS = ['queued', 'downloading', 'installing', 'verifying', 'ready'] as const
const TOTAL_BYTES = 96 * 1_048_576

let step = -1

export async function answerVideoRuntime(request: IncomingMessage, response: ServerResponse) {
  const [, action] = VIDEO_RUNTIME_PATH.exec(request.url!)!
  const input = (await json(request)) as Record<string, unknown>
  const token = fs.readFileSync(tokenFile(stateDir), 'utf8').trim()
  if (request.headers['x-orvo-desktop-token'] !== token) return response.writeHead(401).end()
  if (input.capability !== 'video-export' || input.version !== VERSION)
    return response.writeHead(400).end()

  if (action === 'prepare') step = Math.max(step, 0)
  else if (action === 'wait') await goOn(Number(input.timeoutSeconds) * 1000)
  const snapshot = await describe()
  const body = JSON.stringify(action === 'wait' ? { snapshot } : snapshot)
  const { reply } = readBehaviour().videoRuntime ?? {}
  if (reply === 'mute') return
  response.writeHead(200, { 'content-type': 'application/json', 'content-length': body.length })
  if (reply === 'cut') response.write(body.slice(0, 10), () => response.destroy())
  else response.end(reply === 'noise' ? body.replaceAll('"', ' ') : body)
}

/** Goes one step further, unless a test holds the status: then the answer comes when the caller's time is over. */
async function goOn(limitMs: number) {
  const end = Date.now() + limitMs
  while (readBehaviour().videoRuntime?.status && Date.now() < end) await delay(50)
  if (readBehaviour().videoRuntime?.status) return
  step = Math.min(step + 1, STEPS.length - 1)
}

async function describe() {
  const { status = STEPS[step], errorCode } = readBehaviour().videoRuntime ?? {}
  const bytes = status === 'downloading' && {
    downloadedBytes: TOTAL_BYTES / 2,
    totalBytes: TOTAL_BYTES,
  }
  const dependencies = status ? [{ id: 'video-export', status, errorCode, ...bytes }] : []
  if (status !== 'ready') return { dependencies }
  await deploy()
  return { dependencies, executionContext: { env: { ORVO_VIDEO_RUNTIME_ROOT: ROOT } } }
}

async function deploy() {
  const { frameworkVersion = lattice.version } = readBehaviour().videoRuntime ?? {}
  const manifest = path.join(ROOT, 'runtime-manifest.json')
  // A film may just be rendered with it.
  if (readJson<{ lattice: string }>(manifest)?.lattice === frameworkVersion) return
  const { stageNativeRuntime } = await import('../../scripts/video-runtime.ts') // loads a compiler
  if (!stageNativeRuntime(ROOT, PLATFORM)) throw new Error('No programs for films on this system')
  writeJson(manifest, { ...readJson<object>(manifest), lattice: frameworkVersion })
}
