/** The service workers of pages: the client decides their requests too, but learns neither page nor frame of them. */
import type { Session } from 'electron'
import { session as sessions } from '../session/session.ts'
import { type Page, whenServiceWorkerStarts } from './page.ts'
import { decidePageRequests } from './page-requests.ts'

const sessionsByContext = new Map<string, Session>()

/** For each page, before its first worker can start. */
export async function followServiceWorkers(
  session: Session,
  contextId: Promise<string | undefined>,
) {
  whenServiceWorkerStarts(adopt)
  const id = await contextId
  if (id) sessionsByContext.set(id, session)
}

function adopt(worker: Pick<Page, 'handle' | 'send' | 'order'>, url: string, contextId: string) {
  decidePageRequests({
    page: worker,
    frames: { byId: () => undefined },
    navigations: { mayRequest: () => true, takeUpload: () => undefined },
    session: sessionsByContext.get(contextId) ?? sessions.defaultSession,
    workerOrigin: new URL(url).origin,
  })
  worker.order('Fetch.enable')
}
