/** What goes wrong with an update of the client itself. Pages and reports see only the code. */
export class AppUpdateError extends Error {
  override readonly name = 'AppUpdateError'
  readonly code: string
  readonly detail: unknown

  constructor(code: string, message: string, options: { detail?: unknown; cause?: unknown } = {}) {
    super(message, options)
    this.code = code
    this.detail = options.detail ?? null
  }
}
