/** One request of a floating window: who may send it, with which keys, and what answers it. */
import type { Sender } from '../../lib/message-handlers'
import { type Fields, fieldsOf } from '../../lib/values'
import type { PageRecord } from '../contracts'
import { refusal, type Surface } from '../records'

export interface Route {
  channel: { name: string }
  surface: Surface | 'any'
  /** The payload's keys besides the token. */
  keys?: string[] | ((payload: Fields) => string[])
  handle(payload: Fields, record: PageRecord, sender: Sender): unknown
}

export const INVALID_ARGUMENT = refusal('INVALID_ARGUMENT')

export function exactPayload(payload: unknown, keys: string[]): boolean {
  const own = Object.keys(fieldsOf(payload))
  return own.length === keys.length && keys.every(key => own.includes(key))
}

/** Those of the optional keys that the payload has. */
export const present = (payload: Fields, keys: string[]) =>
  keys.filter(key => Object.hasOwn(payload, key))

export const isOneOf = <const Choice>(
  choices: readonly Choice[],
  value: unknown,
): value is Choice => choices.includes(value as Choice)
