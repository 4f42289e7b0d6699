/** Replaces Electron's `net.request` behind the real request client, with answers that the test chooses. */
import { EventEmitter } from 'node:events'
import { PassThrough } from 'node:stream'
import type { Net } from 'electron'
import { vi } from 'vitest'
import type { RequestHeaders, ResponseHeaders } from '../forwarder'
import { createRequestClient } from './request-client'

export interface PlayedAnswer {
  status?: number
  headers?: ResponseHeaders
  body?: string | Buffer
  /** The body never ends. */
  staysOpen?: boolean
  redirectTo?: string
  /** This event of the request comes instead of an answer. */
  event?: 'error' | 'abort' | 'none'
}

/** Gives each request the next answer. */
export function playUpstream(...answers: PlayedAnswer[]) {
  const sent: { url: string; headers: RequestHeaders; isAborted: boolean }[] = []

  function request({ url, method }: { url: string; method: string }) {
    const record = { url, headers: {} as RequestHeaders, isAborted: false }
    const {
      status = 200,
      headers = {},
      body = '',
      staysOpen,
      redirectTo,
      event,
    } = answers[sent.push(record) - 1]!
    const events = new EventEmitter()
    function answer() {
      if (event) return events.emit(event, new Error('net::ERR_FAILED'))
      if (redirectTo) return events.emit('redirect', 302, method, redirectTo, {})
      const response = Object.assign(new PassThrough(), { statusCode: status, headers })
      events.emit('response', response)
      response[staysOpen ? 'write' : 'end'](body)
    }
    return Object.assign(events, {
      setHeader(name: string, value: string) {
        if (value.includes('\n')) throw new Error(`Invalid value: ${value}`)
        record.headers[name] = value
      },
      write() {},
      end: () => setImmediate(answer),
      abort() {
        record.isAborted = true
      },
    })
  }

  const reporting = { log: vi.fn(), slsLogger: { log: vi.fn() } }
  return {
    send: createRequestClient({ request } as unknown as Net, {}),
    sent,
    reporting,
    records: () => reporting.slsLogger.log.mock.calls.flat(),
    lines: () => reporting.log.mock.calls.flat(),
  }
}

/** A login that has been there all the time. */
export function createLogin() {
  return {
    rightsOfAnswer: () => ({ maySignIn: true, maySignOut: true }),
    hasLeftSince: vi.fn((_time: number) => false),
    noteChange() {},
  }
}
