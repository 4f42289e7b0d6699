/** Whether a film that doesn't open may be repaired: where it lies, its task's page must be allowed to read files. */
import { publicErrorCode } from '../../lib/coded-error'
import {
  type PathPolicyOptions,
  resolveLocalPreviewPath,
} from '../../local-preview/paths/path-policy'

/** Whether the page may read the file's folder: a grant of the file alone isn't enough. The file may be missing. */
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
