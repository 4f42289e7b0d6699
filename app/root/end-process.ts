/**
 * Ends the process at once. The last lines of the log are written at Node.js's event `exit`, which Electron leaves out while
 * it isn't ready.
 */
export function endProcess(code: number) {
  process.emit('exit', code)
  process.exit(code) // which Electron has replaced by `app.exit`
}
