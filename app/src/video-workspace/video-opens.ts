/** What is done for a film, beyond what any file gets, when a page opens it. */
import path from 'node:path'
import { PACKAGE_VERSION } from '../foundation/version'
import { PROJECT_FOLDER } from './engine/entry'
import { type VideoOpenDiagnostic, videoOpenFailure } from './engine/open-failure'
import { withVideoEntry } from './engine/project-lock'

/** A page that opens a film says so in the id of its request. */
export function isVideoOpen(requestId: unknown): requestId is string {
  return typeof requestId === 'string' && requestId.startsWith('video-open-')
}

/** Runs the work while nothing else changes the file's project. Other files belong to none, and wait for nobody. */
export function withProjectOf<Result>(
  filePath: string | undefined,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  const isInProject = filePath && path.basename(path.dirname(filePath)) === PROJECT_FOLDER
  return withVideoEntry(isInProject ? filePath : undefined, work)
}

interface Failure {
  succ: false
  error: { code: string; diagnostic?: VideoOpenDiagnostic }
}

/** Tells the page of a film why it didn't open; the answer to any other page stays as it is. */
export function describeVideoOpenFailure(
  failure: Failure,
  requestId: unknown,
  stage: string,
  cause: unknown = failure.error,
): Failure {
  if (!isVideoOpen(requestId)) return failure
  const context = { stage, diagnosticId: requestId, clientVersion: PACKAGE_VERSION }
  const diagnostic = videoOpenFailure(cause, context)
  return { ...failure, error: { ...failure.error, diagnostic } }
}
