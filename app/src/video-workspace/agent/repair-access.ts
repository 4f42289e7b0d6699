/** Whether a film that doesn't open may be repaired: where it lies, its task's page must be allowed to read files. */
import { publicErrorCode } from '../../lib/coded-error'
import {
  type PathPolicyOptions,
  resolveLocalPreviewPath,
} from '../../local-preview/paths/path-policy'

/**
 * A grant of one file never opens its whole project. A film whose entry is missing from an admitted folder can still be
 * diagnosed.
 */
export async function hasVideoRepairPathAccess(
  filePath: string,
  options: Omit<PathPolicyOptions, 'allowExactAbsolutePath' | 'withFileAccess'>,
): Promise<boolean> {
  let isAdmitted = false
  try {
    await resolveLocalPreviewPath(filePath, {
      ...options,
      withFileAccess(candidate, read) {
        isAdmitted = candidate === filePath
        return read()
      },
    })
    return isAdmitted
  } catch (error) {
    return isAdmitted && publicErrorCode(error, '') === 'LOCAL_FILE_NOT_FOUND'
  }
}
