/** How the sidecar says that it can't do its job: with this exit code, and this as JSON in place of the bytes. */
export const REFUSED = 3

export interface Refusal {
  code: string
  message: string
}
