/**
 * The main-process half of the slides editor. The model lives in the editor's page, so only the file and the calls of
 * agents pass through here.
 */
import type { SlidesAgent, ToldBoxes } from '../../app/src/editor-service/editor-agents'
import { fieldsOf } from '../../app/src/lib/values'
import type { Backend, DocumentSource } from '../host/backend'
import type { Bytes } from '../package/zip'
import { type AgentCall, MAX_PIECE_BYTES, type SlidesFile } from './model'

/** A save may be somewhat larger than the largest file that is opened. */
const MAX_SAVED_BYTES = 1024 * 1024 * 1024

export function openSlides({ bytes, runInPage }: DocumentSource) {
  /** Ends the agents' calls that are running. A page that is loaded again never answers them. */
  const running = new Set<(reason: Error) => void>()
  let edits = 0
  let saved: { bytes: Bytes; received: number } | undefined

  return {
    content: (): SlidesFile => ({ length: bytes.length, start: piece(0) }),

    /** Gives the page a piece of the file, or takes one of the new file. */
    answer(message: unknown) {
      const { from, to, length, piece: received } = fieldsOf(message)
      if (typeof from === 'number') return piece(from)
      if (!(received instanceof Uint8Array) || typeof to !== 'number') return
      if (to === 0) saved = startFile(Number(length))
      if (to !== saved?.received) throw new RangeError('a piece of the file is missing')
      saved.bytes.set(received, to)
      saved.received += received.length
    },

    async serialize() {
      const { bytes, received } = saved ?? startFile(0)
      saved = undefined
      if (!received || received < bytes.length) throw new TypeError('the draft is not whole')
      return { bytes }
    },

    agent: {
      ready: () => true,
      read: (told?: ToldBoxes) => ask('read', told),
      historyTop: () => ask('historyTop'),
      pushDeck() {}, // the model has told its page already
      applyTxn: (...args) => edit('applyTxn', ...args),
      undo: top => edit('undo', top),
      nativeCommand: input => (input.op === 'execute' ? edit : ask)('nativeCommand', input),
    } satisfies SlidesAgent,

    version: () => edits,
    dispose() {
      for (const end of running) end(new Error('the deck was closed or loaded again'))
    },
  } satisfies Backend

  /** Copied, since the whole file would be sent along with a view of it. */
  function piece(from: number): Uint8Array {
    return new Uint8Array(bytes.subarray(from, from + MAX_PIECE_BYTES))
  }

  // biome-ignore lint/suspicious/noExplicitAny: each operation has an answer of its own
  function edit(name: string, ...args: unknown[]): Promise<any> {
    edits++
    return ask(name, ...args)
  }

  // biome-ignore lint/suspicious/noExplicitAny: each operation has an answer of its own
  async function ask(name: string, ...args: unknown[]): Promise<any> {
    const call: AgentCall = { name, args }
    // As a text, since "__proto__" means something else in a script.
    const answer = runInPage(`orvoSlidesModel(${JSON.stringify(JSON.stringify(call))})`)
    const { promise, reject } = Promise.withResolvers<never>()
    running.add(reject)
    return Promise.race([answer, promise]).finally(() => running.delete(reject))
  }
}

function startFile(length: number) {
  if (!(length <= MAX_SAVED_BYTES)) throw new RangeError('the new file is too large')
  return { bytes: new Uint8Array(length), received: 0 }
}
