/** Why a document can't be opened. The reasons are those of the client's analytics. */
import { codedError } from '../../app/src/lib/coded-error'

type OpenFailure =
  'corrupted' | 'encrypted' | 'too_large' | 'type_mismatch' | 'encoding_error' | 'unsupported_parse'

export const unreadable = (reason: OpenFailure, message: string) => codedError(reason, message)
