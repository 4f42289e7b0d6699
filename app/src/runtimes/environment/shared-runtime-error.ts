export interface CommandOutput {
  stdout: string
  stderr: string
}

/** Why a shared environment could not be prepared. */
export class SharedRuntimeError extends Error {
  override name = 'SharedRuntimeError'
  code: string
  /** What the failed command wrote. */
  detail: CommandOutput | null

  constructor(
    code: string,
    message: string,
    { detail = null, cause }: { detail?: CommandOutput | null; cause?: unknown } = {},
  ) {
    super(message, cause === undefined ? undefined : { cause })
    this.code = code
    this.detail = detail
  }
}
