/**
 * The vocabulary between pages and the main process. Each set of messages is one table of these channels, imported
 * by both sides, so that a name, its payload and its answer are written once. `types` is never set: by it the compiler
 * tells channels of different payloads apart.
 */

/** Page to main; the page waits for one answer. */
export interface RequestChannel<Payload, Answer> {
  name: string
  types?: { payload: Payload; answer: Answer }
}

/** Page to main; the page's script stands still until the answer is there. */
export interface QueryChannel<Payload, Answer> extends RequestChannel<Payload, Answer> {
  synchronous: true
}

/** Page to main, without an answer. */
export interface NoticeChannel<Payload> {
  name: string
  types?: { payload: Payload; notice: true }
}

/** Main to page, without an answer. */
export interface PushChannel<Payload> {
  name: string
  types?: { payload: Payload; push: true }
}

export const request = <Payload, Answer>(name: string): RequestChannel<Payload, Answer> => ({
  name,
})
export const query = <Payload, Answer>(name: string): QueryChannel<Payload, Answer> => ({
  name,
  synchronous: true,
})
export const notice = <Payload = void>(name: string): NoticeChannel<Payload> => ({ name })
export const push = <Payload>(name: string): PushChannel<Payload> => ({ name })
