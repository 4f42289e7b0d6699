/** The worker in which the slides model lives. It answers the messages of model-calls.page.ts in their order. */
import { errorMessage } from '../../app/src/lib/coded-error'
import { fieldsOf, textOf } from '../../app/src/lib/values'
import type { Bytes } from '../package/zip'
import type { FromWorker, ToWorker } from './model'
import { openModel } from './open-model'

const send = (message: FromWorker, moved: Transferable[] = []) =>
  postMessage(message, { transfer: moved })
/**
 * Holds what openModel returned, not yet awaited. A message that arrives while the deck is still
 * opening therefore waits for that deck, and one that comes before any opening is answered with
 * undefined.
 */
let model: ReturnType<typeof openModel> | undefined

addEventListener('message', async ({ data }: MessageEvent<ToWorker>) => {
  const { id } = data
  try {
    const answer = await answerTo(data)
    const { bytes } = fieldsOf(answer)
    // The buffer is moved, not copied, so the bytes can't be read in the worker after this.
    send({ id, answer }, bytes instanceof Uint8Array ? [(bytes as Bytes).buffer] : [])
  } catch (error) {
    send({ id, failure: textOf(fieldsOf(error).code) || 'other', message: errorMessage(error) })
  }
})

async function answerTo(data: ToWorker) {
  if ('message' in data) return (await model)?.answer(data.message)
  model = openModel({ ...data, tellPage: news => send({ news }) })
  return (await model).deck
}
