/** The video editor's own pieces. */
export * from './annotation'
export * from './editor-panel'
export * from './text-color'
export * from './text-inputs'
export * from './text-panel'
export * from './text-toolbar'
