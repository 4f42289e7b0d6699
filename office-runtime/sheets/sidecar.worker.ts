/** The sidecar's entry script: one job, one answer. */
import { parentPort, workerData } from 'node:worker_threads'
import { errorMessage } from '../../app/src/lib/coded-error'
import { fieldsOf, textOf } from '../../app/src/lib/values'
import { doJob, type Outcome } from './job'

const answer = (outcome: Outcome, transfer?: ArrayBuffer[]) =>
  parentPort!.postMessage(outcome, transfer)

doJob(workerData).then(
  bytes => answer({ bytes }, [bytes.buffer]),
  error => answer({ code: textOf(fieldsOf(error).code) || 'other', message: errorMessage(error) }),
)
