/**
 * The vocabulary between pages and the main process. Each set of messages is one table of these channels, imported
 * by both sides, so that a name, its payload and its answer are written once.
 */

interface Channel<Kind, Payload, Answer = void> {
  name: string
  /** Never set: it lets the compiler tell channels apart. */
  types?: { kind: Kind; payload: Payload; answer: Answer }
}

/** Page to main; the page waits for one answer. */
export type RequestChannel<Payload, Answer> = Channel<'request', Payload, Answer>
/** Page to main; the page's script is blocked until the answer is there. */
export type QueryChannel<Payload, Answer> = Channel<'query', Payload, Answer>
/** Page to main, without an answer. */
export type NoticeChannel<Payload> = Channel<'notice', Payload>
/** Main to page, without an answer. */
export type PushChannel<Payload> = Channel<'push', Payload>

/** A payload as the main process receives it: a page can send anything in any field. */
export type Unchecked<Payload> = [Payload] extends [readonly unknown[]]
  ? unknown
  : [Payload] extends [object]
    ? { [Key in Payload extends unknown ? keyof Payload : never]?: unknown }
    : unknown

export const request = <Payload, Answer>(name: string): RequestChannel<Payload, Answer> => ({
  name,
})
export const query = <Payload, Answer>(name: string): QueryChannel<Payload, Answer> => ({ name })
export const notice = <Payload = void>(name: string): NoticeChannel<Payload> => ({ name })
export const push = <Payload = void>(name: string): PushChannel<Payload> => ({ name })
