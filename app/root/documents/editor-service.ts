/** The service through which agents edit open documents. It listens from the start; its tools load when first asked for. */
import { app } from 'electron'
import { createEditorService } from '../../src/editor-service/server'
import { errorMessage, publicErrorCode } from '../../src/lib/coded-error'
import type { Needs } from '../bootstrap'
import type { Documents } from './documents'

type ToolsModule = typeof import('../../src/editor-service/tools/editor-tools')
type VideoExportModule = typeof import('../../src/video-workspace/export-runtime')
type VideoToolsModule = typeof import('../../src/video-workspace/agent/tools')

interface Neighbours {
  documents: Pick<Documents, 'manager' | 'videoAgents'>
}

const log = (line: string) => console.log(`[editor-service] ${line}`)

/**
 * Only the server is created and started here. The manager and the video agents are reached from
 * inside `loadTools`, so a client whose agents never ask for tools does not load the document
 * views on this account.
 */
export function wireEditorService({ releases }: Needs<'releases'>, { documents }: Neighbours) {
  const service = createEditorService({
    // Document tools come first, then video tools, in one flat list. `documents.manager()` creates
    // the manager if no page has done so yet.
    loadTools() {
      const module: ToolsModule = require('../../src/editor-service/tools/editor-tools')
      return [
        ...module.createEditorTools({ manager: documents.manager() }),
        ...loadVideoTools(documents.videoAgents),
      ]
    },
    version: app.getVersion(),
    log,
  })
  // Starting is not awaited, so wiring goes on. A failure is logged and ends here; without the
  // catch it would be an unhandled rejection.
  service.start().catch(error => log(`unavailable: ${publicErrorCode(error, errorMessage(error))}`))
  // Registered without waiting for the start, so a quit during startup also reaches `close`.
  releases.add('editor service', service.close)
}

function loadVideoTools({ edits, guards, repairs }: Documents['videoAgents']) {
  const module: VideoToolsModule = require('../../src/video-workspace/agent/tools')
  const {
    videoExportContext,
  }: VideoExportModule = require('../../src/video-workspace/export-runtime')
  return module.createVideoWorkspaceTools({
    app,
    // `edits`, `repairs` and `guards` are functions too; each is called per request, so building
    // the tools does not call them.
    edit: (...request) => edits().invoke(...request),
    repair: (...request) => repairs().invoke(...request),
    hasGuard: () => guards().hasVideoWorkspaceGuard(),
    hasRepairGuard: () => guards().hasVideoRepairGuard(),
    exportContext: videoExportContext,
  })
}
