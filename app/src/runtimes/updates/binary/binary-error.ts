import { DetailedError } from '../../../lib/detailed-error'

/** Why an executable was refused, or could not take the installed one's place. */
export class BinaryUpdateError extends DetailedError {
  override name = 'BinaryUpdateError'
}
