/**
 * The main-process half of the sheets editor. Each open and each save is done by a process of its own, the sidecar, from
 * the file as it was opened. A workbook may be made to take all the time and memory there is, and when a single built-in
 * call fills V8's memory, V8 ends the whole process.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { codedError } from '../../app/src/lib/coded-error'
import type { Backend, DocumentSource } from '../host/backend'
import { unreadable } from '../package/failure'
import type { Bytes } from '../package/zip'
import { REFUSED, type Refusal } from './refusal'

const LIMITS = { ms: 120_000, heapMib: 2048 }
/** Node.js reads 64 KiB at a time, so a message to the page has up to 2 MiB. */
const PIECES_IN_MESSAGE = 32

export async function openSheets(
  { bytes: file, extension }: DocumentSource,
  sidecarPath: string,
  { region = '', limits = LIMITS } = {},
): Promise<Backend> {
  const running = new Set<ChildProcess>()
  let isDisposed = false

  // The workbook is read while the page loads.
  let firstReading: Promise<Uint8Array[]> | undefined = run()
  firstReading.catch(() => {}) // `content` reports the failure
  let unsent: Uint8Array[] = []

  return {
    /** Resolves once the workbook is read. */
    async content() {
      const reading = firstReading ?? run()
      firstReading = undefined
      unsent = await reading
    },

    /** The next bytes of the workbook, none at its end. It may have 256 MB, which at once would hold up the main thread. */
    answer: () => joined(unsent.splice(0, PIECES_IN_MESSAGE)),

    async serialize(draft) {
      if (!(draft instanceof Uint8Array)) throw new TypeError('the draft is not in bytes')
      return { bytes: joined(await run(draft)) }
    },

    dispose() {
      isDisposed = true
      for (const sidecar of running) sidecar.kill('SIGKILL')
    },
  }

  async function run(draft?: Uint8Array): Promise<Uint8Array[]> {
    if (isDisposed) throw new Error('the workbook is closed')
    const args = [
      `--max-old-space-size=${limits.heapMib}`,
      sidecarPath,
      extension,
      `${file.length}`,
      `${limits.ms}`,
      region,
    ]
    const sidecar = spawn(process.execPath, args, {
      env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' }, // Electron's own program then runs the script as Node.js does
      stdio: ['pipe', 'pipe', 'ignore'],
      timeout: limits.ms,
      killSignal: 'SIGKILL',
    })
    running.add(sidecar)
    sidecar.stdin.on('error', () => {}) // it may end before it has read everything, and its end is told below
    sidecar.stdin.write(file)
    sidecar.stdin.end(draft)
    try {
      return await resultOf(sidecar)
    } finally {
      running.delete(sidecar)
    }
  }
}

function resultOf(sidecar: ChildProcess): Promise<Uint8Array[]> {
  const pieces: Uint8Array[] = []
  sidecar.stdout!.on('data', piece => pieces.push(piece))
  return new Promise((resolve, reject) => {
    sidecar.on('error', reject).on('close', status => {
      if (status === 0) return resolve(pieces)
      if (status === 1) return reject(new Error('the sidecar ended early'))
      if (status !== REFUSED)
        return reject(unreadable('too_large', 'the sidecar reached its limits'))
      const { code, message }: Refusal = JSON.parse(Buffer.concat(pieces).toString())
      reject(codedError(code, message))
    })
  })
}

/** Unlike `Buffer.concat`, never gives bytes from shared memory, all of which would go to the page with them. */
function joined(pieces: Uint8Array[]): Bytes {
  const bytes = new Uint8Array(pieces.reduce((length, piece) => length + piece.length, 0))
  let end = 0
  for (const piece of pieces) {
    bytes.set(piece, end)
    end += piece.length
  }
  return bytes
}
