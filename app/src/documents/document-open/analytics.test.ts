/*
 * Runs the analytics ledger behind a fake view and checks which records end up in the outbox.
 * connectView wires a bare EventEmitter to attachDocumentAnalytics; send plays a message from the
 * page, begin an operation told by the main process, and records turns the pending entries into
 * short strings. The tests share no state, since each call builds its own ledger.
 */
import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { createDocumentAnalytics } from './analytics'
import { attachDocumentAnalytics } from './view-analytics'

function connectView(editable: boolean) {
  // The listener throws on each record, so these tests pass only while a failing listener cannot
  // break recording.
  const ledger = createDocumentAnalytics(() => expect.fail('a listener fails'))
  const cycle = ledger.cycle('/a.MARKDOWN')
  const mainFrame = { processId: 1, routingId: 1, isDestroyed: () => false }
  const contents = Object.assign(new EventEmitter(), { mainFrame })
  attachDocumentAnalytics(contents as never, { ledger, context: () => cycle }, editable)
  return {
    contents,
    ledger,
    // A routingId other than 1 makes the sender differ from the main frame, as a child frame
    // would.
    send(message: object, routingId = 1) {
      const senderFrame = { ...mainFrame, routingId }
      contents.emit('ipc-message', { senderFrame }, 'orvo:document-operation', message)
    },
    begin(type: string) {
      const operation = { type, finish: (_result: string, _reason?: string) => {} }
      contents.emit('orvo-document-operation', operation)
      return operation.finish
    },
    records: () =>
      ledger
        .pending()
        .map(({ fields: { arrt, file_type, result, fail_reason } }) =>
          [arrt, file_type, result, fail_reason].join(' ').trim(),
        ),
  }
}

test.each([
  [true, ['file_edit_start md', 'file_save_result md success']],
  [false, []],
])('a view (editable: %s) records each operation once', (editable, ofEditing) => {
  const { send, begin, records } = connectView(editable)
  const finishParse = begin('parse')
  // "done" is not a known result and leaves the operation open, "fail" closes it, and "success"
  // comes too late.
  for (const result of ['done', 'fail', 'success']) finishParse(result, 'PasswordException')
  for (const _ of [1, 2]) send({ type: 'edit' })
  begin('save')('success')
  expect(records()).toEqual([
    'file_parse_start md',
    'file_parse_result md fail encrypted',
    ...ofEditing,
  ])
})

test('a page cannot flood the outbox, and is no longer heard once its view has gone', () => {
  const { contents, ledger, send, begin, records } = connectView(true)
  send({ type: 'parse-start', id: 'child' }, 2)
  send({ type: 'parse-start', id: 'x'.repeat(65) })
  expect(records()).toEqual([])
  // Shifting the counter sends each id twice: 80 messages name p0 to p39. Only 32 start records
  // are expected before the result.
  for (let id = 0; id < 80; id++) send({ type: 'parse-start', id: `p${id >> 1}` })
  send({ type: 'parse-result', id: 'p0', result: 'fail' })
  expect(records().slice(32)).toEqual(['file_parse_result md fail other'])

  // A save has no start record, so this adds exactly 2000 and pushes out the 33 records from
  // before.
  for (let count = 0; count < 2000; count++) begin('save')('fail')
  expect([ledger.pending().length, records()[0]]).toEqual([2000, 'file_save_result md fail'])
  contents.emit('destroyed')
  expect(contents.eventNames()).toEqual([])
})
