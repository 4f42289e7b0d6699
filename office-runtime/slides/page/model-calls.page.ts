/** Typed calls to the slides model, in the worker that starts with the page. */
/// <reference path="../generated.d.ts" />
import workerText from 'slides:worker-text'
import { codedError } from '../../../app/src/lib/coded-error'
import { wasLoadedAgain } from '../../../app/src/lib/page-load.page'
import type { Change, Deck, FromWorker, ModelCalls, ModelMessage } from '../model'

// Chromium may refuse a worker from a file URL. A blob always starts.
const script = new Blob([workerText], { type: 'text/javascript' })
const worker = new Worker(URL.createObjectURL(script))
const waiting = new Map<number, PromiseWithResolvers<unknown>>()
let lastId = 0
let hearNews = (_change: Change) => {}

worker.onmessage = ({ data }: MessageEvent<FromWorker>) => {
  if ('news' in data) return hearNews(data.news)
  const { resolve, reject } = waiting.get(data.id)!
  waiting.delete(data.id)
  if ('failure' in data) reject(codedError(data.failure, data.message))
  else resolve(data.answer)
}

/** The bytes move to the worker. */
export const openModel = (bytes: Uint8Array<ArrayBuffer>, editable: boolean) =>
  ask({ bytes, editable, wasLoadedAgain: wasLoadedAgain() }, [bytes.buffer]) as Promise<Deck>

export const callModel = <Message extends ModelMessage>(message: Message) =>
  ask({ message }) as Promise<ModelCalls[Message['type']]['answer']>

export const onNews = (listener: typeof hearNews) => {
  hearNews = listener
}

function ask(request: object, moved: Transferable[] = []): Promise<unknown> {
  const id = ++lastId
  const answer = Promise.withResolvers<unknown>()
  waiting.set(id, answer)
  worker.postMessage({ ...request, id }, moved)
  return answer.promise
}
