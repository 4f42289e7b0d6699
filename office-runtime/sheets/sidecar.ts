/**
 * The sidecar's entry script: one job, one answer. It gets the file, and for a save the page's draft behind it, through
 * its standard input, and what else it needs as arguments. The answer is its standard output.
 */
import { buffer } from 'node:stream/consumers'
import { Worker } from 'node:worker_threads'
import { errorMessage } from '../../app/src/lib/coded-error'
import { fieldsOf, textOf } from '../../app/src/lib/values'
import type { Bytes } from '../package/zip'
import { doJob } from './job'
import { REFUSED, type Refusal } from './refusal'

const [extension = '', fileLength, limitMs, region] = process.argv.slice(2)

// The client ends a sidecar that takes too long, unless it has gone itself. A blocked thread has no timers, so this is another.
new Worker(`setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${Number(limitMs)})`, {
  eval: true,
}).unref()

void buffer(process.stdin)
  .then(input => {
    const file = input.subarray(0, Number(fileLength)) as Bytes
    const draft = input.subarray(file.length)
    return doJob({ file, extension, region, draft: draft.length ? draft : undefined })
  })
  .then(
    bytes => process.stdout.write(bytes),
    error => {
      const code = textOf(fieldsOf(error).code) || 'other'
      const refusal: Refusal = { code, message: errorMessage(error) }
      process.exitCode = REFUSED
      process.stdout.write(JSON.stringify(refusal))
    },
  )
