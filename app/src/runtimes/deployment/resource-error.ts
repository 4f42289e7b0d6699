import { DetailedError } from '../../lib/detailed-error'

/** Why the runtimes could not be prepared; the repair goes by its code. */
export class BundledResourceError extends DetailedError {
  override name = 'BundledResourceError'
}
