/** What the composition root loads at the core's first request. */
export { createComputerUseBroker } from './broker'
export { reportComputerUseDiagnostic } from './diagnostics'
export { driverFileName } from './driver/artifact'
export { loadComputerUseSdk } from './driver/sdk'
export { createMacPermissionGate } from './mac-permissions'
export { createComputerUseWindowPreview } from './preview/window-preview'
